import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';
import { kitLayer } from './scripts/kitLayer.mjs';
import { listSources } from './scripts/listSources.mjs';

export default defineConfig({
  root: 'pages',
  plugins: [react(), listSources()],
  css: { postcss: { plugins: [kitLayer()] } },
  worker: { format: 'es' },
  build: {
    outDir: '../dist/pages',
    emptyOutDir: true,
    target: 'chrome140',
    chunkSizeWarningLimit: 2_000,
    // The packages in the scripts want their licences to go along.
    license: { fileName: 'licenses.md' },
  },
});
