/*
 * Checks how the owner of a conversation's executions follows from its history file, and that
 * removing its metadata touches no other folder. Each test starts with a new sessions directory, a
 * workspace and a link to that workspace. `contextOf` writes a history and returns the context
 * that `executionOwner` expects.
 */
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { executionOwner, executionOwnerKey, removeExecutionMetadata } from './execution-owner.ts';

let folder: string;
let sessions: string;
let workspace: string;
beforeEach(() => {
  folder = temporaryFolder();
  sessions = join(folder, 'sessions');
  workspace = join(folder, 'workspace');
  mkdirSync(join(sessions, 'orbanquel'), { recursive: true });
  mkdirSync(workspace);
  symlinkSync(workspace, join(folder, 'linked'));
});

function contextOf(header: object | string, file = join(sessions, 'orbanquel', 'c.jsonl')) {
  // A string is written unchanged, so that a case can leave out the line break after the header.
  writeFileSync(file, typeof header === 'string' ? header : `${JSON.stringify(header)}\n{}\n`);
  return { sessionFile: file, cwd: workspace, resolvedSessionPlan: { workspace } };
}

test('the owner follows from the history, and its ledgers are removed with it', async () => {
  // The header names the link and not the workspace itself, which must not matter. The spaces
  // around the id must survive.
  const context = contextOf({ type: 'session', id: ' a ', cwd: join(folder, 'linked') });
  const owner = executionOwner(context, sessions);
  expect(owner).toEqual({ historyKey: 'orbanquel/c.jsonl', piSessionId: ' a ' });
  const elsewhere = { ...context, resolvedSessionPlan: { workspace: sessions } };
  expect(() => executionOwner(elsewhere, sessions)).toThrow('Pi session owner workspace mismatch');
  const key = executionOwnerKey(owner);
  // Spelled out because the digest names folders on disk: another order of members or other
  // spacing would lead to different folders.
  const text = '{"historyKey":"orbanquel/c.jsonl","piSessionId":" a "}';
  expect(key).toBe(createHash('sha256').update(text).digest('hex'));

  const ledgers = ['cad', 'spatial', 'absent'].map((name) => join(folder, name));
  // The third ledger gets no folder, so the removal has to pass over a missing one.
  for (const ledger of ledgers.slice(0, 2)) mkdirSync(join(ledger, key, 'deep'), { recursive: true });
  mkdirSync(join(folder, 'cad', 'other'));
  await removeExecutionMetadata(ledgers, key);
  expect(ledgers.map((ledger) => existsSync(join(ledger, key)))).toEqual([false, false, false]);
  expect(existsSync(join(folder, 'cad', 'other'))).toBe(true);

  // A link in place of the owner's folder must be refused, and what it points to must remain.
  symlinkSync(workspace, join(folder, 'cad', key));
  await expect(removeExecutionMetadata(ledgers, key)).rejects.toThrow('Invocation metadata directory is invalid.');
  expect(existsSync(workspace)).toBe(true);
});

// The first two headers can be read but aren't valid. The others yield no row: one lacks its line
// break, and one is too long.
test.each([
  ['Invalid Pi session owner header', { type: 'session', id: ' ', cwd: tmpdir() }],
  ['Invalid Pi session owner header', { type: 'message', id: 'a', cwd: tmpdir() }],
  ['Pi session header is not persisted or is too large', '{"type":"session"}'],
  ['Pi session header is not persisted or is too large', `{"type":"session","id":"${'a'.repeat(65_536)}"}\n`],
])('%s', (message, header) => {
  expect(() => executionOwner(contextOf(header), sessions)).toThrow(message);
});

test('a history outside the sessions directory proves nothing, not even behind a link', () => {
  const outside = contextOf({ type: 'session', id: 'a', cwd: workspace }, join(folder, 'c.jsonl'));
  const refusal = expect.objectContaining({ status: 403, message: 'File path escapes its root' });
  expect(() => executionOwner(outside, sessions)).toThrow(refusal);
  // The link itself lies inside the sessions directory, so only its target shows the escape.
  const link = join(sessions, 'link.jsonl');
  symlinkSync(outside.sessionFile, link);
  expect(() => executionOwner({ ...outside, sessionFile: link }, sessions)).toThrow(refusal);
  // The suffix lets the folder pass the check of the name and reach the check for a file.
  mkdirSync(join(sessions, 'folder.jsonl'));
  expect(() => executionOwner({ ...outside, sessionFile: join(sessions, 'folder.jsonl') }, sessions)).toThrow(
    'Not a file',
  );
});
