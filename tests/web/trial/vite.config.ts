import { fileURLToPath } from 'node:url';
import { defineConfig } from 'vite';
import { pdfResources } from '../../../scripts/pdf-resources.mjs';

const root = fileURLToPath(new URL('../../..', import.meta.url));

/** Serves the trial page from the sources, with prepared answers instead of the page's kernel. */
export default defineConfig({
  root,
  plugins: [pdfResources()],
  cacheDir: `${root}/dist/.vite-trial`,
  optimizeDeps: { entries: ['tests/web/trial/index.html', 'web/**/*-worker.ts'] },
  resolve: {
    alias: [{ find: /^.*\/runtime\/page\.ts$/, replacement: fileURLToPath(new URL('./page.ts', import.meta.url)) }],
  },
  // Pages under test must not change while somebody edits the sources.
  server: { port: 0, hmr: false, watch: null },
  logLevel: 'warn',
});
