/*
 * Vite compiles the benchmark's TypeScript on loading; its default export returns the rows.
 */
import { join } from 'node:path';
import { runnerImport } from 'vite';
import { ROOT } from './setup.mjs';

/** Runs one file of `tests/bench/` and prints its figures. */

const [name] = process.argv.slice(2);
const file = join(ROOT, 'tests', 'bench', name);
const { module } = await runnerImport(file, { configFile: false, logLevel: 'error' });
for (const row of await module.default()) {
  const baseline = row.baseline === undefined ? '' : `   baseline ${format(row.baseline)} ${row.unit}`;
  console.log(`  ${row.name.padEnd(64)} ${format(row.value).padStart(12)} ${row.unit}${baseline}`);
}
// Open handles left by a benchmark would otherwise keep bench.mjs waiting in spawnSync.
process.exit(0);

/**
 * 3.14159 becomes 3.142, but 1234.6 becomes 1,235.
 */
function format(value) {
  return value.toLocaleString('en', { maximumFractionDigits: Math.abs(value) < 10 ? 3 : 0 });
}
