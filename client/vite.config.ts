import { dirname } from 'node:path';
import vue from '@vitejs/plugin-vue';
import { defineConfig, loadEnv } from 'vite';

/** The server's port, which may stand in its settings file. */
const { PORT = '3000' } = loadEnv('', dirname(import.meta.dirname), 'PORT');

/** The server hands out the client below "/app/" and answers its requests on the same address. */
export default defineConfig({
  root: import.meta.dirname,
  base: '/app/',
  plugins: [vue()],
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
