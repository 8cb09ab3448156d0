/*
 * Exercises a workspace store against real folders and files in fresh user data, which is created
 * before each test and removed after it. The tests call the store, then damage or move files
 * behind its back and check which failure code comes out. Revisions carry much of the proof: a
 * catalog or manifest revision that rises by one shows that one write took place, and an unchanged
 * one shows that a repeated call wrote nothing there. Steps within a test build on each other, so
 * the expected revision passed to a call depends on the calls before it.
 */
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import type { ConversationTarget } from '../../contracts/workspace.ts';
import { readJsonObject, writeJsonAtomic } from '../../node/json-storage.ts';
import { createUserData, frozenPlan, type UserData, workspaceManifest } from '../../tests/support/workspaces.ts';
import type { WorkspaceStore } from './workspace-store.ts';

let data: UserData;
let store: WorkspaceStore;
beforeEach(async () => {
  data = await createUserData();
  store = data.store;
});
afterEach(() => data.remove());

/**
 * Matches a failure by its code and, if a message is given, by a part of its text. Without one,
 * the spread adds nothing and the text isn't compared.
 */
const refusal = (code: string, message?: string) =>
  expect.objectContaining({ code, ...(message && { message: expect.stringContaining(message) }) });

describe('a creation', () => {
  test('that is repeated gets its first reservation, and with different input it is refused', async () => {
    // The directory is random, so equal entries prove that the repeated call returned the stored
    // reservation and not a newly allocated one.
    const reserve = (digest: string) =>
      store.reserveWorkspace('request', digest.repeat(64), () => join(data.root, String(Math.random())));
    const entry = await reserve('a');
    expect(await reserve('a')).toEqual(entry);
    await expect(reserve('b')).rejects.toEqual(refusal('workspace_revision_conflict'));
    // Three calls but revision 1: the repetition returns before anything is written, and the
    // refusal throws before that.
    expect(store.readCatalog()).toMatchObject({ revision: 1, entries: [entry] });
  });

  test('that stopped between manifest and catalog can be completed only by the same manifest', async () => {
    const directory = join(data.root, 'w');
    mkdirSync(directory);
    const { workspaceId } = await store.reserveWorkspace('request', 'a'.repeat(64), () => directory);
    const manifest = workspaceManifest(workspaceId, [await data.addConversation(directory)]);
    // Writing the manifest directly leaves the catalog entry in the state `creating`, just as if
    // publishWorkspace had stopped before openWorkspace. That is why reading is refused although
    // the manifest is complete.
    writeJsonAtomic(join(directory, '.brelk/workspace.json'), manifest);
    expect(() => store.readWorkspace(workspaceId)).toThrow(refusal('workspace_migration_required'));

    await expect(store.publishWorkspace(workspaceId, { ...manifest, name: 'Other' })).rejects.toEqual(
      refusal('workspace_revision_conflict'),
    );
    await store.publishWorkspace(workspaceId, manifest);
    // The reservation made catalog revision 1 and the first publication made 2. This repetition
    // finds the entry `ready` and returns without a catalog write, so the revision stays 2.
    await store.publishWorkspace(workspaceId, manifest);
    expect(store.readWorkspace(workspaceId)).toEqual({ directory, manifest });
    expect(store.readCatalog().revision).toBe(2);
  });

  test('in a workspace needs its stored plan and the revisions that the user saw, and is repeated without them', async () => {
    const { workspaceId, directory } = await data.addWorkspace('w');
    const record = await data.addConversation(directory);
    // The record's own id serves as the request id. commitConversation compares both the request
    // id and the input digest with the prepared record, so they have to come from that record.
    const commit = (expectedRevision: number) =>
      store.commitConversation(
        workspaceId,
        record.id,
        record.creationInputSha256 ?? '',
        expectedRevision,
        0,
        async () => record,
      );
    await expect(commit(2)).rejects.toEqual(refusal('workspace_revision_conflict'));
    const plan = join(directory, '.brelk', record.plan?.path ?? '');
    // The plan is read before the manifest is written, so the refusal leaves the manifest at
    // revision 1 and the same commit can succeed once the plan is back.
    renameSync(plan, `${plan}.away`);
    await expect(commit(1)).rejects.toEqual(refusal('history_identity_mismatch'));
    renameSync(`${plan}.away`, plan);
    // Both calls expect revision 1, but the lock lets them in one after the other. The later one
    // finds the request id in the manifest and returns that conversation before the revision is
    // compared, so both report revision 2.
    const [first, second] = await Promise.all([commit(1), commit(1)]);
    expect([second.conversation, second.manifest.revision]).toEqual([first.conversation, 2]);
    expect(store.readWorkspace(workspaceId).manifest.conversations).toHaveLength(2);
  });
});

test('edits based on an outdated revision are refused, and neither defaults nor a runtime make an edit conflict', async () => {
  const { workspaceId, manifest } = await data.addWorkspace('w');
  const [conversation] = manifest.conversations;
  const rename = (expectedRevision: number, name: string) =>
    store.editWorkspace(workspaceId, expectedRevision, (edited) => {
      edited.name = name;
    });
  const results = await Promise.allSettled([rename(1, 'first'), rename(1, 'second')]);
  expect(results.map(({ status }) => status)).toEqual(['fulfilled', 'rejected']);

  const defaults = { domainId: 'd', modelSpec: null, profile: null };
  // This raises defaultsRevision from 0 to 1 and leaves the manifest's revision at 2. The runtime
  // update below raises neither, so the rename that expects 2 still succeeds and makes it 3.
  await store.updateDefaults(workspaceId, 0, defaults);
  await store.updateRuntime(workspaceId, conversation?.id ?? '', {
    state: 'ready',
    history: { key: conversation?.history.key ?? '', headerId: null },
    modelSpec: 'p/m',
    lastStartFailure: null,
  });
  expect(await rename(2, 'third')).toMatchObject({ name: 'third', defaults, defaultsRevision: 1 });
  // Revision 3 is current, so the edit itself runs. An outdated revision is refused with the same
  // code, and only the word in the message tells the two apart.
  await expect(
    store.editWorkspace(workspaceId, 3, (edited) => {
      edited.defaults.domainId = 'other';
    }),
  ).rejects.toEqual(refusal('workspace_revision_conflict', 'Defaults'));
});

test('what was deleted keeps its identity for good', async () => {
  const deletion = { requestId: 'r', invocationOwnerKey: null, error: null, stage: 'history-cleaned' } as const;
  const { workspaceId, manifest } = await data.addWorkspace('w', [
    { state: 'deleted', name: '', plan: null, deletion },
  ]);
  await expect(
    store.editWorkspace(workspaceId, 1, (edited) => {
      edited.conversations = [];
    }),
  ).rejects.toEqual(refusal('workspace_identity_conflict'));

  const targets = { conversationIds: [manifest.conversations[0]?.id ?? ''], historyKeys: [], invocationOwnerKeys: [] };
  const frozen = { requestId: 'r', manifestRevision: 1, rootIdentity: 'a'.repeat(64), ...targets, error: null };
  // The refused edit wrote nothing, so the manifest is still at revision 1 here. The result is the
  // catalog, whose own revision the next edit needs.
  const { revision } = await store.freezeWorkspaceDeletion(workspaceId, 1, { ...frozen, stage: 'frozen' });
  const deleted = await store.editCatalog(revision, ({ entries }) => {
    if (entries[0]) entries[0].state = 'deleted';
  });
  // Deleted entries are collected before the update runs and must all be found again afterwards.
  // The update works on a copy, so the catalog on the disk remains as it was.
  await expect(
    store.editCatalog(deleted.revision, ({ entries }) => {
      entries.pop();
    }),
  ).rejects.toEqual(refusal('workspace_identity_conflict'));
  expect(store.readCatalog()).toEqual(deleted);
  expect(() => store.readWorkspace(workspaceId)).toThrow(refusal('workspace_missing'));
});

// Each row has the words for the title, the expected code and the damage done to `w`. The damage
// also may use `x`, while `y` is left alone in every row.
test.each<[string, string, (root: string) => void]>([
  ['gone', 'workspace_missing', (root) => rmSync(join(root, 'w'), { recursive: true })],
  [
    'a file by now',
    'workspace_missing',
    (root) => {
      renameSync(join(root, 'w'), join(root, 'moved'));
      writeFileSync(join(root, 'w'), '');
    },
  ],
  [
    'a link to where it was moved',
    'workspace_identity_conflict',
    (root) => {
      // The records can still be reached through the link, so this counts as a conflict and not as
      // a missing workspace.
      renameSync(join(root, 'w'), join(root, 'moved'));
      symlinkSync(join(root, 'moved'), join(root, 'w'));
    },
  ],
  [
    'around another one, which a link still reaches',
    'workspace_identity_conflict',
    (root) => {
      // `w` itself hasn't moved. It is refused because the entry of `x` now leads to a folder
      // inside it, and both still need their places.
      renameSync(join(root, 'x'), join(root, 'w/x'));
      symlinkSync(join(root, 'w/x'), join(root, 'x'));
    },
  ],
  [
    'holding its metadata behind a link',
    'workspace_identity_conflict',
    (root) => {
      // The workspace's folder is still at its path, so the comparison of real paths in `entry`
      // finds nothing. The link is one level deeper, where the manifest is looked up.
      renameSync(join(root, 'w/.brelk'), join(root, 'away'));
      symlinkSync(join(root, 'away'), join(root, 'w/.brelk'));
    },
  ],
  [
    'holding a damaged manifest',
    'metadata_corrupt',
    (root) => writeFileSync(join(root, 'w/.brelk/workspace.json'), '{'),
  ],
])("a workspace whose directory is %s isn't used, and others still are", async (_, code, damage) => {
  const { workspaceId, manifest } = await data.addWorkspace('w');
  await data.addWorkspace('x');
  const other = await data.addWorkspace('y');
  damage(data.root);
  expect(() => store.readWorkspace(workspaceId)).toThrow(refusal(code));
  // The search skips a workspace that can't be read, so the code here is the same whatever the
  // damage was.
  expect(() => store.findConversation(manifest.conversations[0]?.id ?? '')).toThrow(refusal('conversation_missing'));
  expect(store.findConversation(other.manifest.conversations[0]?.id ?? '')).toMatchObject({
    directory: other.directory,
  });
});

test('a link in the place of a lost workspace closes only that one', async () => {
  const [{ workspaceId }, lost] = [await data.addWorkspace('w'), await data.addWorkspace('x')];
  rmSync(lost.directory, { recursive: true });
  // The folder behind the link has the records of `w`, not those of the lost workspace. The lost
  // entry therefore no longer needs its place, and its overlap with `w` doesn't block `w`.
  symlinkSync(join(data.root, 'w'), lost.directory);
  expect(store.readWorkspace(workspaceId).manifest.id).toBe(workspaceId);
  expect(() => store.readWorkspace(lost.workspaceId)).toThrow(refusal('workspace_missing'));
});

describe('a conversation', () => {
  let target: ConversationTarget;
  beforeEach(async () => {
    const { manifest } = await data.addWorkspace('w');
    target = store.findConversation(manifest.conversations[0]?.id ?? '');
  });

  test('is bound to the history that the agent wrote, and never to another one', async () => {
    const { directory, manifest, conversation } = target;
    // The key is kept from the conversation, because updateRuntime refuses a different one before
    // it looks at the header.
    const bind = (headerId: string | null, isCurrent = true) =>
      store.updateRuntime(
        manifest.id,
        conversation.id,
        { state: 'ready', history: { ...conversation.history, headerId }, modelSpec: null, lastStartFailure: null },
        () => isCurrent,
      );
    const file = data.writeHistory(conversation, directory);
    // Nothing is bound yet, so this is refused by the comparison with the header in the file. The
    // last attempt with `stranger` fails earlier: `header` is bound by then, and a bound id can't
    // be replaced even if the file agrees.
    await expect(bind('other')).rejects.toEqual(refusal('history_identity_mismatch'));
    expect(await bind('header', false)).toBeUndefined();
    const bound = await bind('header');
    expect(bound?.history.headerId).toBe('header');
    if (!bound) return;

    data.writeHistory(conversation, directory, { id: 'stranger' });
    expect(() => store.inspectHistory(directory, bound)).toThrow(refusal('history_identity_mismatch'));
    await expect(bind('stranger')).rejects.toEqual(refusal('history_identity_mismatch'));
    rmSync(file);
    expect(() => store.inspectHistory(directory, bound)).toThrow(refusal('history_missing'));
    // Inspecting a missing history must not create it anew.
    expect(existsSync(file)).toBe(false);
    // Nobody should delete a conversation whose history is only on a drive that isn't connected.
    rmSync(dirname(file), { recursive: true });
    expect(() => store.inspectHistory(directory, bound)).toThrow(/connect/);
  });

  test('keeps its first plan', async () => {
    const { directory, conversation } = target;
    const file = join(directory, '.brelk', conversation.plan?.path ?? '');
    const stored = readFileSync(file, 'utf8');
    await store.savePlan(directory, conversation.id, frozenPlan(directory));
    const other = { ...frozenPlan(directory), createdAt: new Date().toISOString() };
    await expect(store.savePlan(directory, conversation.id, other)).rejects.toEqual(
      refusal('workspace_revision_conflict'),
    );
    expect(readFileSync(file, 'utf8')).toBe(stored);
  });

  test('moves by one line of its history and a plan for its new place', async () => {
    const { directory, conversation } = target;
    const { directory: other } = await data.addWorkspace('x', [{ id: conversation.id }]);
    // A row has 13 characters but 14 bytes in UTF-8, which makes about 2.8 MB in all. Mixing up
    // the two lengths, or dropping the unfinished last row, would show in the comparison below.
    const rows = `${'{"text":"é"}\n'.repeat(200_000)}half a line`;
    const file = data.writeHistory(conversation, directory, { rows });

    expect(await store.relocateHistory(conversation, directory, other)).toBe('header');
    // The history already names the target now, so repeating an interrupted move has to end in the
    // same result.
    expect(await store.relocateHistory(conversation, directory, other)).toBe('header');
    const moved = readFileSync(file, 'utf8');
    expect(
      moved === `${JSON.stringify({ type: 'session', version: 3, id: 'header', cwd: other, extra: 'é' })}\n${rows}`,
    ).toBe(true);
    // The history names `other` by now, which is neither the source nor the target of this call.
    await expect(store.relocateHistory(conversation, directory, data.root)).rejects.toEqual(
      refusal('history_identity_mismatch', 'Open it there'),
    );

    await store.relocatePlan(directory, conversation, other);
    await store.relocatePlan(directory, conversation, other);
    expect(store.readPlan(other, conversation)).toEqual({
      ...store.readPlan(directory, conversation),
      workspace: other,
    });
    expect(() => store.readPlan(data.root, conversation)).toThrow(refusal('history_identity_mismatch'));
  });
});

test('a lost catalog is never taken for a first start', async () => {
  await data.addWorkspace('w');
  rmSync(store.catalogFile);
  const empty = { schemaVersion: 1, revision: 0, entries: [] } as const;
  // The catalog file is gone, so the code shows that a backup or migration marker caused the
  // refusal, not an existing catalog. The last check makes sure that no empty catalog was left
  // behind.
  await expect(store.initializeCatalog({ ...empty, entries: [] })).rejects.toEqual(refusal('metadata_corrupt'));
  expect(() => store.readCatalog()).toThrow(refusal('catalog_missing'));
  expect(readJsonObject(store.catalogFile, undefined)).toBeUndefined();
});
