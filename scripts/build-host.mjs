import { copyFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'rolldown';
import { ROOT } from './setup.mjs';

/** Joins the Agent Host's modules, and the libraries that it starts with, into a few files in `dist/agent-host`. */
export async function buildHost() {
  const output = join(ROOT, 'dist', 'agent-host');
  await build({
    input: {
      main: join(ROOT, 'host', 'main.ts'),
      // A program of its own, which the host starts from the folder that it lies in itself.
      'browser-printer': join(ROOT, 'node', 'browser-printer.ts'),
    },
    platform: 'node',
    // Loaded when they are needed, which may be after an update has replaced these files.
    external: ['ajv', 'playwright-core'],
    output: { dir: output, format: 'esm', chunkFileNames: '[name].js', sourcemap: true },
    logLevel: 'warn',
  });
  copyFileSync(join(ROOT, 'node', 'host-platform.json'), join(output, 'host-platform.json'));
}
