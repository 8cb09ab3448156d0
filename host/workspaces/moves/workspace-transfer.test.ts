/*
 * Moves a conversation between real workspace directories on disk and checks that it ends up whole
 * in exactly one place, even when a move fails, is killed halfway or finds its workspaces changed.
 * A fresh user data folder with a source and a target workspace is built before each test and
 * shared through the variables below. Crashes are real: a child process runs the transfer on the
 * same folder and kills itself at a chosen store call, and the test then recovers in its own
 * process. Most tests end in one shared check that compares manifests, journals, history and
 * private state.
 */
import { createHash } from 'node:crypto';
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { readJsonObject, writeJsonAtomic } from '../../../node/json-storage.ts';
import { startSourceProgram } from '../../../tests/support/source-program.ts';
import { createUserData, type UserData } from '../../../tests/support/workspaces.ts';
import { transferCitations } from '../../citations/transfer-citations.ts';
import { bringOwnFiles } from '../../sessions/user-file-copies.ts';
import { conversationStatePath } from '../../util/workspace-metadata.ts';
import { removeLeftOvers } from '../left-overs.ts';
import { WorkspaceRuntimeGate } from '../running/workspace-runtime.ts';
import type { WorkspaceStore } from '../workspace-store.ts';
import { pendingWorkspaceTransfers, transferJournal } from './pending-transfers.ts';
import { relistStandalone } from './standalone-storage.ts';
import { WorkspaceTransfer } from './workspace-transfer.ts';

/**
 * The accented letter takes two bytes in UTF-8, so a rewrite of the first line that confused
 * characters with bytes would damage these rows and show up in the comparison.
 */
const ROWS = '{"type":"message","text":"é"}\n{"type":"message"}\n';

let data: UserData;
let gate: WorkspaceRuntimeGate;
let source: string;
let target: Awaited<ReturnType<UserData['addWorkspace']>>;
let id: string;
/**
 * The path of the history file. It stays valid through a move, because a move rewrites the first
 * line of the file and leaves the file where it is.
 */
let history: string;
// Runs before each test, so the variables above have no value yet while the test tables are being
// built. Tables and helpers must therefore read them through functions.
beforeEach(async () => {
  data = await createUserData();
  gate = new WorkspaceRuntimeGate('python3', join(data.root, 'logs'), join(data.root, 'guards'));
  const { directory, manifest } = await data.addWorkspace('a', 2);
  target = await data.addWorkspace('b');
  const [conversation] = manifest.conversations;
  if (!conversation) throw new Error('The workspace has conversations.');
  source = directory;
  id = conversation.id;
  history = data.writeHistory(conversation, directory, { rows: ROWS });
  const state = conversationStatePath({ cwd: directory, conversationId: id });
  // Private state gets one file in a subfolder and one directly in its folder, so that a copy
  // which skipped nested folders would be noticed.
  mkdirSync(join(state, 'geo-interactions'));
  writeFileSync(join(state, 'geo-interactions', 'pick.json'), '{}');
  writeFileSync(join(state, 'timing-metrics.v1.json'), '{}');
});
afterEach(() => data.remove());

/**
 * Each call builds a new transfer with an empty queue of its own, like a host that has just
 * started. Only calls on the same instance wait for each other. A test can pass a store in which
 * single methods are replaced.
 */
const transferOf = (store: WorkspaceStore = data.store) =>
  new WorkspaceTransfer({
    store,
    gate,
    runtime: {
      requireIdleIn: async () => {},
      // Uses the real gate, because the move writes the generation of each lease into its journal
      // and fails if a directory has no lease.
      withWorkspaceStopped: (directory, _, execute) => gate.serialize(directory, execute),
    },
    assertSystemReady: () => {},
    assertWorkspaceReady: (workspaceId) => void store.readWorkspace(workspaceId),
    conversationAttachmentIds: () => [],
    copySessionAttachments: () => {},
    transferCitations,
    // Nothing is reported from here, so whatever a test finds in `stayed` comes from the user's
    // own files.
    copyResults: async () => [],
    bringOwnFiles: (from, to) => bringOwnFiles([], from, to),
  });
/**
 * Without a message only the code decides, since each string contains the empty one.
 */
const refusal = (code: string, message = '') =>
  expect.objectContaining({ code, message: expect.stringContaining(message) });

/** Checks that exactly one workspace has the conversation, with its complete history and all of its own files. */
function expectWholeIn(directory: string) {
  // Collecting the rest in `others` makes a second holder fail the check, instead of being
  // overlooked behind the first one.
  const [found, ...others] = data.store.conversationTargets(id);
  expect([found?.directory, others]).toEqual([directory, []]);
  expect(pendingWorkspaceTransfers(data.store.userDataDirectory)).toEqual([]);
  // The lookbehind splits after each line break and keeps it: 'header\nrow\n' becomes 'header\n'
  // and 'row\n'. Joining the rows therefore gives back their exact text, including the last line
  // break.
  const [first = '', ...rows] = readFileSync(history, 'utf8').split(/(?<=\n)/);
  // Only `cwd` may differ after a move. The other fields of the header, even one like `extra`,
  // must survive the rewrite.
  expect([JSON.parse(first), rows.join('')]).toEqual([
    { type: 'session', version: 3, id: 'header', cwd: directory, extra: 'é' },
    ROWS,
  ]);
  if (!found) return;
  expect(data.store.readPlan(directory, found.conversation).workspace).toBe(directory);
  // For a conversation in storage of its own, both workspaces must be free of its state. Otherwise
  // only the one that doesn't hold it is looked at.
  const elsewhere = [source, target.directory].filter((cwd) => cwd !== directory);
  expect(elsewhere.filter((cwd) => existsSync(conversationStatePath({ cwd, conversationId: id })))).toEqual([]);
  expect(
    readFileSync(conversationStatePath({ cwd: directory, conversationId: id }, 'geo-interactions/pick.json'), 'utf8'),
  ).toBe('{}');
}

test('a conversation in storage of its own is there again after an older list was restored', async () => {
  const before = readJsonObject(data.store.catalogFile);
  const { directory } = await transferOf().move(id, { target: 'standalone' });
  // The older list lacks the storage that the move created, and the source has already given the
  // conversation up, so at this point no listed workspace has it.
  writeJsonAtomic(data.store.catalogFile, before);
  expect(() => data.store.findConversation(id)).toThrow(refusal('conversation_missing'));
  await relistStandalone(data.store);
  expectWholeIn(directory);
  await transferOf().move(id, { target: target.workspaceId });
  expectWholeIn(target.directory);
});

test('a conversation moves on, to storage of its own and back, and is always complete', async () => {
  const transfer = transferOf();
  // Both moves are requested at once on one instance. The queue runs them in order, so the second
  // one starts from the target and not from the original source.
  const [first, second] = await Promise.all([
    transfer.move(id, { target: target.workspaceId }),
    transfer.move(id, { target: 'standalone' }),
  ]);
  expect([first.directory, first.standalone, second.standalone]).toEqual([target.directory, false, true]);
  expectWholeIn(second.directory);
  // Moving to where the conversation already is returns its present place and changes nothing.
  expect((await transfer.move(id, { target: 'standalone' })).directory).toBe(second.directory);
  // Files that the agent writes there belong to the conversation, and its user would otherwise lose them.
  const put = (directory: string, name: string, content: string) => {
    mkdirSync(join(directory, 'reports'), { recursive: true });
    writeFileSync(join(directory, 'reports', name), content);
  };
  // Three cases for the way back: a file that the target lacks, one whose name is taken there by
  // other content, and a folder that must not come along.
  put(second.directory, 'new.md', 'own');
  put(second.directory, 'old.md', 'own');
  put(target.directory, 'old.md', 'the workspace’s');
  mkdirSync(join(second.directory, '.git'));
  const { stayed } = await transfer.move(id, { target: target.workspaceId });
  // The names that stayed are joined into a single entry, followed by the folder in which the user
  // can still find them.
  expect(stayed).toEqual([`.git, reports/old.md (${second.directory})`]);
  expectWholeIn(target.directory);
  const reports = ['new.md', 'old.md'].map((name) => readFileSync(join(target.directory, 'reports', name), 'utf8'));
  expect([...reports, existsSync(join(target.directory, '.git'))]).toEqual(['own', 'the workspace’s', false]);
  // The original of a copied file is removed, while the one that couldn't be copied stays.
  expect(readdirSync(join(second.directory, 'reports'))).toEqual(['old.md']);
  // The storage still contains files from before, and the conversation gets the same directory
  // again instead of a second one.
  expect((await transfer.move(id, { target: 'standalone' })).directory).toBe(second.directory);
  await expect(transfer.move(id, { target: '/w' })).rejects.toEqual(refusal('invalid_move_input'));
});

/** Runs an operation of a transfer in a host that kills itself at one of the store's calls. */
async function killedHost(operation: string, method: string, call: number, moment: 'before' | 'after') {
  // Replaces one store method by a wrapper that counts its calls. At the given call the process
  // kills itself, either before the real method runs or after it has finished. The promise that
  // never resolves keeps the transfer from taking another step until the signal arrives. The
  // recovery uses the same store object, so its calls count too.
  const host = startSourceProgram(
    `const { WorkspaceStore } = await load('host/workspaces/workspace-store.ts');
    const { WorkspaceRuntimeGate } = await load('host/workspaces/running/workspace-runtime.ts');
    const { WorkspaceTransfer } = await load('host/workspaces/moves/workspace-transfer.ts');
    const [, root, method, call, moment] = process.argv;
    const store = new WorkspaceStore(root + '/data', root + '/data/sessions');
    const gate = new WorkspaceRuntimeGate('python3', root + '/logs', root + '/guards');
    const end = () => { process.kill(process.pid, 'SIGKILL'); return new Promise(() => {}); };
    const original = store[method];
    let calls = 0;
    store[method] = async (...args) => {
      calls += 1;
      if (calls === Number(call) && moment === 'before') await end();
      const result = await original.apply(store, args);
      if (calls === Number(call)) await end();
      return result;
    };
    const transfer = new WorkspaceTransfer({
      store, gate, assertSystemReady() {}, assertWorkspaceReady() {},
      runtime: {
        requireIdleIn: async () => {},
        withWorkspaceStopped: (directory, _, execute) => gate.serialize(directory, execute),
      },
      conversationAttachmentIds: () => [], copySessionAttachments() {}, transferCitations: async () => {},
      copyResults: async () => [], bringOwnFiles: async () => async () => [],
    });
    await ${operation};
    say('survived');`,
    { args: [data.root, method, String(call), moment] },
  );
  // A host that got through the operation would say 'survived', and this would fail. So a wrong
  // call number can't pass for a crash.
  await expect(host.heard()).rejects.toThrow('without a word');
  // The test goes on with the same files, so the process must have ended first.
  await host.exited;
}

/**
 * A function, because the ids exist only once the setup has run. It returns source code for the
 * child process.
 */
const move = () => `transfer.move('${id}', { target: '${target.workspaceId}' })`;

// The rows follow the order of a move. The first edit of a workspace adds the conversation to the
// target, and the second one removes it from the source. The history is rewritten between them, so
// the expected side changes from the third row to the fourth: up to there the history still names
// the source, and from then on it names the target.
test.each<[string, string, number, 'before' | 'after', 'source' | 'target']>([
  ['everything was copied', 'relocatePlan', 1, 'after', 'source'],
  ['the journal was written', 'editWorkspace', 1, 'before', 'source'],
  ['the target took the conversation', 'relocateHistory', 1, 'before', 'source'],
  ['the history named the target', 'editWorkspace', 2, 'before', 'target'],
  ['the source gave the conversation up', 'editWorkspace', 2, 'after', 'target'],
])('a host that is killed when %s neither loses nor duplicates anything', async (_, method, call, moment, side) => {
  await killedHost(move(), method, call, moment);
  // Only the last row gets here. One missing file makes the source look as if its clean-up had
  // been cut off halfway, and the recovery must still finish.
  if (moment === 'after' && side === 'target') {
    rmSync(conversationStatePath({ cwd: source, conversationId: id }, 'timing-metrics.v1.json'));
  }
  await transferOf().recover();
  // The killed host may have left its generation recorded for either directory. Rechecking it
  // allows the next move to hold both again.
  for (const directory of [source, target.directory]) {
    const runtime = gate.diagnostics(directory);
    if (runtime.generation !== null) await gate.recover(directory, runtime.generation, 'recheck');
  }
  expect(data.store.conversationTargets(id).map(({ directory }) => directory)).toEqual([
    side === 'source' ? source : target.directory,
  ]);
  if (side === 'source') {
    // The user continues there before trying again.
    writeFileSync(conversationStatePath({ cwd: source, conversationId: id }, 'timing-metrics.v1.json'), '{"later":1}');
  }
  // If the recovery went back to the source, this is a real second attempt, with a file that
  // differs from what was copied first. If it finished the move, the conversation is already there
  // and nothing happens.
  await transferOf().move(id, { target: target.workspaceId });
  expectWholeIn(target.directory);
});

type Interruption = [method: string, call: number, moment: 'before' | 'after'];
/**
 * Both manifests list the conversation, but the history still names the source.
 */
const UNDONE: Interruption = ['relocateHistory', 1, 'before'];
/**
 * Both manifests list the conversation, and the history already names the target.
 */
const COMMITTED: Interruption = ['editWorkspace', 2, 'before'];
/**
 * Only the target lists the conversation, but the journal hasn't been removed yet.
 */
const COMPLETE: Interruption = ['editWorkspace', 2, 'after'];
type Side = 'source' | 'target';
const directoryOf = (side: Side) => (side === 'source' ? source : target.directory);

test.each<[Side, Interruption, home: Side]>([
  ['target', UNDONE, 'source'],
  ['source', UNDONE, 'source'],
  ['target', COMMITTED, 'target'],
  ['source', COMMITTED, 'target'],
])(
  'if the %s of an interrupted move is away, the conversation waits only for its own workspace',
  async (away, interruption, home) => {
    await killedHost(move(), ...interruption);
    // Renaming the directory makes it unavailable, like a drive that isn't connected.
    renameSync(directoryOf(away), `${directoryOf(away)}.away`);
    const transfer = transferOf();
    // The history decides the home. After UNDONE that is the source, so a missing target holds
    // nobody up, while a missing source makes `settle` throw and name the directory. After
    // COMMITTED it is the other way round.
    if (away === home) {
      await expect(transfer.settle(id)).rejects.toEqual(refusal('workspace_transfer_pending', directoryOf(away)));
    } else {
      await transfer.settle(id);
      expect(data.store.findConversation(id).directory).toBe(directoryOf(home));
    }
    renameSync(`${directoryOf(away)}.away`, directoryOf(away));
    // With both directories back, the recovery can also tidy the side that was away. The check
    // below accepts neither a journal nor state left there.
    await transfer.recover();
    expectWholeIn(directoryOf(home));
  },
);

// A restored target has never heard of the conversation, so it returns to the source although the
// history names the target. In the COMPLETE case no manifest lists it by then. A restored source
// lists it again, but the target keeps it once the move was complete. Without a readable journal,
// the history's first line has to be enough.
test.each<[string, (restore: (side: Side) => void) => void, Interruption, home: Side]>([
  ['source was restored', (restore) => restore('source'), UNDONE, 'source'],
  ['source was restored', (restore) => restore('source'), COMPLETE, 'target'],
  ['target was restored', (restore) => restore('target'), COMMITTED, 'source'],
  ['target was restored', (restore) => restore('target'), COMPLETE, 'source'],
  [
    'journal is damaged',
    () => writeFileSync(transferJournal(data.store.userDataDirectory, id), '{'),
    COMMITTED,
    'target',
  ],
])(
  'an interrupted move whose %s is settled by the history and by what is left',
  async (_, damage, interruption, home) => {
    const copies = join(data.root, 'copies');
    // The copies are taken before the move, so restoring one brings back a manifest from before
    // it.
    for (const side of ['source', 'target'] as const)
      cpSync(directoryOf(side), join(copies, side), { recursive: true });
    await killedHost(move(), ...interruption);
    damage((side) => {
      rmSync(directoryOf(side), { recursive: true });
      renameSync(join(copies, side), directoryOf(side));
    });
    await transferOf().recover();
    expectWholeIn(directoryOf(home));
  },
);

test('a workspace restored to its state before a move loses the conversation again, and can get it back', async () => {
  cpSync(source, `${source}.copy`, { recursive: true });
  await transferOf().move(id, { target: target.workspaceId });
  rmSync(source, { recursive: true });
  renameSync(`${source}.copy`, source);
  // Since then, the conversation has gone on.
  const timing = (directory: string) =>
    conversationStatePath({ cwd: directory, conversationId: id }, 'timing-metrics.v1.json');
  writeFileSync(timing(target.directory), '{"later":1}');
  // Both workspaces list the conversation now, and the lookup already prefers the one that the
  // history names, even before the recovery has removed the other entry.
  expect(data.store.findConversation(id).directory).toBe(target.directory);
  await transferOf().recover();
  expect([...data.store.sharedConversations()]).toEqual([]);
  // The default lets an empty result reach the comparison below as an undefined id, instead of
  // throwing here. The holder is read before the move back, so it must be the target.
  const [{ manifest } = {}] = data.store.conversationTargets(id);
  // The first entry of the catalog is the source, which was added first. Its restored folder had
  // an older timing file, and the later content must arrive in its place.
  await transferOf().move(id, { target: data.store.readCatalog().entries[0]?.workspaceId });
  expect([manifest?.id, readFileSync(timing(source), 'utf8')]).toEqual([target.workspaceId, '{"later":1}']);
  expectWholeIn(source);
});

test('if nobody repeats a move, what the killed host copied for it is gone the day after', async () => {
  await killedHost(move(), 'relocatePlan', 1, 'after');
  const copies = () => readdirSync(join(target.directory, '.brelk')).filter((name) => name.startsWith('moving-'));
  await removeLeftOvers(target.directory);
  // A fresh copy is kept, since the move could still be repeated. The exact list also shows that
  // the folder which the move creates to test for write access is gone.
  expect(copies()).toEqual([`moving-${id}`]);
  // Sets the time of the folder back to 1970, so that it counts as old without any waiting.
  utimesSync(join(target.directory, '.brelk', `moving-${id}`), 0, 0);
  await removeLeftOvers(target.directory);
  expect(copies()).toEqual([]);
});

test('storage that a killed host held opens again, although no list shows it', async () => {
  await killedHost(`transfer.move('${id}', { target: 'standalone' })`, 'relocatePlan', 1, 'before');
  const { generation } = gate.diagnostics(source);
  // Only the source is rechecked by hand. The storage isn't in the catalog, so the move itself has
  // to confirm that its last user has ended.
  await gate.recover(source, generation ?? '', 'recheck');
  const { directory } = await transferOf().move(id, { target: 'standalone' });
  expectWholeIn(directory);
});

test('a host that is killed while it recovers a move leaves it to the next one', async () => {
  await killedHost(move(), 'relocateHistory', 1, 'before');
  // In the second host the first edit belongs to undoing the move. Dying before it must leave the
  // journal in place, or the third host wouldn't know that anything is unfinished.
  await killedHost('transfer.recover()', 'editWorkspace', 1, 'before');
  await transferOf().recover();
  expectWholeIn(source);
});

test.each<[string, (store: WorkspaceStore) => Partial<WorkspaceStore>]>([
  ['before its journal', () => ({ relocatePlan: () => Promise.reject(new Error('disk')) })],
  ['after its journal', () => ({ relocateHistory: () => Promise.reject(new Error('disk')) })],
])('a move that fails %s is undone at once and can be repeated', async (_, failing) => {
  // The new object inherits from the real store and overrides one method, so `data.store` itself
  // keeps working for the checks.
  const store: WorkspaceStore = Object.assign(Object.create(data.store), failing(data.store));
  await expect(transferOf(store).move(id, { target: target.workspaceId })).rejects.toThrow('disk');
  // No recovery is called here. When the move rejects, it has already discarded its copies or
  // undone the change to the target's manifest.
  expectWholeIn(source);
  writeFileSync(conversationStatePath({ cwd: source, conversationId: id }, 'timing-metrics.v1.json'), '{"later":1}');
  await transferOf().move(id, { target: target.workspaceId });
  expectWholeIn(target.directory);
});

test('a move that is still copying keeps nobody from the list, which never shows the conversation twice', async () => {
  // Counts the workspaces whose manifest has the conversation, as a reader would see them through
  // `whileSettled`.
  const holders = () =>
    transfer.whileSettled(async () => {
      const { entries } = data.store.catalog();
      const manifests = entries.map(({ workspaceId }) => data.store.readWorkspace(workspaceId).manifest);
      return manifests.filter(({ conversations }) => conversations.some((conversation) => conversation.id === id))
        .length;
    });
  const counts: (number | Promise<number>)[] = [];
  const store: WorkspaceStore = Object.assign(Object.create(data.store), {
    relocatePlan: async (...values: Parameters<WorkspaceStore['relocatePlan']>) => {
      // Waiting inside the copying step proves that readers aren't held up. If they waited for the
      // whole move, both would wait for each other forever.
      counts.push(await holders());
      return data.store.relocatePlan(...values);
    },
    relocateHistory: (...values: Parameters<WorkspaceStore['relocateHistory']>) => {
      // The promise is stored without waiting for it. At this moment both manifests list the
      // conversation, and the reader resolves only after the change has ended, which in turn needs
      // this call to return.
      counts.push(holders());
      return data.store.relocateHistory(...values);
    },
  });
  const transfer = transferOf(store);
  await transfer.move(id, { target: target.workspaceId });
  expect(await Promise.all(counts)).toEqual([1, 1]);
});

test('cited files come along, but never through a link that leaves the target', async () => {
  const path = '.brelk/citation-snapshots/page.html';
  const bytes = 'a snapshot';
  const sha256 = createHash('sha256').update(bytes).digest('hex');
  const content = { kind: 'file', scope: 'session', path, mimeType: 'text/html', sha256, size: bytes.length };
  const version = { sourceVersionId: 'sv_1', sourceKey: 'k', title: 't', acquiredAt: 'now', content };
  mkdirSync(join(source, '.brelk/citation-snapshots'));
  writeFileSync(join(source, path), bytes);
  const envelope = { protocol: 're-zuriziza', version: '3.0', schemaVersion: 2 };
  writeJsonAtomic(join(source, '.brelk/citations.json'), {
    ...envelope,
    sessionId: 'registry',
    sources: [version],
    evidence: [{ evidenceId: 'e_1', sourceVersionId: 'sv_1', locator: { kind: 'source' }, contentKind: 'excerpt' }],
  });

  const outside = join(data.root, 'outside');
  mkdirSync(outside);
  const folder = join(target.directory, '.brelk/citation-snapshots');
  // The target's snapshot folder leads out of the workspace, so a copy that followed the link
  // would write into `outside`.
  symlinkSync(outside, folder);
  await expect(transferOf().move(id, { target: target.workspaceId })).rejects.toEqual(
    refusal('workspace_identity_conflict', 'is a link'),
  );
  expect(readdirSync(outside)).toEqual([]);
  expectWholeIn(source);

  // Removes only the link, so that the same move can now succeed.
  rmSync(folder);
  // The same source is also cited there, at another time.
  const known = { ...version, acquiredAt: 'earlier' };
  const { citationRegistryId: sessionId } = target.manifest;
  writeJsonAtomic(join(target.directory, '.brelk/citations.json'), {
    ...envelope,
    sessionId,
    sources: [known],
    evidence: [],
  });
  await transferOf().move(id, { target: target.workspaceId });
  expectWholeIn(target.directory);
  expect(readFileSync(join(target.directory, path), 'utf8')).toBe(bytes);
  // The target keeps its own registry id and its own record of the source, with the earlier time.
  // The array must match in length, so the source isn't listed twice, while the evidence that
  // refers to it is added.
  expect(readJsonObject(join(target.directory, '.brelk/citations.json'))).toMatchObject({
    sessionId,
    sources: [known],
    evidence: [{ evidenceId: 'e_1' }],
  });
});
