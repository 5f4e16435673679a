import { readdir, readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { brotliCompress, gzip } from 'node:zlib';
import vue from '@vitejs/plugin-vue';
import { defineConfig, loadEnv, type Plugin } from 'vite';

/** The server's port, which may stand in its settings file. */
const { PORT = '3000' } = loadEnv('', dirname(import.meta.dirname), 'PORT');

/** The server hands out the client below "/app/" and answers its requests on the same address. */
export default defineConfig({
  root: import.meta.dirname,
  base: '/app/',
  plugins: [vue(), packedFiles()],
  server: {
    port: 5173,
    strictPort: true,
    proxy: { '/api': `http://localhost:${PORT}` },
  },
  build: {
    target: 'es2022',
    // The notices of the packages that go out with the pages.
    license: { fileName: 'licente.md' },
    rolldownOptions: {
      // A kit component then lands in the chunk of the pages that use it, not in the first load.
      treeshake: { moduleSideEffects: [{ test: /[\\/]src[\\/]ui[\\/].*\.(ts|vue)$/, sideEffects: false }] },
    },
  },
});

/** Beside each file that packing makes smaller its packed forms, which the server sends as they are. */
function packedFiles(): Plugin {
  const forms = { br: promisify(brotliCompress), gz: promisify(gzip) };
  return {
    name: 'packed-files',
    apply: 'build',
    async writeBundle({ dir = '' }) {
      const files = await readdir(dir, { recursive: true });
      const texts = files.filter((file) => /\.(css|html|js|md|svg)$/.test(file));
      await Promise.all(
        texts.map(async (file) => {
          const content = await readFile(join(dir, file));
          // Below that it fits into one packet as it is.
          if (content.length < 1024) return;
          for (const [ending, pack] of Object.entries(forms)) {
            await writeFile(join(dir, `${file}.${ending}`), await pack(content));
          }
        }),
      );
    },
  };
}
