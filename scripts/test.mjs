import { execFileSync, spawnSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from './build.mjs';
import { ROOT, setup } from './setup.mjs';

/**
 * Runs everything that must hold before a change lands: `npm test`, or `npm test -- <filter>` for some of the tests.
 * `npm test -- --newest-node` also runs the unit tests on the newest Node.js with long-term support, which is the
 * version that somebody who installs Node.js today gets.
 */

/** The npm package that contains this Node.js. */
const NEWEST_NODE = `node-${process.platform}-${process.arch}@26.15.1`;
const UNIT_TESTS_ONLY = ['--exclude', 'tests/**', '--exclude', 'modules/**'];

const filters = process.argv.slice(2);
const withNewestNode = filters[0] === '--newest-node';
if (withNewestNode) filters.shift();

await setup(['python', 'browser', 'ffmpeg', 'font', 'pdftotext', 'openssl']);
const isTidy = succeeds(process.execPath, tool('@biomejs/biome/bin/biome'), 'check', '--error-on-warnings');
await build();
const runs = [runTests(process.execPath, 'test-report.json', filters)];
if (withNewestNode) {
  const node = newestNode();
  if (node) runs.push(runTests(node, 'newest-node-report.json', [...UNIT_TESTS_ONLY, ...filters]));
}
const total = (member) => runs.reduce((sum, run) => sum + run[member], 0);
console.log(`\n${total('numPassedTests')} passed, ${total('numFailedTests')} failed`);
if (!isTidy || runs.some(({ isGood }) => !isGood)) process.exit(1);

function runTests(node, reportName, parameters) {
  const report = join('dist', reportName);
  const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${report}`];
  const isGood = succeeds(node, tool('vitest/vitest.mjs'), 'run', ...reporters, ...parameters);
  return { isGood, ...JSON.parse(readFileSync(join(ROOT, report), 'utf8')) };
}

/**
 * Returns the path of its program, or nothing if the registry doesn't answer, which isn't the fault of the change under
 * test.
 */
function newestNode() {
  const question = ['exec', '--yes', `--package=${NEWEST_NODE}`, '--', 'node', '-p', 'process.execPath'];
  const { status, stdout, stderr } = spawnSync('npm', question, { cwd: ROOT, encoding: 'utf8' });
  if (status === 0) return stdout.trim();
  console.error(`\nNot tested on the newest Node.js, which npm could not bring:\n${stderr}`);
  return undefined;
}

function tool(script) {
  return join(ROOT, 'node_modules', script);
}

function succeeds(program, ...parameters) {
  try {
    execFileSync(program, parameters, { cwd: ROOT, stdio: 'inherit' });
    return true;
  } catch {
    return false;
  }
}
