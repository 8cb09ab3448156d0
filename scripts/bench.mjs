import { spawnSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { build } from './build.mjs';
import { ROOT, setup } from './setup.mjs';

/**
 * Measures everything that has to be fast, each beside a baseline in the same run: `npm run bench` for all, or `npm run
 * bench -- <name>` for some.
 */

await setup(['python', 'browser']);
await build();

const wanted = process.argv.slice(2);
const names = readdirSync(join(ROOT, 'tests', 'bench'))
  .filter((name) => name.endsWith('.bench.ts'))
  .filter((name) => wanted.length === 0 || wanted.some((part) => name.includes(part)));
for (const name of names) {
  console.log(`\n${name.replace('.bench.ts', '')}`);
  // Each measurement gets its own process, because what one leaves in memory would slow down the next.
  const { status } = spawnSync(process.execPath, [join(ROOT, 'scripts', 'measure.mjs'), name], { stdio: 'inherit' });
  if (status !== 0) process.exitCode = 1;
}
