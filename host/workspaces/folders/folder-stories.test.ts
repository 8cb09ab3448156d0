/*
 * Plays out random and fixed sequences of folder operations against real stores in a temporary
 * directory and checks that conversations stay with their folders, homes stay separate and
 * workspaces never nest. The random stories keep a model beside the disk: each deed changes both,
 * and choosing a folder compares the two. Seeds make a story repeatable, and the log of its steps
 * goes into the messages of failures. The helpers at the end start a store the way the stories
 * need it, create a conversation with its history, and compute digests and random numbers.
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
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { defaultSessionProfile } from '../../../contracts/session-profile.ts';
import type { ConversationTarget } from '../../../contracts/workspace.ts';
import { isWithin } from '../../../node/path.ts';
import { acquireWriteLease } from '../../../node/write-lease.ts';
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts';
import { frozenPlan } from '../../../tests/support/workspaces.ts';
import { WorkspaceMigration } from '../../migration/workspace-migration.ts';
import { WorkspaceService } from '../workspace-service.ts';
import { WorkspaceStore } from '../workspace-store.ts';

/**
 * What people do with their folders and homes, in random order. `ORBANQUEL_STORIES=500 npm test -- folder-stories`
 * tells many stories, and with `ORBANQUEL_STORY=17` it tells one of them again.
 */
const FIRST = Number(process.env.ORBANQUEL_STORY ?? 1);
/**
 * A single seed without a number of stories tells just that story. With ORBANQUEL_STORY=17 and
 * ORBANQUEL_STORIES=3, the seeds are 17, 18 and 19; with neither, they are 1 to 5.
 */
const STORIES = Number(process.env.ORBANQUEL_STORIES ?? (process.env.ORBANQUEL_STORY ? 1 : 5));
const STEPS = 20;

/** A folder as its person knows it, whatever has happened to it. */
interface Folder {
  path: string;
  /** The names of the conversations that belong there. */
  talks: Set<string>;
  /**
   * The latest backup, inside its home. An earlier one stays on the disk, but is no longer used.
   */
  backup?: string;
  /** Whether a host has seen the folder since it was restored. Only then it is recognised without its records. */
  isKnown: boolean;
}

/**
 * A home together with the folders that it is expected to reach. The shared folder is the same
 * object in each home, so a talk added through one is expected by the others too.
 */
interface Home {
  path: string;
  folders: Folder[];
  store: WorkspaceStore;
}

const stories = Array.from({ length: STORIES }, (_, index) => FIRST + index);
test.each(stories)('story %i: every conversation stays with its folder, and every home is left alone', async (seed) => {
  const root = temporaryFolder();
  // Every choice of the story draws from this one generator, so an additional draw anywhere
  // changes all that follows for the same seed.
  const random = randomFrom(seed);
  // The random number is below 1, so the index stays below the length. An empty list would give
  // undefined in spite of the cast, so callers must pass at least one item.
  const pick = <T>(items: readonly T[]): T => items[Math.floor(random() * items.length)] as T;
  const told: string[] = [];
  let count = 0;
  // The counter is shared by all kinds, so a story may have talk1, renamed2 and talk3. No path or
  // request id is used twice.
  const newName = (kind: string) => `${kind}${++count}`;
  const newFolder = (path: string): Folder => {
    mkdirSync(path, { recursive: true });
    writeFileSync(join(path, 'counts.csv'), path);
    return { path, talks: new Set(), isKnown: false };
  };
  // It lies beside the homes, so copying a home doesn't copy it.
  const shared = newFolder(join(root, 'shared'));
  const first = join(root, 'home');
  const homes: Home[] = [
    {
      path: first,
      folders: [newFolder(join(first, 'Documents/a')), newFolder(join(first, 'Documents/b')), shared],
      store: await started(first),
    },
  ];

  // The central check. It starts a conversation in the folder, adds it to the model, and then
  // reads the manifest again: the names that aren't deleted must be exactly those in `talks`.
  // Missing conversations fail it as well as foreign ones, such as those that came with a copy.
  const choose = async (home: Home, folder: Folder) => {
    const name = newName('talk');
    const { directory, manifest } = await talkIn(home.store, folder.path, name);
    folder.talks.add(name);
    folder.isKnown = true;
    const records = home.store
      .readWorkspace(manifest.id)
      .manifest.conversations.filter(({ state }) => state !== 'deleted');
    expect(records.map((record) => record.name).sort(), told.join('\n')).toEqual([...folder.talks].sort());
    for (const record of records) home.store.inspectHistory(directory, record);
  };
  const deeds: Record<string, (home: Home, folder: Folder) => unknown> = {
    choose,
    // Puts a record straight into its deleted state instead of asking the service. It does nothing
    // if the store doesn't list the folder at its present path, as after a rename that no host has
    // seen, or if the folder has no conversation left.
    async remove(home, folder) {
      const entry = home.store.catalog().entries.find(({ path }) => path === folder.path);
      // Must come before reading the workspace, as an entry can outlast its folder.
      const isThere = entry && home.store.folders.isThere(entry);
      const found = isThere ? home.store.readWorkspace(entry.workspaceId).manifest : undefined;
      const record = found?.conversations.find(({ name }) => folder.talks.has(name));
      if (!found || !record) return;
      await home.store.editWorkspace(found.id, found.revision, ({ conversations }) => {
        const deletion = { requestId: 'r', invocationOwnerKey: null, error: null, stage: 'history-cleaned' } as const;
        Object.assign(conversations.find(({ id }) => id === record.id) ?? {}, {
          state: 'deleted',
          name: '',
          plan: null,
          deletion,
        });
      });
      // The record already says that its history is cleaned, so the file has to go too. Using
      // `force` tolerates one that is gone.
      rmSync(join(home.store.sessionsDirectory, record.history.key), { force: true });
      folder.talks.delete(record.name);
    },
    // The store isn't told, so it has to find the folder by itself when it is chosen next.
    rename(_, folder) {
      const path = join(dirname(folder.path), newName('renamed'));
      renameSync(folder.path, path);
      folder.path = path;
    },
    // The old path is taken first, because renaming changes `folder.path`. Afterwards Documents/a
    // is a new folder without talks, while the old one keeps its talks as, say,
    // Documents/renamed7.
    archive(home, folder) {
      const { path } = folder;
      deeds.rename?.(home, folder);
      home.folders.push(newFolder(path));
    },
    // Without its records, a folder can only be recognised if a host has seen this very directory,
    // so others are left as they are.
    clean(_, folder) {
      if (folder.isKnown) rmSync(join(folder.path, '.brelk'), { recursive: true, force: true });
    },
    // The backup lies within the home, so that a copy of the home gets its own. The talks of that
    // moment aren't noted.
    backUp(home, folder) {
      if (!hasRecords(folder)) return;
      folder.backup = join(home.path, 'backups', newName('backup'));
      cpSync(folder.path, folder.backup, { recursive: true });
    },
    // The talks stay as they are in the model: conversations started after the backup must still
    // be found, and deleted ones must not return. The folder is now a new directory, which `clean`
    // spares until it is chosen again.
    restore(_, folder) {
      if (!folder.backup) return;
      rmSync(folder.path, { recursive: true });
      cpSync(folder.backup, folder.path, { recursive: true });
      folder.isKnown = false;
    },
    // Choosing the folder first makes sure that there are records to copy. The copy starts with no
    // talks in the model, so choosing it must show only its own new conversation.
    async copy(home, folder) {
      await choose(home, folder);
      const path = join(dirname(folder.path), newName('copy'));
      cpSync(folder.path, path, { recursive: true });
      const copy = { path, talks: new Set<string>(), isKnown: false };
      home.folders.push(copy);
      await choose(home, copy);
    },
    async trespass(home) {
      // Another home's workspace is refused, also if both were one once. Whoever has lost the own records may need it.
      if (home.folders.some((own) => own.talks.size > 0 && !hasRecords(own))) return;
      // The shared folder is never among these, since each home holds the same object.
      const others = homes.flatMap(({ folders }) => folders).filter((other) => !home.folders.includes(other));
      // Only folders whose mark names their present path count, so one that was renamed or copied
      // and not chosen since is passed over.
      const used = others.filter(({ path }) => markIn(path) === path);
      if (used.length > 0) await expect(talkIn(home.store, pick(used).path, newName('talk'))).rejects.toThrow();
    },
    // Whatever the former store held only in memory is lost, so the story goes on with what is on
    // the disk.
    async restart(home) {
      home.store = await started(home.path);
    },
    // There are at most three homes. The copy gets its own folder objects and sets of talks, since
    // both homes go their own ways from here; only the shared folder stays common.
    async copyHome(home) {
      // In the copy, a folder without records isn't the same one any more.
      if (homes.length === 3 || home.folders.some((folder) => folder.talks.size > 0 && !hasRecords(folder))) return;
      const path = join(root, newName('home'));
      cpSync(home.path, path, { recursive: true, verbatimSymlinks: true });
      const moved = (place: string) => place.replace(`${home.path}/`, `${path}/`);
      const folders = home.folders.map((folder) =>
        folder === shared
          ? shared
          : {
              ...folder,
              path: moved(folder.path),
              talks: new Set(folder.talks),
              isKnown: false,
              ...(folder.backup && { backup: moved(folder.backup) }),
            },
      );
      const store = await started(path);
      homes.push({ path, folders, store });
      // The copy must not list the shared folder by itself; it gets there only by being chosen.
      const outside = store.catalog().entries.filter((entry) => !entry.path.startsWith(`${path}/`));
      expect(outside, told.join('\n')).toEqual([]);
    },
  };

  // Otherwise, the copies would take it for a stranger's.
  for (const home of homes) await choose(home, shared);
  for (let step = 0; step < STEPS; step += 1) {
    const home = pick(homes);
    const folder = pick(home.folders);
    // The shared folder stays in place, since renaming it, for example, would change its path for
    // all homes at once.
    const deed = pick(folder === shared ? ['choose', 'remove', 'copyHome'] : Object.keys(deeds));
    told.push(`${deed} ${home.path.slice(root.length)} ${folder.path.slice(root.length)}`);
    // This list is made before the deed, so a home that `copyHome` adds doesn't enter the
    // comparison below.
    const others = homes.filter((other) => other !== home);
    const before = others.map(({ path }) => digestOf(path));
    try {
      await deeds[deed]?.(home, folder);
    } catch (error) {
      throw new Error(`${told.join('\n')}\n${error}`, { cause: error });
    }
    expect(
      others.map(({ path }) => digestOf(path)),
      told.join('\n'),
    ).toEqual(before);
  }
  // Each folder is chosen once more at the end, so damage also shows in those that the random
  // steps didn't choose again.
  for (const home of homes)
    for (const folder of home.folders) {
      told.push(`finally ${home.path.slice(root.length)} ${folder.path.slice(root.length)}`);
      try {
        await choose(home, folder);
      } catch (error) {
        throw new Error(`${told.join('\n')}\n${error}`, { cause: error });
      }
    }
});

// Folders are made, moved, copied and chosen at random. Whenever choosing succeeds, the folder
// must have had no workspace above or below it.
test.each(stories)('story %i: no workspace gets into another one, wherever they have been moved', async (seed) => {
  const root = temporaryFolder();
  const random = randomFrom(seed);
  const pick = <T>(items: readonly T[]): T => items[Math.floor(random() * items.length)] as T;
  const store = await started(join(root, 'home'));
  const top = join(root, 'projects');
  for (const folder of ['a/b/c', 'a/d', 'e/f/g', 'e/h']) mkdirSync(join(top, folder), { recursive: true });
  const told: string[] = [];
  /** The records of each workspace, which are the ones that were chosen last if there are copies. */
  const records = new Map<string, number>();
  const foldersIn = (folder: string): string[] =>
    readdirSync(folder, { withFileTypes: true })
      .filter((child) => child.isDirectory() && child.name !== '.brelk')
      .flatMap(({ name }) => [join(folder, name), ...foldersIn(join(folder, name))]);
  // A workspace is recognised by the inode of its `.brelk` directory, which a move keeps and a
  // copy doesn't. The check for undefined matters, because a listed workspace without a known
  // inode would otherwise match every folder without records.
  const workspaces = () => {
    const listed = store.catalog().entries.map(({ workspaceId }) => records.get(workspaceId));
    return foldersIn(root).filter((folder) => {
      const { ino } = statSync(join(folder, '.brelk'), { throwIfNoEntry: false }) ?? {};
      return ino !== undefined && listed.includes(ino);
    });
  };
  const nested = (folder: string) =>
    workspaces().filter((other) => other !== folder && (isWithin(other, folder) || isWithin(folder, other)));

  for (let step = 0; step < 2 * STEPS; step += 1) {
    const folder = pick(foldersIn(top));
    const target = join(pick([top, ...foldersIn(top)]), `f${step}`);
    // Moving and choosing are named twice, so each has a chance of 1 in 3, the others 1 in 6.
    const deed = pick(['make', 'move', 'move', 'copy', 'choose', 'choose']);
    told.push(`${deed} ${folder.slice(root.length)} ${target.slice(root.length)}`);
    if (deed === 'make') mkdirSync(target);
    if (deed === 'copy' && !isWithin(folder, target)) cpSync(folder, target, { recursive: true });
    if (deed === 'move' && !isWithin(folder, target)) {
      renameSync(folder, target);
      // What people put into each other themselves is their own affair.
      if (workspaces().some((workspace) => nested(workspace).length > 0)) renameSync(target, folder);
    }
    if (deed !== 'choose') continue;
    // Taken before choosing, as the new workspace itself would change the answer.
    const others = nested(folder);
    const chosen = await talkIn(store, folder, `talk${step}`).catch((error) => {
      // An error with a status is a refusal, which is logged and leaves `chosen` undefined. Any
      // other error fails the story.
      if (error.status === undefined) throw error;
      told.push(`  refused: ${error.message}`);
    });
    if (!chosen) continue;
    expect(others, told.join('\n')).toEqual([]);
    // If a copy was chosen, its inode replaces that of the original under the same id.
    records.set(chosen.manifest.id, statSync(join(folder, '.brelk')).ino);
  }
});

// Documents is a link, and copying it verbatim makes both homes lead to the same folder on the
// drive. While the original is there, the copy keeps that folder closed; once it has been renamed
// away, a restart lists the folder again, as external.
test('a copied home leaves alone what it only shares with its original, for as long as that is there', async () => {
  const root = temporaryFolder();
  const [home, copy, other] = [join(root, 'home'), join(root, 'copy'), join(root, 'other')];
  const drive = join(root, 'drive/roads');
  mkdirSync(drive, { recursive: true });
  mkdirSync(home);
  symlinkSync(join(root, 'drive'), join(home, 'Documents'));
  await talkIn(await started(home), join(home, 'Documents/roads'), 'Count them');
  for (const place of [copy, other]) cpSync(home, place, { recursive: true, verbatimSymlinks: true });
  const sharing = started(other, join(home, 'data/sessions'));
  await expect(sharing).rejects.toMatchObject({ code: 'data_copied' });

  const store = await started(copy);
  expect([store.catalog().entries, store.closed.all()]).toMatchObject([[], [{ path: drive }]]);
  renameSync(home, join(root, 'renamed'));
  // Whatever happened to the original, this folder is never deleted from here.
  expect((await started(copy)).catalog().entries).toMatchObject([{ path: drive, directoryOwnership: 'external' }]);
});

// Each home tries the other's folder straight after the rename, before its owner has started again
// or chosen it. Renaming it back lets the second round begin with both homes as they were.
test('a home and its copy refuse each other’s workspaces, also those that were renamed a moment ago', async () => {
  const root = temporaryFolder();
  const [home, copy] = [join(root, 'home'), join(root, 'copy')];
  mkdirSync(join(home, 'Documents/roads'), { recursive: true });
  const store = await started(home);
  await talkIn(store, join(home, 'Documents/roads'), 'Count them');
  cpSync(home, copy, { recursive: true });
  const others: [WorkspaceStore, string][] = [
    [await started(copy), home],
    [store, copy],
  ];
  for (const [trespasser, owner] of others) {
    const [roads, streets] = [join(owner, 'Documents/roads'), join(owner, 'Documents/streets')];
    renameSync(roads, streets);
    const trespass = talkIn(trespasser, streets, 'Draw them');
    await expect(trespass).rejects.toMatchObject({ code: 'workspace_of_somebody_else' });
    renameSync(streets, roads);
  }
});

// After the move, the folder inside the home is listed at its new path, the one outside keeps its
// path, and nothing is closed.
test('a moved home isn’t taken for a copy, although its former place may be that of a drive', async () => {
  const root = temporaryFolder();
  const places = ['only/home/Documents/roads', 'outside'].map((path) => join(root, path));
  const store = await started(join(root, 'only/home'));
  for (const place of places) {
    mkdirSync(place, { recursive: true });
    await talkIn(store, place, place);
  }
  renameSync(join(root, 'only/home'), join(root, 'moved'));
  const moved = await started(join(root, 'moved'));
  const paths = ['moved/Documents/roads', 'outside'].map((path) => ({ path: join(root, path) }));
  expect([moved.catalog().entries, moved.closed.all()]).toMatchObject([paths, []]);
});

/** Chooses the folder for a new conversation, in which somebody then speaks. */
async function talkIn(store: WorkspaceStore, directory: string, name: string): Promise<ConversationTarget> {
  const workspace = { kind: 'folder', name: 'Roads', directory };
  const configuration = { model: 'test/scripted', domainId: 'domain', profile: defaultSessionProfile() };
  const target = await serviceOf(store).create({ requestId: name, name, workspace, ...configuration });
  const history = join(store.sessionsDirectory, target.conversation.history.key);
  // The history is written by hand, because the service here runs no model that would do so.
  writeFileSync(history, `${JSON.stringify({ type: 'session', id: name, cwd: target.directory })}\n`);
  return target;
}

/** Starts with the data of a home, as a host does. */
async function started(home: string, sessions = join(home, 'data/sessions')): Promise<WorkspaceStore> {
  // The write lease is held only during the migration and is released even if that fails.
  // Afterwards, lists are renewed for ready entries whose folders are there, as the others can't
  // be read.
  const store = new WorkspaceStore(join(home, 'data'), sessions);
  const release = acquireWriteLease(join(home, 'agent/host'));
  const options = { agentDir: join(home, 'agent'), workspaceRoots: [], recoverTransfers: async () => {} };
  await new WorkspaceMigration(store, options).initialize().finally(release);
  for (const entry of store.catalog().entries) {
    if (entry.state === 'ready' && store.folders.isThere(entry)) {
      store.lists.renew(entry.path, store.readWorkspace(entry.workspaceId).manifest);
    }
  }
  return store;
}

/**
 * The service is made anew for each conversation, so what must last is in the store. Models are
 * accepted unchecked, and work runs at once instead of waiting for its turn.
 */
function serviceOf(store: WorkspaceStore): WorkspaceService {
  return new WorkspaceService({
    store,
    defaultParentDirectory: join(store.userDataDirectory, 'scenario'),
    expandHome: (path) => path,
    directoryPrefix: (name) => name,
    assemble: (_, directory) => frozenPlan(directory),
    async validateModel() {},
    assertReady() {},
    renewRecords: async () => {},
    assertAllocationAllowed() {},
    async stopIn() {},
    inTurn: (_, work) => work(),
  });
}

function hasRecords({ path }: Folder): boolean {
  return existsSync(join(path, '.brelk/workspace.json'));
}

/**
 * Without a mark the result is undefined, which equals no path, so `trespass` passes over such a
 * folder.
 */
function markIn(folder: string): unknown {
  const mark = join(folder, '.brelk/workspace-owner.json');
  return existsSync(mark) ? JSON.parse(readFileSync(mark, 'utf8')).workspace : undefined;
}

/**
 * Covers the names and contents of files, so an added, changed or removed file shows, but an empty
 * directory doesn't.
 */
function digestOf(folder: string): string {
  const digest = createHash('sha256');
  for (const { name, parentPath } of filesIn(folder)) digest.update(name).update(readFileSync(join(parentPath, name)));
  return digest.digest('hex');
}

function filesIn(folder: string) {
  return readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
}

/**
 * A linear congruential generator. `Math.imul` and the unsigned shift keep the state within 32
 * bits, so the result is at least 0 and below 1. Seed 1 first gives 1015568748 / 2 ** 32, about
 * 0.236, with which `pick` takes the first of three items.
 */
function randomFrom(seed: number): () => number {
  let state = seed;
  return () => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return state / 2 ** 32;
  };
}
