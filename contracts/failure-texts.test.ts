/*
 * Sample failures go through the translator one by one. Then the string literals of the programs'
 * sources are collected and matched against the whole table, so that a pair whose wording no
 * program uses any more fails the test. Folders are read relative to the working directory.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { FAILURE_TEXTS, textTranslator, translateFailure } from './failure-texts.ts';

// The value `a{{id}}$&` must come through literally, neither filled in as a place nor expanded as
// a replacement pattern.
test.each([
  ['Workspace is unavailable.', 'zh-CN', '工作区不可用。'],
  ['Workspace is unavailable.', 'en-US', 'Workspace is unavailable.'],
  ['未知模型供应商：a{{id}}$&', 'en-US', 'Unknown model provider: a{{id}}$&'],
  [
    'Module code trust was not accepted: cad@1. Enable it in the desktop app to review local code execution.',
    'zh-CN',
    '未同意信任模块代码：cad@1。请在桌面应用中启用，以便核对在本机执行的代码。',
  ],
  [
    'counts.xlsx can’t be deleted (EBUSY). Close programs that use it, check its permissions, and continue the deletion.',
    'zh-CN',
    '无法删除 counts.xlsx（EBUSY）。请关闭正在使用它的程序，检查其权限，然后继续删除。',
  ],
  ['402 Payment Required', 'zh-CN', '402 Payment Required'],
] as const)('%s in %s', (text, language, expected) => {
  expect(translateFailure(text, language)).toBe(expected);
  // Translating a second time must change nothing.
  expect(translateFailure(expected, language)).toBe(expected);
});

/** A text that stands in no source file. */
const FOUND = '\u0000';

test('every failure is worded here as the programs word it', () => {
  // The table's own files are left out, or each pair would find itself.
  const written = ['host', 'node', 'contracts', 'agent-runtime', 'web'].flatMap((folder) =>
    readdirSync(folder, { recursive: true, encoding: 'utf8' })
      .filter((file) => /\.tsx?$/.test(file) && !/\.test\.|failure-texts/.test(file))
      .flatMap((file) => literalsIn(readFileSync(join(folder, file), 'utf8'))),
  );
  const engine = readdirSync('modules', { recursive: true, encoding: 'utf8' })
    .filter((file) => file.endsWith('.py'))
    .flatMap((file) => literalsIn(readFileSync(join('modules', file), 'utf8').replace(/\{[^{}\n]*\}/g, '0')));
  written.push(...engine);
  const unknown = FAILURE_TEXTS.filter((pair) => {
    // A literal that is only an inserted value becomes "0". This plain pair catches it before any
    // pattern can.
    const translate = textTranslator([
      ['0', '1'],
      [pair[0], FOUND, pair[2]],
      [pair[1], FOUND],
    ]);
    return !written.some((text) => translate(text, 'en-US') === FOUND);
  });
  expect(unknown).toEqual([]);
});

/** Returns the texts in a source file, with a digit for each inserted value. */
function literalsIn(source: string): string[] {
  // `1–${maximum} characters` becomes `1–0 characters`. An empty replacement wouldn't do, since a
  // place inside a text needs at least one character.
  return [...source.matchAll(/'((?:[^'\\\n]|\\.)*)'|"([^"\n]*)"|`((?:[^`\\]|\\.)*)`/g)].map(
    ([, single, double, template]) => (single ?? double ?? template ?? '').replace(/\$\{(?:[^{}]|\{[^{}]*\})*\}/g, '0'),
  );
}
