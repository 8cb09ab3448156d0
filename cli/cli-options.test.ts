/*
 * Checks which command lines the parser refuses, with the exact message and exit code 2, and which
 * it takes.
 */
import { expect, test } from 'vitest';
import { parseCliArgs } from './cli-options.ts';

test.each([
  ['--json', '--json and --jsonl require --print'],
  ['-p --json --jsonl hi', '--json and --jsonl cannot be used together'],
  ['modules --json', 'Usage: orbanquel modules list'],
  ['hi -m', '-m requires a value'],
  ['-m --json', '-m requires a value'],
  ['--no-modules -m cad', '--no-modules cannot be combined with --module'],
  ['--modell x', 'Unknown option: --modell'],
])('refuses "%s"', (line, message) => {
  // A split at spaces stands in for the shell, so no argument in these rows can contain a space.
  expect(() => parseCliArgs(line.split(' '))).toThrow(expect.objectContaining({ message, exitCode: 2 }));
});

// Each row names just the fields of interest, since toMatchObject ignores the others.
test.each([
  ['--json --help', { command: 'help' }],
  ['modules list --json', { command: 'modules', json: true }],
  ['chat list modules -p', { command: 'chat', prompt: 'list modules', print: true }],
  ['-m cad -m map@1.0.0 how --model a/b many', { modules: ['cad', 'map@1.0.0'], model: 'a/b', prompt: 'how many' }],
])('takes "%s"', (line, options) => {
  expect(parseCliArgs(line.split(' '))).toMatchObject(options);
});
