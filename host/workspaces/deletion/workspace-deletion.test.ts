/*
 * Runs deletions against a real store and real files in temporary user data, with simple
 * replacements for the runtime, the moves and the final removal of a folder. `livedIn` prepares
 * workspaces with files on disk, `left` counts which of them remain, and `isBusy` makes the last
 * removal fail. Many tests follow one pattern: they interrupt a deletion at a known stage, change
 * something on disk, and send the same request again.
 */
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import {
  cpSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createUserData, type UserData } from '../../../tests/support/workspaces.ts';
import { executionOwner, executionOwnerKey, removeExecutionMetadata } from '../../util/execution-owner.ts';
import { pathInside } from '../../util/path-bytes.ts';
import { conversationStatePath, workspaceCreationDigest } from '../../util/workspace-metadata.ts';
import { WorkspaceRuntimeGate } from '../running/workspace-runtime.ts';
import { WorkspaceDeletion } from './workspace-deletion.ts';

/**
 * These are set anew before each test, so neither files nor a busy folder carry over to the next
 * one.
 */
let data: UserData;
let deletion: WorkspaceDeletion;
let isBusy: boolean;
beforeEach(async () => {
  isBusy = false;
  data = await createUserData();
  const { store, root } = data;
  const gate = new WorkspaceRuntimeGate('python3', join(root, 'logs'), join(root, 'guards'));
  deletion = new WorkspaceDeletion({
    store,
    gate,
    runtime: {
      // Passing `false` says that the directory isn't held yet, so the deletion has to take the
      // hold itself.
      withConversationStopped: ({ directory }, _, execute) => gate.serialize(directory, () => execute(false)),
      withWorkspaceStopped: (directory, _, execute) => gate.serialize(directory, execute),
    },
    pythonCommand: 'python3',
    moves: { recover: async () => {}, settle: async () => {} },
    assertReady: (id) => void store.readWorkspace(id),
    assertSystemReady: () => {},
    historyDirectories: () => [store.sessionsDirectory],
    cleanupInvocations: (key) => removeExecutionMetadata([join(root, 'cad')], key),
    forgetConverted: async () => {},
    verifyWorkspace: (directory) => (existsSync(directory) ? directory : undefined),
    // This is called after the histories are removed, so a failure here leaves the catalog entry
    // at the stage `history-cleaned`, from which several tests continue.
    async removeWorkspace(directory) {
      if (isBusy) throw new Error('The directory is in use.');
      rmSync(directory, { recursive: true });
    },
  });
});
afterEach(() => data.remove());

/**
 * Code and message are both compared, the message only by a part of it, so tests can name just the
 * path or the words that matter.
 */
const refusal = (code: string, message = '') =>
  expect.objectContaining({ code, message: expect.stringContaining(message) });

/** Adds a workspace whose conversations have run. Each has a history, private files and a record of executions. */
async function livedIn(name: string, conversations: Parameters<UserData['addWorkspace']>[1]) {
  const workspace = await data.addWorkspace(name, conversations);
  const traces = workspace.manifest.conversations.map((record) => {
    const { directory } = workspace;
    // The header gets the record's id as its session id and the workspace's directory as its
    // place. The deletion derives the owner key and the folder from these.
    const history = data.writeHistory(record, directory, { id: record.id });
    const context = { cwd: directory, sessionFile: history, resolvedSessionPlan: { workspace: directory } };
    // The directory is named by the same owner key that the deletion computes, otherwise the
    // cleanup would miss it.
    const executions = join(data.root, 'cad', executionOwnerKey(executionOwner(context, data.store.sessionsDirectory)));
    mkdirSync(executions, { recursive: true });
    // Users may well want to delete a conversation because its plan is damaged.
    writeFileSync(join(directory, '.brelk', String(record.plan?.path)), '{');
    // Each conversation has three paths, which is where the counts 3 and 6 in the tests come from.
    return {
      id: record.id,
      paths: [history, executions, conversationStatePath({ cwd: directory, conversationId: record.id })],
    };
  });
  return { ...workspace, traces };
}

const left = (paths: string[]) => paths.filter((path) => existsSync(path)).length;

test('a conversation is deleted in stages, a repeated request continues, and others keep everything', async () => {
  const { directory, traces, manifest } = await livedIn('w', [{ name: 'Divorce' }, {}]);
  const [gone, sibling] = traces;
  const [record] = manifest.conversations;
  if (!gone || !sibling || !record) throw new Error('The workspace has two conversations.');
  const [history = ''] = gone.paths;
  const request = { confirm: true, requestId: 'r', expectedRevision: 1 };
  const remove = (change = {}) => deletion.conversation(gone.id, { ...request, ...change });
  await expect(remove({ confirm: 'yes' })).rejects.toEqual(refusal('invalid_deletion_confirmation'));
  await expect(remove({ expectedRevision: 0 })).rejects.toEqual(refusal('workspace_revision_conflict'));

  const cleanup = join(data.root, 'cad');
  // A plain file takes the place of the directory, so the cleanup of executions fails with
  // `ENOTDIR`. The freeze is recorded by then, but the next stage isn't.
  renameSync(cleanup, `${cleanup}.away`);
  writeFileSync(cleanup, '');
  await expect(remove()).rejects.toThrow();
  rmSync(cleanup);
  renameSync(`${cleanup}.away`, cleanup);
  const stopped = data.store.findConversation(gone.id).conversation;
  expect(stopped).toMatchObject({ state: 'deleting', deletion: { stage: 'frozen', error: { code: 'ENOTDIR' } } });
  // The history is removed one stage later, so all three paths must still be there.
  expect([left(gone.paths), existsSync(history)]).toEqual([3, true]);

  await expect(remove({ requestId: 'other' })).rejects.toEqual(refusal('workspace_revision_conflict'));
  // The files that a host leaves if it is killed while moving the conversation.
  gone.paths.push(`${history}.moved.tmp`, join(directory, `.brelk/former-conversations/${gone.id}-1`));
  mkdirSync(gone.paths.at(-1) ?? '', { recursive: true });
  writeFileSync(`${history}.moved.tmp`, '');
  // The name has the form of an unfinished manifest write, and the text is cut off, so the cleanup
  // has to go by the name alone.
  writeFileSync(join(directory, `.brelk/workspace.json.${randomUUID()}.tmp`), '{"name":"Divorce"');
  // The request still says revision 1, although the freeze has changed the manifest since. That
  // works because the revision is compared only when a deletion begins.
  const tombstone = await remove();
  expect(tombstone).toMatchObject({ id: gone.id, state: 'deleted', name: '', plan: null, deletion: { error: null } });
  expect([left(gone.paths), left(sibling.paths)]).toEqual([0, 3]);
  // The name must be gone from every file directly in the metadata folder, including backups, and
  // not just from the current manifest.
  const metadata = readdirSync(join(directory, '.brelk'), { withFileTypes: true });
  const texts = metadata.flatMap((entry) =>
    entry.isFile() ? readFileSync(join(directory, '.brelk', entry.name), 'utf8') : [],
  );
  expect(texts.join('')).not.toContain('Divorce');
  expect(await remove()).toEqual(tombstone);
  expect(data.store.inspectHistory(directory, data.store.findConversation(sibling.id).conversation)).toMatchObject({
    headerId: sibling.id,
  });
});

test('a workspace is deleted with all its conversations, and nothing else is', async () => {
  const { workspaceId, directory, traces } = await livedIn('w', 2);
  const other = await livedIn('w2', 1);
  const remove = () => deletion.workspace(workspaceId, { confirm: true, requestId: 'r', expectedRevision: 1 });
  // "Counts" in the encoding of a Chinese Windows.
  if (process.platform === 'linux') mkdirSync(pathInside(directory, Buffer.from('bcc6cafd', 'hex')));
  // The nested workspace lies two levels down, so a check of the direct children alone would miss
  // it.
  const nested = join(directory, 'deep/er/.brelk');
  mkdirSync(nested, { recursive: true });
  writeFileSync(join(nested, 'workspace.json'), '{}');
  await expect(remove()).rejects.toEqual(refusal('workspace_busy', join(directory, 'deep/er')));
  rmSync(nested, { recursive: true });

  // The history names a folder inside the workspace, and its key isn't one of the workspace's own,
  // so removing the folder would take away the place of a foreign conversation.
  const stranger = data.writeHistory({ history: { key: 'stranger.jsonl', headerId: null } }, join(directory, 'deep'));
  await expect(remove()).rejects.toEqual(refusal('workspace_busy', 'stranger.jsonl'));
  rmSync(stranger);

  // The process does nothing but have the workspace as its current directory, which is enough for
  // the refusal.
  const shell = spawn('sleep', ['600'], { cwd: directory });
  try {
    await expect(remove()).rejects.toEqual(refusal('process_stop_unconfirmed', 'a terminal or an editor'));
  } finally {
    // The listener is attached before the signal is sent, so the exit can't be missed. The next
    // attempt must not find the process still running.
    const exited = new Promise((done) => shell.once('exit', done));
    shell.kill('SIGKILL');
    await exited;
  }
  // Two conversations with three paths each make 6. All three refusals come before the freeze, so
  // nothing was removed, and revision 1 is still valid for the next attempt.
  expect(left(traces.flatMap(({ paths }) => paths))).toBe(6);

  const deleted = await remove();
  expect(deleted).toMatchObject({
    workspaceId,
    state: 'deleted',
    deletion: { stage: 'workspace-cleaned', error: null },
  });
  // A repetition after the end returns the stored entry, although the folder no longer exists.
  expect(await remove()).toEqual(deleted);
  expect([left(traces.flatMap(({ paths }) => paths)), existsSync(directory)]).toEqual([0, false]);
  expect(left(other.traces.flatMap(({ paths }) => paths))).toBe(3);
});

test.each<[string, (history: string) => void]>([
  ['lost', (history) => rmSync(history)],
  ['empty', (history) => writeFileSync(history, '')],
  ['damaged', (history) => writeFileSync(history, `{"type":"sess\u0000\n{}\n`)],
])('a conversation and a workspace whose history is %s can be deleted', async (_, damage) => {
  const { workspaceId, directory, traces, manifest } = await livedIn('w', 3);
  // The conversations have run, so that their records know their histories.
  await data.store.editWorkspace(workspaceId, manifest.revision, ({ conversations }) => {
    // With the history unreadable, the stored `headerId` is the only source left for the owner key
    // of the executions.
    for (const record of conversations) record.history.headerId = record.id;
  });
  // The first conversation is deleted alone and the second with the workspace, so both ways meet a
  // damaged history. The third stays intact.
  for (const { paths } of traces.slice(0, 2)) damage(paths[0] ?? '');
  // The edit above raised the revision from 1 to 2.
  const request = { confirm: true, requestId: 'r', expectedRevision: 2 };
  await deletion.conversation(traces[0]?.id ?? '', request);
  // The second conversation may have lost its history already and then has two paths left, so the
  // test asks for more than 0 and not for 3.
  expect(traces.map(({ paths }) => left(paths) > 0)).toEqual([false, true, true]);
  // The deletion of the conversation edited the manifest several times, so the revision is read
  // again.
  const { revision } = data.store.readWorkspace(workspaceId).manifest;
  await deletion.workspace(workspaceId, { ...request, expectedRevision: revision });
  expect([left(traces.flatMap(({ paths }) => paths)), existsSync(directory)]).toEqual([0, false]);
});

test('a deletion never takes along a conversation that is in another folder', async () => {
  const { workspaceId, directory, traces, manifest } = await livedIn('w', 1);
  const other = await data.addWorkspace('other', [{ id: traces[0]?.id }]);
  const [record] = manifest.conversations;
  if (!record) throw new Error('The workspace has a conversation.');
  // This writes the history again under the same record, now naming the other folder. Both
  // workspaces list the conversation, and the history decides where it is.
  const history = data.writeHistory(record, other.directory);
  const request = { confirm: true, requestId: 'r', expectedRevision: 1 };
  expect(await deletion.workspace(workspaceId, request)).toMatchObject({ state: 'deleted' });
  expect([existsSync(directory), existsSync(history)]).toEqual([false, true]);
  expect(data.store.findConversation(record.id).directory).toBe(other.directory);
});

test.each<[string, (directory: string) => void]>([
  ['was killed before its last step', (directory) => mkdirSync(join(directory, '.brelk'), { recursive: true })],
  ['was killed after its last step', () => {}],
])('a host that %s has left nothing that can’t be deleted', async (_, leave) => {
  const { workspaceId, directory } = await livedIn('w', 1);
  mkdirSync(join(data.root, 'sibling'));
  const remove = () => deletion.workspace(workspaceId, { confirm: true, requestId: 'r', expectedRevision: 1 });
  // It stays true for the whole test. The second attempt can therefore only succeed without
  // calling `removeWorkspace`.
  isBusy = true;
  await expect(remove()).rejects.toThrow('in use');
  rmSync(directory, { recursive: true });
  leave(directory);
  expect(await remove()).toMatchObject({ state: 'deleted' });
  expect(existsSync(directory)).toBe(false);
});

test('a deletion continues on a drive that was plugged in again', async () => {
  const { workspaceId, directory } = await livedIn('w', 1);
  const remove = () => deletion.workspace(workspaceId, { confirm: true, requestId: 'r', expectedRevision: 1 });
  isBusy = true;
  await expect(remove()).rejects.toThrow('in use');
  isBusy = false;
  // The nanosecond birth time exists only in the `bigint` form. The digest below keeps it and the
  // inode, and changes just the device number.
  const { ino, birthtimeNs } = lstatSync(directory, { bigint: true });
  await data.store.editCatalog(data.store.catalog().revision, ({ entries: [entry] }) => {
    // This is the second partition of the first drive.
    if (entry?.deletion) entry.deletion.rootIdentity = workspaceCreationDigest([0x802, ino, birthtimeNs].map(String));
  });
  expect(await remove()).toMatchObject({ state: 'deleted' });
});

test('a directory that replaced the one to be deleted stays', async () => {
  const { workspaceId, directory } = await livedIn('w', 1);
  const remove = () => deletion.workspace(workspaceId, { confirm: true, requestId: 'r', expectedRevision: 1 });
  isBusy = true;
  await expect(remove()).rejects.toThrow('in use');
  isBusy = false;
  renameSync(directory, `${directory}.away`);
  // The copy has the same manifest with the same revision, so only the identity of the directory
  // can tell it from the original.
  cpSync(`${directory}.away`, directory, { recursive: true });
  await expect(remove()).rejects.toEqual(refusal('workspace_identity_conflict', 'replaced'));
  expect(existsSync(directory)).toBe(true);
  // The refusal is recorded without moving the stage, so the deletion can continue once the folder
  // is right.
  expect(data.store.readCatalog().entries[0]?.deletion).toMatchObject({
    stage: 'history-cleaned',
    error: { code: 'workspace_identity_conflict' },
  });
  rmSync(directory, { recursive: true });
  // Renaming keeps the inode, so the original is recognized when it is back in its place.
  renameSync(`${directory}.away`, directory);
  expect(await remove()).toMatchObject({ state: 'deleted' });
  expect(existsSync(directory)).toBe(false);
});
