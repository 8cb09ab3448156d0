import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from './build.mjs';
import { ROOT, runTool, setup } from './setup.mjs';

/** Everything that must hold before a change lands: `npm test`, or `npm test -- <filter>` for some of the tests. */

const REPORT = join('dist', 'test-report.json');

setup(['python', 'browser', 'ffmpeg', 'font', 'pdftotext', 'openssl']);
let isGood = attempt(() => runTool('@biomejs/biome/bin/biome', 'check', '--error-on-warnings'));
await build();
isGood =
  attempt(() =>
    runTool(
      'vitest/vitest.mjs',
      'run',
      '--reporter=default',
      '--reporter=json',
      `--outputFile.json=${REPORT}`,
      ...process.argv.slice(2),
    ),
  ) && isGood;
const { numPassedTests, numFailedTests } = JSON.parse(readFileSync(join(ROOT, REPORT), 'utf8'));
console.log(`\n${numPassedTests} passed, ${numFailedTests} failed`);
if (!isGood) process.exit(1);

function attempt(step) {
  try {
    step();
    return true;
  } catch {
    return false;
  }
}
