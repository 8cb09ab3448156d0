import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { runnerImport } from 'vite';
import { build } from './build.mjs';
import { ROOT, setup } from './setup.mjs';

/** Measures what must be fast, each beside its baseline in the same run: `npm run bench`, or `-- <name>` for some. */

setup(['python', 'browser']);
await build();

const folder = join(ROOT, 'tests', 'bench');
const wanted = process.argv.slice(2);
const files = readdirSync(folder)
  .filter((name) => name.endsWith('.bench.ts'))
  .filter((name) => wanted.length === 0 || wanted.some((part) => name.includes(part)));
for (const name of files) {
  console.log(`\n${name.replace('.bench.ts', '')}`);
  const { module } = await runnerImport(join(folder, name), { configFile: false, logLevel: 'error' });
  for (const row of await module.default()) {
    const baseline = row.baseline === undefined ? '' : `   baseline ${format(row.baseline)} ${row.unit}`;
    console.log(`  ${row.name.padEnd(64)} ${format(row.value).padStart(12)} ${row.unit}${baseline}`);
  }
}
process.exit(0);

function format(value) {
  return value.toLocaleString('en', { maximumFractionDigits: Math.abs(value) < 10 ? 3 : 0 });
}
