import { fileURLToPath } from 'node:url';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';
import { pdfResources } from '../scripts/pdf-resources.mjs';

export default defineConfig({
  root: fileURLToPath(new URL('.', import.meta.url)),
  plugins: [react(), pdfResources()],
  worker: { format: 'es' },
  experimental: {
    // The host serves the files under more than one address. Whatever a file loads comes from the same one as itself.
    renderBuiltUrl: (_, { hostType }) => (hostType === 'html' ? undefined : { relative: true }),
  },
  build: {
    outDir: fileURLToPath(new URL('../dist/web', import.meta.url)),
    emptyOutDir: true,
    target: 'es2023',
    // The host serves the workbench on the user's own machine, where compressed sizes don't matter.
    reportCompressedSize: false,
    // The libraries for maps, drawings and Office files are large, but each loads only when it is needed.
    chunkSizeWarningLimit: 10_000,
  },
});
