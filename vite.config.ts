import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

export default defineConfig({
  root: 'pages',
  plugins: [react()],
  build: { outDir: '../dist/pages', emptyOutDir: true, target: 'chrome140', chunkSizeWarningLimit: 2_000 },
});
