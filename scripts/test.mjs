import { spawnSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join, relative } from 'node:path';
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
const failures = [];
run('The style check', process.execPath, tool('@biomejs/biome/bin/biome'), 'check', '--error-on-warnings');
await build();
const counts = [runTests(process.execPath, 'test-report.json', filters)];
// Of a long output often only the end is kept, so what failed stays the last thing printed.
if (withNewestNode && failures.length === 0) {
  const node = newestNode();
  if (node) counts.push(runTests(node, 'newest-node-report.json', [...UNIT_TESTS_ONLY, ...filters]));
}
const total = (member) => counts.reduce((sum, count) => sum + count[member], 0);
console.log(`\n${total('numPassedTests')} passed, ${total('numFailedTests')} failed`);
for (const failure of failures) console.log(failure);
if (failures.length > 0) process.exit(1);

function runTests(node, reportName, parameters) {
  const report = join('dist', reportName);
  const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${report}`];
  run('Vitest', node, tool('vitest/vitest.mjs'), 'run', ...reporters, ...parameters);
  const { testResults, ...count } = JSON.parse(readFileSync(join(ROOT, report), 'utf8'));
  for (const { name, status, message } of testResults) {
    if (status === 'failed') failures.push(`${relative(ROOT, name)} ${message}`.trim());
  }
  return count;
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

function run(what, program, ...parameters) {
  const { status, signal, error } = spawnSync(program, parameters, { cwd: ROOT, stdio: 'inherit' });
  if (status !== 0) failures.push(`${what} ended with ${error?.message ?? signal ?? status}.`);
}
