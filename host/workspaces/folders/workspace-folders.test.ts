/*
 * Runs a real WorkspaceService over temporary user data and real folders, then renames, copies,
 * deletes and restores those folders to see which conversations each one may open. Most tests go
 * through choose(), which creates one conversation in a folder and returns the names of those that
 * its workspace holds afterwards. The expected lists therefore show whether a folder kept its
 * workspace, became a new one or was refused. The user data, the service, the request counter and
 * the record of stopped directories are set up afresh before each test. Within a test, each step
 * builds on the files and the list that the earlier steps left behind.
 */
import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import {
  chmodSync,
  chownSync,
  cpSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { defaultSessionProfile } from '../../../contracts/session-profile.ts';
import type { ConversationRecord, ConversationTarget } from '../../../contracts/workspace.ts';
import { readJsonObject, writeJsonAtomic } from '../../../node/json-storage.ts';
import { CAN_ACT_AS_OTHERS, NOBODY } from '../../../tests/support/other-account.ts';
import { createUserData, frozenPlan, type UserData } from '../../../tests/support/workspaces.ts';
import { followRenamedWorkspaces } from '../renamed-workspaces.ts';
import { WorkspaceService } from '../workspace-service.ts';

let data: UserData;
let service: WorkspaceService;
let requests: number;
let stopped: string[];
beforeEach(async () => {
  // This has to come first, because place() reads data.root as soon as the service's options are
  // built.
  data = await createUserData();
  requests = 0;
  stopped = [];
  // Models, readiness and allocation are stubbed to let everything pass, so a refusal here comes
  // from the folders and the list. The store is the real one of this user data.
  service = new WorkspaceService({
    store: data.store,
    defaultParentDirectory: place('tasks'),
    expandHome: (path) => path,
    directoryPrefix: (name) => name,
    assemble: (_, directory) => frozenPlan(directory),
    async validateModel() {},
    assertReady() {},
    async renewRecords() {},
    assertAllocationAllowed() {},
    // Only notes the directory, so that a test can check which workspaces were stopped, and that
    // no others were.
    async stopIn(directory) {
      stopped.push(directory);
    },
    // Runs the work at once, without a queue. That is enough here because the tests await one
    // choice before they start the next.
    inTurn: (_, work) => work(),
  });
  mkdirSync(place('projects'));
});
afterEach(() => data.remove());

/**
 * Looks up `data` at each call, so paths follow whichever user data is current. One test replaces
 * it halfway.
 */
const place = (...names: string[]) => join(data.root, ...names);
const move = (from: string, to: string) => renameSync(place(from), place(to));
const copy = (from: string, to: string) => cpSync(place(from), place(to), { recursive: true });
/**
 * The words must occur in the message in the given order, with anything between them, line breaks
 * included. Without words, only the code matters.
 */
const refusal = (code: string, ...words: string[]) =>
  expect.objectContaining({ code, message: expect.stringMatching(new RegExp(words.join('[^]*'))) });

/** Chooses the folder for a new conversation, in which somebody then speaks. */
async function choose(folder: string): Promise<string[]> {
  // Counts before the attempt, so a refused choice uses up a number too. After Talk 1 and three
  // refusals, the next conversation is Talk 5. Gaps in the expected names come from this.
  requests += 1;
  const target = await service.create({
    requestId: `r${requests}`,
    name: `Talk ${requests}`,
    workspace: { kind: 'folder', name: 'Roads', directory: place(folder) },
    model: 'test/scripted',
    domainId: 'domain',
    profile: defaultSessionProfile(),
  });
  // The service starts no agent here, so the history is written by hand. It names the folder as
  // its directory, and that is what namedFolders() later reads to find where a workspace was.
  data.writeHistory(target.conversation, target.directory, { id: target.conversation.id });
  return openIn(target);
}

/** Returns the names of the conversations that can be opened. */
function openIn({ directory, manifest }: Pick<ConversationTarget, 'directory' | 'manifest'>): string[] {
  // Reads the records again from the store instead of using the manifest passed in, so
  // conversations that were taken over or merged are seen as well.
  const { conversations } = data.store.readWorkspace(manifest.id).manifest;
  return conversations.map((record) => {
    // A deleted conversation has no plan. For the others, the plan must name the folder where the
    // workspace is now, which would fail if a move left old paths behind.
    if (record.plan) expect(data.store.readPlan(directory, record).workspace).toBe(directory);
    expect(data.store.inspectHistory(directory, record)).toMatchObject({ headerId: record.id });
    return record.name;
  });
}

const entryIn = (folder: string) => data.store.catalog().entries.find(({ path }) => path === place(folder));
const listed = () => data.store.catalog().entries.map(({ path }) => path.slice(data.root.length + 1));

test('a copy never takes conversations from an original that may be on a drive that is away', async () => {
  mkdirSync(place('media/drive/roads'), { recursive: true });
  await choose('media/drive/roads');
  copy('media/drive/roads', 'projects/roads');
  move('media/drive', 'unplugged');
  // An empty folder stays where the drive was. The original can't be seen there, but nobody can
  // conclude that it is gone.
  mkdirSync(place('media/drive'));
  // The copy is refused because its original may come back. The two outer folders are refused
  // because a workspace inside them may need its place.
  for (const folder of ['projects/roads', 'media/drive', 'media']) {
    await expect(choose(folder), folder).rejects.toEqual(refusal('workspace_drive_away', place('media/drive/roads')));
  }
  rmSync(place('media/drive'), { recursive: true });
  move('unplugged', 'media/drive');
  // With the original visible again, the copy becomes a workspace of its own and starts without
  // Talk 1. Requests 2 to 4 were the refusals.
  expect(await choose('projects/roads')).toEqual(['Talk 5']);
  expect(await choose('media/drive/roads')).toEqual(['Talk 1', 'Talk 6']);

  // The drive is gone for good.
  rmSync(place('media/drive'), { recursive: true });
  mkdirSync(place('media/drive'));
  // The copy has its own id by now, so the missing drive no longer matters to it.
  expect(await choose('projects/roads')).toEqual(['Talk 5', 'Talk 7']);
  const original = entryIn('media/drive/roads')?.workspaceId ?? '';
  await data.store.unlist(original);
  // Programs of other systems leave such files beside the real ones.
  writeFileSync(place('projects/roads/.brelk/copied-workspaces', `._${original}.json`), 'x');
  // Unlisting the original says that it is gone, so the list that came with the copy is taken
  // over. Talk 1 was in it, but Talk 6 was made in the original after the copying and doesn't
  // appear.
  expect(await choose('projects/roads')).toEqual(['Talk 5', 'Talk 7', 'Talk 1', 'Talk 8']);
});

// Only on Linux does hasMovedFrom() trust the creation time of .brelk. A rename keeps that time,
// just before the workspace's createdAt, whereas a copy's .brelk is created after it.
test.runIf(process.platform === 'linux')(
  'a folder that was moved is told from a copy, even if its former place may be a drive’s',
  async () => {
    mkdirSync(place('projects/roads'));
    await choose('projects/roads');
    copy('projects/roads', 'backup/roads');
    move('projects/roads', 'roads');
    // This leaves `projects` empty, so the former place may be a drive's. The copy's .brelk is too
    // young to have been there, and the choice is refused.
    await expect(choose('backup/roads')).rejects.toEqual(refusal('workspace_drive_away', place('projects/roads')));
    expect(await choose('roads')).toEqual(['Talk 1', 'Talk 3']);
  },
);

test('a folder that was restored or cleaned gets all its conversations back, whatever it is called now', async () => {
  mkdirSync(place('projects/roads'));
  await choose('projects/roads');
  copy('projects/roads', 'backup');
  await choose('projects/roads');
  rmSync(place('projects/roads'), { recursive: true });
  copy('backup', 'projects/roads');
  // The backup knows only Talk 1. Talk 2 was made after it and comes from the list that the store
  // keeps for the workspace.
  expect(await choose('projects/roads')).toEqual(['Talk 1', 'Talk 2', 'Talk 3']);

  rmSync(place('projects/roads/.brelk'), { recursive: true });
  move('projects/roads', 'projects/roads-2025');
  mkdirSync(place('projects/roads'));
  // Something new now occupies the path that the list still remembers. It must neither inherit the
  // old conversations nor stop the renamed folder from getting them.
  writeFileSync(place('projects/roads/counts.csv'), '');
  expect(await choose('projects/roads')).toEqual(['Talk 4']);
  // There are no records in this folder and its name is new, so only lists.ofFolder() can tell
  // which workspace it was.
  expect(await choose('projects/roads-2025')).toEqual(['Talk 1', 'Talk 2', 'Talk 3', 'Talk 5']);
  copy('backup', 'projects/roads-2026');
  // The backup's records carry the id that roads-2025 has again, so this is a copy of a workspace
  // that is there.
  expect(await choose('projects/roads-2026')).toEqual(['Talk 6']);

  // Whoever takes it off the list still gets everything back from a copy, but not from a folder without records.
  rmSync(place('projects/roads-2025/.brelk'), { recursive: true });
  await data.store.unlist(entryIn('projects/roads-2025')?.workspaceId ?? '');
  expect(await choose('projects/roads-2025')).toEqual(['Talk 7']);
  // The backup's own records still hold only Talk 1. Once the workspace is unlisted, they identify
  // it, and the later conversations are added from what the store remembers.
  expect(await choose('backup')).toEqual(['Talk 1', 'Talk 2', 'Talk 3', 'Talk 5', 'Talk 8']);
});

test('a restored folder loses nothing that has changed there before it is chosen, and nothing deleted returns', async () => {
  mkdirSync(place('projects/roads'));
  await choose('projects/roads');
  await choose('projects/roads');
  // A backup with Talk 1 and Talk 2, made before Talk 3 exists and before Talk 2 is deleted.
  copy('projects/roads/.brelk', 'older');
  const { workspaceId = '' } = entryIn('projects/roads') ?? {};
  const edit = (change: (conversations: ConversationRecord[]) => void) => {
    // Read anew for each edit, because choices and earlier edits change the revision in between.
    const { revision } = data.store.readWorkspace(workspaceId).manifest;
    return data.store.editWorkspace(workspaceId, revision, ({ conversations }) => change(conversations));
  };
  await choose('projects/roads');
  const deletion = { requestId: 'r', invocationOwnerKey: null, error: null, stage: 'history-cleaned' } as const;
  await edit(([, second]) => Object.assign(second ?? {}, { state: 'deleted', name: '', plan: null, deletion }));

  rmSync(place('projects/roads/.brelk'), { recursive: true });
  copy('older', 'projects/roads/.brelk');
  const added = await data.addConversation(place('projects/roads'), { name: 'New' });
  data.writeHistory(added, place('projects/roads'), { id: added.id });
  // The edit reaches the restored, older records before anybody chooses the folder. Merging must
  // keep this addition as well as what the backup lacks.
  await edit((conversations) => conversations.push(added));
  // Talk 3 returns although the backup never had it. Talk 2 was in the backup, but its deletion
  // wins and the name doesn't come back. The list is sorted because the order after merging isn't
  // what is checked.
  expect((await choose('projects/roads')).sort()).toEqual(['', 'New', 'Talk 1', 'Talk 3', 'Talk 4']);
});

// The system's own folders are on a drive that doesn't say when they were created.
test.runIf(process.platform === 'linux')(
  'another drive with the same numbers doesn’t get the last one’s list',
  async () => {
    const { manifest } = await data.addWorkspace('roads');
    data.store.lists.keep('/proc/sys', manifest);
    expect(data.store.lists.ofFolder('/proc/sys')).toBeUndefined();
  },
);

test('of two folders with the same conversations, the original is never guessed', async () => {
  mkdirSync(place('projects/roads'));
  await choose('projects/roads');
  copy('projects/roads', 'projects/roads-2026');
  move('projects/roads', 'projects/roads-2025');
  // Two folders beside the former place have the workspace's id, so renamedFrom() returns nothing
  // and the entry keeps its old path.
  await followRenamedWorkspaces(data.store);
  // The chosen folder is named first, then the one that copyBeside() found.
  const both = refusal('workspace_copy_ambiguous', place('projects/roads-2026'), place('projects/roads-2025'));
  await expect(choose('projects/roads-2026')).rejects.toEqual(both);
  // Hiding the copy's records is how people say which folder is the original. With one candidate
  // left, roads-2025 gets the workspace.
  move('projects/roads-2026/.brelk', 'projects/roads-2026/.brelk-of-copy');
  expect(await choose('projects/roads-2025')).toEqual(['Talk 1', 'Talk 3']);
  move('projects/roads-2026/.brelk-of-copy', 'projects/roads-2026/.brelk');
  // The list now points to roads-2025, which has the records, so the same folder that was
  // ambiguous before is plainly a copy.
  expect(await choose('projects/roads-2026')).toEqual(['Talk 4']);
  expect(listed()).toEqual(['projects/roads-2025', 'projects/roads-2026']);
});

test('a copy keeps all conversations that came with it, even if older records are restored in it', async () => {
  mkdirSync(place('projects/roads'));
  await choose('projects/roads');
  copy('projects/roads/.brelk', 'older');
  await choose('projects/roads');
  copy('projects/roads', 'copy');
  await choose('copy');
  // Overwrites the files that both have and leaves the rest of .brelk, including the list kept
  // from the first copying. The records now carry the original's id again.
  copy('older', 'copy/.brelk');
  // By its records the folder is once more a copy of a workspace that is there, so it gets a new
  // one, and Talk 3 isn't in it.
  expect(await choose('copy')).toEqual(['Talk 4']);
  move('projects/roads/.brelk', 'gone');
  await data.store.unlist(entryIn('projects/roads')?.workspaceId ?? '');
  // Talk 2 isn't in the older records. It can come back only because the list from the first
  // copying is still there and is used beside the restored one.
  expect(await choose('copy')).toEqual(['Talk 4', 'Talk 1', 'Talk 2', 'Talk 5']);
});

test('a renamed folder is recognised, although there is another one in its former place', async () => {
  mkdirSync(place('projects/roads'));
  await choose('projects/roads');
  move('projects/roads', 'projects/roads-2025');
  mkdirSync(place('projects/roads'));
  writeFileSync(place('projects/roads/counts.csv'), '');
  expect(await choose('projects/roads-2025')).toEqual(['Talk 1', 'Talk 2']);
  expect(await choose('projects/roads')).toEqual(['Talk 3']);
  expect(listed()).toEqual(['projects/roads-2025', 'projects/roads']);
});

test('only a workspace that needs its place keeps others out of the folders inside and around it', async () => {
  const { workspaceId, directory } = await data.addWorkspace('projects/roads/task');
  await expect(choose('projects/roads')).rejects.toEqual(refusal('workspace_identity_conflict', directory));
  const deletion = { requestId: 'r', manifestRevision: 1, rootIdentity: 'a'.repeat(64), error: null } as const;
  const targets = { conversationIds: [], historyKeys: [], invocationOwnerKeys: [] };
  const { revision } = await data.store.freezeWorkspaceDeletion(workspaceId, 1, {
    ...deletion,
    ...targets,
    stage: 'frozen',
  });
  await expect(choose('projects/roads')).rejects.toEqual(refusal('workspace_identity_conflict', 'being deleted'));
  await data.store.editCatalog(revision, ({ entries: [entry] }) => {
    if (entry) entry.state = 'deleted';
  });
  // The list drops the deleted entry when the outer folder is chosen. What remains to say that
  // this id was deleted is former.stateOf(), and without it the copy could bring the deleted
  // conversation back.
  copy('projects/roads/task', 'copy-of-deleted');
  expect(await choose('projects/roads')).toEqual(['Talk 3']);
  expect(listed()).toEqual(['projects/roads']);
  expect(await choose('copy-of-deleted')).toEqual(['Talk 4']);

  // The folder around it was renamed, and a link is in its former place.
  mkdirSync(place('projects/rail/inner'), { recursive: true });
  expect(await choose('projects/rail/inner')).toEqual(['Talk 5']);
  move('projects/rail', 'projects/trains');
  symlinkSync(place('projects/trains'), place('projects/rail'));
  // As text, projects/rail/inner and projects/trains don't overlap. areOverlapping() also compares
  // the place to which the listed path leads, and the message names the path as the list has it.
  await expect(choose('projects/trains')).rejects.toEqual(refusal('workspace_identity_conflict', 'rail/inner'));
});

test('one of two workspaces gives way once its records are renamed, and nothing goes on there unseen', async () => {
  const [outer, inner] = ['projects/roads', 'projects/roads/task'];
  mkdirSync(place(inner), { recursive: true });
  await choose(inner);
  // Without .brelk, hasRecords() is false for the inner folder, so withRoomFor() lets its entry go
  // instead of refusing the outer one.
  move(`${inner}/.brelk`, `${inner}/records`);
  expect(await choose(outer)).toEqual(['Talk 2']);
  // The workspace that gave way is stopped, or its agent would go on changing files that now
  // belong to the outer one.
  expect(stopped).toEqual([place(inner)]);
  move(`${inner}/records`, `${inner}/.brelk`);
  await expect(choose(inner)).rejects.toEqual(
    refusal('workspace_identity_conflict', 'rename its hidden folder .brelk'),
  );
  move(`${outer}/.brelk`, `${outer}/records`);
  // Now the outer workspace gives way in turn. The inner one had left the list, but its records
  // were only renamed, so Talk 1 is back.
  expect(await choose(inner)).toEqual(['Talk 1', 'Talk 4']);
});

test.each<[string, (file: string) => void]>([
  ['that the list doesn’t know', () => {}],
  [
    'with records that only they can read',
    (file) => {
      // Without the right to change accounts, this case repeats the first one, and `isHidden`
      // stays false below.
      if (!CAN_ACT_AS_OTHERS) return;
      chownSync(dirname(file), NOBODY, NOBODY);
      chmodSync(dirname(file), 0o700);
      // The other account has to get through this folder to reach the records. This and the chown
      // must happen before the account changes, since it couldn't do them afterwards.
      chmodSync(data.root, 0o777);
      process.seteuid?.(NOBODY - 1);
    },
  ],
  [
    'with records that nobody can read',
    (file) => {
      writeFileSync(file, '{');
      // A backup beside unreadable records would mark them as the user's own damaged ones, and
      // recordsIn() would report that instead.
      rmSync(`${file}.bak`, { force: true });
    },
  ],
])('a folder %s may be a colleague’s, and the refusal says how to go on', async (_, change) => {
  mkdirSync(place('shared'));
  await choose('shared');
  // Kept so that it can be removed at the end, because afterEach only removes what `data` holds
  // then.
  const stranger = data;
  // The new user data has neither an entry nor a history for this workspace. So namedFolders()
  // finds nothing, and identifyRecords() can't count the records as the user's own.
  data = await createUserData();
  const folder = join(data.root, 'shared');
  cpSync(join(stranger.root, 'shared'), folder, { recursive: true });
  change(join(folder, '.brelk/workspace.json'));
  const { store } = data;
  // Asked only after `change`, which may have switched the account.
  const isHidden = process.geteuid?.() === NOBODY - 1;
  // The mark in .brelk names the folder where the records were made, which is the stranger's. If
  // the mark can't be read, traces() falls back to the folder itself. The 20 begins the year.
  const whose = refusal('workspace_of_somebody_else', folder, 'last changed on 20', isHidden ? folder : stranger.root);
  try {
    expect(() => store.folders.identify(folder, [])).toThrow(whose);
  } finally {
    // The account must be restored even if the expectation fails, or the steps below and the other
    // tests would run without their rights.
    if (isHidden) process.seteuid?.(0);
  }
  mkdirSync(join(folder, 'inner'));
  // Checks the first way out that the refusal offers, a folder inside. The renaming below is the
  // second.
  expect(store.folders.identify(join(folder, 'inner'), [])).toEqual({ kind: 'unmarked' });
  renameSync(join(folder, '.brelk'), join(folder, '.brelk-of-colleague'));
  expect(store.folders.identify(folder, [])).toEqual({ kind: 'unmarked' });
  stranger.remove();
});

test.runIf(process.platform !== 'win32')('records that would fill the memory or never end aren’t read', async () => {
  mkdirSync(place('downloads/roads'), { recursive: true });
  await choose('downloads/roads');
  for (const name of ['large', 'pipe']) {
    const folder = place('downloads', name);
    mkdirSync(join(folder, '.brelk'), { recursive: true });
    const file = join(folder, '.brelk/workspace.json');
    if (name === 'large') {
      writeFileSync(file, '');
      // Makes the file 4 GiB long without writing that much, so only a check of the size before
      // reading keeps it out of memory.
      truncateSync(file, 2 ** 32);
    } else execFileSync('mkfifo', [file]);
    // Opening a pipe that nobody writes to would block the whole host, so this must be refused
    // before it is opened for reading.
    await expect(choose(`downloads/${name}`)).rejects.toEqual(refusal('workspace_records_unsound', file));
  }
  // Folders beside the chosen one are read, too.
  move('downloads/roads', 'downloads/streets');
  // copyBeside() looks into the two unsound neighbours. idIn() turns their failures into null,
  // which isn't this workspace's id, so they neither count as copies nor stop the choice.
  expect(await choose('downloads/streets')).toEqual(['Talk 1', 'Talk 4']);
});

test('a workspace that can’t be read may be taken off the list, and comes back', async () => {
  mkdirSync(place('roads'));
  await choose('roads');
  const { workspaceId = '' } = entryIn('roads') ?? {};
  const file = place('roads/.brelk/workspace.json');
  // While its records can be read, the workspace is still there and can't be taken off the list.
  await expect(data.store.unlist(workspaceId)).rejects.toEqual(refusal('workspace_revision_conflict'));
  move('roads/.brelk/workspace.json', 'records.json');
  // A link to itself can't be opened by any account, root included, which taking away permissions
  // wouldn't achieve.
  symlinkSync(file, file);
  await data.store.unlist(workspaceId);
  expect(listed()).toEqual([]);
  rmSync(file);
  move('records.json', 'roads/.brelk/workspace.json');
  expect(await choose('roads')).toEqual(['Talk 1', 'Talk 2']);

  // Somebody has renamed the folder, and a colleague works in a new one with that name.
  move('roads', 'roads-2025');
  mkdirSync(place('roads/.brelk'), { recursive: true });
  symlinkSync(file, file);
  await data.store.unlist(workspaceId);
  // The unreadable records in `roads` could count as the original's, as they do in hasRecords().
  // After unlisting, identifyRecords() wants the exact id there instead, so the renamed folder is
  // the workspace and no copy.
  expect(await choose('roads-2025')).toEqual(['Talk 1', 'Talk 2', 'Talk 3']);
});

test('records that somebody else has made from a copy don’t count as the user’s own', async () => {
  mkdirSync(place('roads'));
  await choose('roads');
  copy('roads', 'passed-on');
  const file = place('passed-on/.brelk/workspace.json');
  // Gives the copied records another id but leaves the conversations and their history keys.
  writeJsonAtomic(file, { ...readJsonObject(file), id: `ws_${randomUUID()}` });
  // The history names `roads`, whose records have the same key under another id. namedFolders()
  // leaves such a conversation out, and with no entry either, nothing shows that these records are
  // the user's.
  await expect(choose('passed-on')).rejects.toEqual(refusal('workspace_of_somebody_else', place('passed-on')));
});

test('a list from before a workspace was made learns of it again, but not from a copy', async () => {
  mkdirSync(place('projects/roads'));
  const before = readJsonObject(data.store.catalogFile);
  await choose('projects/roads');
  writeJsonAtomic(data.store.catalogFile, before);
  copy('projects/roads', 'copy');
  // The list knows nothing, but the history of Talk 1 names projects/roads, and the records there
  // have the same id. That makes this folder the copy.
  expect(await choose('copy')).toEqual(['Talk 2']);
  expect(await choose('projects/roads')).toEqual(['Talk 1', 'Talk 3']);

  // The copy doesn't take the place of an original that may be away either, until somebody says that it is gone.
  mkdirSync(place('drive'));
  copy('projects/roads', 'drive/roads');
  move('projects/roads', 'projects/former');
  // With its records renamed, the former folder no longer counts as the workspace, so the one in
  // `drive` can take over.
  move('projects/former/.brelk', 'projects/former/records');
  // Talk 1, Talk 3 and the new Talk 4. From now on the histories name drive/roads, on which the
  // refusals below depend.
  expect(await choose('drive/roads')).toHaveLength(3);
  copy('drive/roads', 'backup');
  rmSync(place('drive/roads'), { recursive: true });
  writeJsonAtomic(data.store.catalogFile, before);
  const away = refusal('workspace_drive_away', place('drive/roads'));
  await expect(choose('backup')).rejects.toEqual(away);
  // The first refusal must not leave anything behind that lets a second attempt through.
  await expect(choose('backup')).rejects.toEqual(away);
  // The list put back above had no entry for drive/roads, so the one looked up here comes from the
  // refused choices. It gives people something to take off the list.
  await data.store.unlist(entryIn('drive/roads')?.workspaceId ?? '');
  // The three conversations from the backup and Talk 7, as the two refusals used up 5 and 6.
  expect(await choose('backup')).toHaveLength(4);
});

test('a renamed task belongs to people, and its copy stays as it is', async () => {
  const { workspaceId, directory } = await data.addWorkspace('tasks/20260816-080000-roads');
  move('tasks/20260816-080000-roads', 'tasks/Roads');
  // Leads to a folder with the same id, beside the former place. foldersIn() skips links, or there
  // would be two candidates and the rename wouldn't be followed.
  symlinkSync(place('tasks/Roads'), place('tasks/link'));
  copy('tasks/Roads', 'backup');
  const kept = readdirSync(place('backup/.brelk'));
  await followRenamedWorkspaces(data.store);
  expect(data.store.entry(workspaceId)).toMatchObject({ path: place('tasks/Roads'), directoryOwnership: 'external' });
  expect(readdirSync(place('backup/.brelk'))).toEqual(kept);
  expect(basename(directory)).toBe('20260816-080000-roads');

  // The original of this copy was moved elsewhere.
  const task = await data.addWorkspace('tasks/20260816-090000-rail');
  const file = join(task.directory, '.brelk/workspace.json');
  // Makes the workspace far older than the folder that is copied next. Within a minute of its
  // creation, isYounger() couldn't tell a copy from the original.
  writeJsonAtomic(file, { ...task.manifest, createdAt: '2020-01-01T00:00:00.000Z' });
  copy('tasks/20260816-090000-rail', 'tasks/Backup');
  move('tasks/20260816-090000-rail', 'elsewhere');
  await followRenamedWorkspaces(data.store);
  // Backup is the only folder beside the former place with this id, but its .brelk was created
  // long after createdAt, so renamedFrom() rejects it.
  expect(entryIn('tasks/Backup')).toBeUndefined();
});

test('a name that the list can’t hold closes nothing, and the refusal says what to do', async () => {
  const { workspaceId } = await data.addWorkspace('tasks/20260816-080000-roads');
  move('tasks/20260816-080000-roads', 'tasks/Roads ');
  // Must finish without throwing, although the new name can't be put on the list.
  await followRenamedWorkspaces(data.store);
  const rename = refusal('workspace_identity_conflict', 'Rename that folder');
  // Forms remove the blank, and people don't see it.
  for (const folder of ['tasks/Roads ', 'tasks/Roads']) await expect(choose(folder)).rejects.toEqual(rename);
  mkdirSync(place('projects/roads\\north'));
  await expect(choose('projects/roads\\north')).rejects.toEqual(rename);
  move('tasks/Roads ', 'tasks/Roads');
  await followRenamedWorkspaces(data.store);
  // Once the name is one that the list can hold, the same workspace is found again and nothing is
  // lost.
  expect(entryIn('tasks/Roads')).toMatchObject({ workspaceId });
});

test('a history follows its conversation, unless another folder has that or may have it', async () => {
  const { workspaceId, directory, manifest } = await data.addWorkspace('roads');
  const [conversation] = manifest.conversations;
  if (!conversation) throw new Error('A conversation is needed.');
  const { store } = data;
  mkdirSync(place('empty'));
  mkdirSync(place('other'));
  writeFileSync(place('other/file'), '');
  // A folder that doesn't exist, one without records, and one under an empty folder that might be
  // a drive's. The list has no workspace in any of them, so historiesOf() returns an empty set and
  // not "any".
  for (const former of [place('gone'), place('other'), place('empty/gone')]) {
    data.writeHistory(conversation, former);
    expect(store.inspectHistory(directory, conversation).headerId, former).toBe('header');
    await store.followHistory(directory, conversation);
    expect(store.inspectHistory(directory, conversation).namedDirectory).toBe(directory);
  }
  const away = await data.addWorkspace('drive/roads');
  // Its entry stays on the list while `drive` is left empty, so historiesOf() answers "any": the
  // history may belong to that workspace.
  rmSync(place('drive/roads'), { recursive: true });
  copy('roads', 'copy');
  for (const [holder, code] of [
    [away.directory, 'workspace_drive_away'],
    [place('copy'), 'history_identity_mismatch'],
  ] as const) {
    // In the copy, the records do hold this history's key, so the history is known to belong
    // there. For the absent drive it is only possible, hence the different code.
    data.writeHistory(conversation, holder);
    expect(() => store.inspectHistory(directory, conversation)).toThrow(refusal(code, holder));
  }
  // A history that can't be used doesn't hide its conversation, and the copy with the same id
  // isn't mistaken for its workspace.
  expect(store.findConversation(conversation.id).manifest.id).toBe(workspaceId);
});
