/*
 * Checks which paths count as inside a workspace, which of them a conversation may reach, and when
 * two records have equal digests. The path tests share a real folder tree, built once before they
 * run, because a link can only be recognized on disk.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { conversationStatePath, workspaceCreationDigest, workspaceMetadataPath } from './workspace-metadata.ts';

const root = temporaryFolder();
mkdirSync(join(root, 'w'));
mkdirSync(join(root, 'outside'));
writeFileSync(join(root, 'w/file'), '');
symlinkSync(join(root, 'outside'), join(root, 'w/link'));
symlinkSync(join(root, 'w'), join(root, 'alias'));
const conversationId = 'conv_00000001-0000-4000-8000-000000000001';

// Each row holds the workspace folder, the path asked for, and either the expected path below
// `root` or the members expected in the error. `alias` is accepted because the root itself may be
// a link, while `w/link` is refused although nothing exists at `not/there` behind it.
test.each<[string, string, string | object]>([
  ['w', '.brelk/new/file.json', 'w/.brelk/new/file.json'],
  ['w', join(root, 'w/a'), 'w/a'],
  ['alias', 'a', 'alias/a'],
  ['w', '', { message: 'Metadata path escapes the workspace.' }],
  ['w', 'a/../../outside/a', { message: 'Metadata path escapes the workspace.' }],
  ['w', join(root, 'outside/a'), { message: 'Metadata path escapes the workspace.' }],
  ['w', 'link/not/there', { message: expect.stringContaining('is a link') }],
  ['w', 'file/a', { code: 'ENOTDIR' }],
])('in %s the path %j is found or refused', (workspace, relative, expected) => {
  const path = () => workspaceMetadataPath(join(root, workspace), relative);
  if (typeof expected === 'string') expect(path()).toBe(join(root, expected));
  else expect(path).toThrow(expect.objectContaining(expected));
});

test('a conversation can reach only its own private folder', () => {
  const scope = { cwd: join(root, 'w'), conversationId };
  expect(conversationStatePath(scope, 'a.json')).toBe(join(root, 'w/.brelk/conversations', conversationId, 'a.json'));
  const conflict = expect.objectContaining({ code: 'workspace_identity_conflict' });
  // The second lookup takes the conversation's folder as its root, so a single `..` already leaves
  // it.
  expect(() => conversationStatePath(scope, '../other/a.json')).toThrow(conflict);
  expect(() => conversationStatePath({ ...scope, conversationId: '../..' })).toThrow(conflict);
});

test('a digest depends on what a record says, not on how it was put together', () => {
  // JavaScript lists keys such as 10 and 9 in ascending numeric order, wherever they are written.
  const digest = workspaceCreationDigest({ b: 1, a: { d: null, c: 'x' }, 10: 0, 9: 0 });
  expect(digest).toBe('5892021915c98ffa185392b04c1cde94fe7eec78bb6f5e983aab386c0e118c75');
  expect(workspaceCreationDigest({ 9: 0, a: { c: 'x', d: null, e: undefined }, 10: 0, b: 1 })).toBe(digest);
  expect(workspaceCreationDigest({ b: 1, a: { c: 'x' }, 10: 0, 9: 0 })).not.toBe(digest);
});
