import vue from '@vitejs/plugin-vue';
import { defineConfig } from 'vite';

/** The server hands out the client below "/app/" and answers its requests on the same address. */
export default defineConfig({
  root: import.meta.dirname,
  base: '/app/',
  plugins: [vue()],
  server: {
    port: 5173,
    strictPort: true,
    proxy: { '/api': `http://localhost:${process.env.PORT ?? 3000}` },
  },
  build: {
    target: 'es2022',
    rolldownOptions: {
      // A kit component then lands in the chunk of the pages that use it, not in the first load.
      treeshake: { moduleSideEffects: [{ test: /[\\/]src[\\/]ui[\\/].*\.(ts|vue)$/, sideEffects: false }] },
    },
  },
});
