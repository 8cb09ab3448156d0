import { copyFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'rolldown';
import { ROOT } from './setup.mjs';

/** Bundles the Agent Host and the libraries it needs at its start into a few files in `dist/agent-host`. */
export async function buildHost() {
  const output = join(ROOT, 'dist', 'agent-host');
  await build({
    input: {
      main: join(ROOT, 'host', 'main.ts'),
      // Separate programs. The host starts them from its own folder.
      'browser-printer': join(ROOT, 'node', 'browser-printer.ts'),
      'drive-scout': join(ROOT, 'node', 'drive-scout.ts'),
    },
    platform: 'node',
    // These are loaded only when needed, and by then an update may have replaced the bundled files.
    external: ['ajv', 'playwright-core'],
    output: {
      dir: output,
      format: 'esm',
      chunkFileNames: '[name].js',
      sourcemap: true,
      // Node.js reads the maps at every start. Without the sources they are less than a third as long.
      sourcemapExcludeSources: true,
    },
    logLevel: 'warn',
  });
  copyFileSync(join(ROOT, 'node', 'host-platform.json'), join(output, 'host-platform.json'));
}
