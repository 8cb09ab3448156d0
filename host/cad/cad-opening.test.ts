import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import type { CadCanvasPayload } from '../../contracts/canvas-cad.ts';
import { KeyedQueue } from '../../node/keyed-queue.ts';
import { sha256 } from '../../node/sha256.ts';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { CadCommit } from './cad-commit.ts';
import { CadDrawingStore } from './cad-drawing-store.ts';
import { CadOpening } from './cad-opening.ts';

let cwd: string;
let opening: CadOpening;
beforeEach(() => {
  cwd = temporaryFolder();
  const store = new CadDrawingStore();
  const locks = new KeyedQueue();
  const summary = (content: string) => {
    // Any text counts as a sound drawing except this word, which lets a test damage a file by
    // saving it.
    if (content === 'damaged') throw new Error('No drawing');
    const counts = { layerCount: 1, entityCount: 1, blockCount: 0 };
    return Promise.resolve({ units: 'm' as const, extents: null, ...counts, sha256: sha256(content) });
  };
  opening = new CadOpening({
    store,
    commits: new CadCommit(store),
    read: async (_, path) => summary(read(path)),
    summary: (_, { path }) => summary(read(path)),
    withLock: (_, fileId, work) => locks.run(fileId, work),
  });
});

const read = (path: string) => readFileSync(join(cwd, path), 'utf8');
function save(path: string, content: string) {
  mkdirSync(dirname(join(cwd, path)), { recursive: true });
  writeFileSync(join(cwd, path), content);
}

/** Returns the drawing and the content that the canvas shows, and whether the user is told anything. */
async function open(path: string) {
  const { canvas, notice } = await opening.open({ id: 'session', cwd }, path, path);
  const { path: shown } = canvas.payload as CadCanvasPayload;
  // The content is read from the path in the payload, so a manifest that names a missing or wrong
  // file fails the test.
  return { fileId: canvas.viewId.slice(4), revision: canvas.revision, content: read(shown), isTold: Boolean(notice) };
}

/** Adds a revision as an agent does. */
function edit(fileId: string, content: string) {
  const file = `.brelk/cad-drawings/${fileId}/manifest.json`;
  const manifest = JSON.parse(read(file));
  const revision = manifest.currentRevision + 1;
  const path = `cad/${fileId}/r${revision}.dxf`;
  save(path, content);
  // `operationCount` is what makes `isEdited` true. Without it the revision would look like one
  // that merely follows the source file.
  const entry = { revision, path, sha256: sha256(content), bytes: content.length, operationCount: 1 };
  manifest.revisions.push({ ...entry, createdAt: manifest.createdAt });
  // `currentRevision` has to move along with the new entry, because opening shows the revision it
  // names.
  save(file, JSON.stringify({ ...manifest, currentRevision: revision }));
}

test('a file that another program has changed continues its drawing, but never over an edit', async () => {
  save('site.dxf', 'one');
  const { fileId } = await open('site.dxf');
  save('site.dxf', 'two');
  expect(await open('site.dxf')).toEqual({ fileId, revision: 2, content: 'two', isTold: false });
  // Somebody restores the earlier state.
  save('site.dxf', 'one');
  // Going back to "one" adds revision 3 instead of showing revision 1, since only revisions after
  // the last one that matches the recorded source count as known.
  expect(await open('site.dxf')).toEqual({ fileId, revision: 3, content: 'one', isTold: false });

  edit(fileId, 'edited');
  expect(await open('site.dxf')).toMatchObject({ fileId, content: 'edited' });
  save('site.dxf', 'three');
  const own = await open('site.dxf');
  // "three" is in no revision and the drawing has an edit, so the file gets a drawing of its own
  // with the suffix `_2` and a notice.
  expect(own).toEqual({ fileId: `${fileId}_2`, revision: 1, content: 'three', isTold: true });
  save('site.dxf', 'four');
  // Of the two drawings only `_2` is unedited, so it is the one that follows the file.
  expect(await open('site.dxf')).toEqual({ ...own, revision: 2, content: 'four', isTold: false });
  // The file is replaced by the version that was edited here.
  save('site.dxf', 'edited');
  // The first drawing has "edited" after its source content "one", so the file leads back to it.
  expect(await open('site.dxf')).toMatchObject({ fileId, content: 'edited' });
});

test('a drawing keeps its edits when its file gets another name', async () => {
  save('site.dxf', 'one');
  const { fileId } = await open('site.dxf');
  edit(fileId, 'edited');
  mkdirSync(join(cwd, 'plans'));
  renameSync(join(cwd, 'site.dxf'), join(cwd, 'plans/junction.dxf'));
  // The drawing is found by the digest of its first source, and only because nothing exists at the
  // old path any more.
  expect(await open('plans/junction.dxf')).toMatchObject({ fileId, content: 'edited' });
  save('site.dxf', 'one');
  // The drawing now belongs to the new name, so the same content under the old name starts another
  // one.
  expect(await open('site.dxf')).toMatchObject({ fileId: `${fileId}_2`, content: 'one' });
});

test('a drawing opens after its folder was tidied away, and says if edits went with it', async () => {
  save('site.dxf', 'one');
  const { fileId } = await open('site.dxf');
  rmSync(join(cwd, 'cad'), { recursive: true });
  // The source still has the content of revision 1, so that revision is restored and no new one is
  // added.
  expect(await open('site.dxf')).toEqual({ fileId, revision: 1, content: 'one', isTold: false });
  edit(fileId, 'edited');
  rmSync(join(cwd, 'cad'), { recursive: true });
  // The edit was revision 2 and existed only in the removed folder. The source therefore becomes
  // revision 3, with a notice.
  expect(await open('site.dxf')).toEqual({ fileId, revision: 3, content: 'one', isTold: true });
});

test('a folder without its records opens, and what was edited stays beside the new drawing', async () => {
  save('site.dxf', 'one');
  const { fileId } = await open('site.dxf');
  edit(fileId, 'edited');
  rmSync(join(cwd, '.brelk'), { recursive: true });
  // The path looks like a drawing's own file, but no manifest knows it, so it opens like any other
  // source.
  expect(await open(`cad/${fileId}/r2.dxf`)).toMatchObject({ revision: 1, content: 'edited' });
  expect(await open('site.dxf')).toEqual({ fileId, revision: 1, content: 'one', isTold: false });
  // The old `r2.dxf` was moved out before the new drawing took the folder. Left there, it would be
  // in the way of the next revision.
  expect(readdirSync(join(cwd, 'cad', fileId))).toEqual(['r1.dxf']);
  expect(await open(`cad/${fileId}-earlier/r2.dxf`)).toMatchObject({ revision: 1, content: 'edited' });
});

test('a drawing with damaged records opens anew, and says so', async () => {
  save('site.dxf', 'one');
  const { fileId } = await open('site.dxf');
  save(`.brelk/cad-drawings/${fileId}/manifest.json`, '{');
  // The unreadable manifest still occupies its ID, so the new drawing gets the suffix `_2`.
  expect(await open('site.dxf')).toEqual({ fileId: `${fileId}_2`, revision: 1, content: 'one', isTold: true });
  // The second drawing now knows this file, so the notice isn't repeated.
  expect(await open('site.dxf')).toMatchObject({ fileId: `${fileId}_2`, isTold: false });
});

test("a change to a drawing's own file becomes its next revision, unless it did damage", async () => {
  save('site.dxf', 'one');
  const { fileId } = await open('site.dxf');
  save(`cad/${fileId}/r1.dxf`, 'by hand');
  // The digest no longer matches revision 1, which is the current one, so the changed file is
  // added as revision 2.
  expect(await open(`cad/${fileId}/r1.dxf`)).toMatchObject({ fileId, revision: 2, content: 'by hand' });
  expect(await open('site.dxf')).toMatchObject({ fileId, revision: 2, content: 'by hand' });
  save(`cad/${fileId}/r2.dxf`, 'damaged');
  // Adding the damaged file fails before a revision is recorded, so the source takes number 3.
  expect(await open('site.dxf')).toEqual({ fileId, revision: 3, content: 'one', isTold: true });
});
