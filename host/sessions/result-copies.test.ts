/*
 * Runs copyResults on real folders and checks which video and drawing results reach the other
 * workspace, which are reported as staying, and what is left untouched. The folders a and b below
 * one temporary root are the workspaces. The helpers fill them, write the history and start the
 * copying. Later steps of the drawing test build on what the earlier ones left behind.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { sha256 } from '../../node/sha256.ts';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { CAD_RESULTS } from '../cad/cad-results.ts';
import { VIDEO_RESULTS } from '../video/video-resources.ts';
import { copyResults } from './result-copies.ts';

let root: string;
beforeEach(() => {
  root = temporaryFolder();
});

const put = (path: string, content: string | object) => {
  mkdirSync(dirname(join(root, path)), { recursive: true });
  writeFileSync(join(root, path), typeof content === 'string' ? content : JSON.stringify(content));
};
const read = (path: string) => readFileSync(join(root, path), 'utf8');
/**
 * Each call replaces the history file, so only the names in this text count. Returns the titles of
 * the results that had to stay.
 */
function carry(history: string, from = 'a', to = 'b') {
  put('history.jsonl', history);
  return copyResults([VIDEO_RESULTS, CAD_RESULTS], join(root, from), join(root, to), join(root, 'history.jsonl'));
}

/** Creates a drawing whose revisions contain these texts. */
function draw(workspace: string, fileId: string, revisions: string[], sourcePath = 'site.geojson'): void {
  const at = new Date(0).toISOString();
  // Revision numbers start at 1, so the text at index 0 becomes r1.dxf. The byte count is right
  // only for ASCII texts.
  const entries = revisions.map((content, index) => {
    const path = `cad/${fileId}/r${index + 1}.dxf`;
    put(`${workspace}/${path}`, content);
    return { revision: index + 1, path, sha256: sha256(content), bytes: content.length, createdAt: at };
  });
  put(`${workspace}/.brelk/cad-drawings/${fileId}/manifest.json`, {
    protocol: 'brelk-cad-drawing',
    version: '1.0',
    drawingId: fileId,
    fileId,
    title: 'Site',
    currentRevision: revisions.length,
    revisions: entries,
    units: 'm',
    sourceRefs: [{ kind: sourcePath.split('.').at(-1), path: sourcePath, sha256: sha256('') }],
    createdAt: at,
    updatedAt: at,
  });
}

// The padding has 65,528 characters and the quote adds one, so a piece of 65,536 bytes ends after
// "video_c" and the next one begins with "lip".
test('results mentioned in the history come along, with what they were made from and nothing else', async () => {
  for (const [name, parent] of [['video_clip', 'video_north'], ['video_north'], ['video_other']]) {
    put(`a/.brelk/video-resources/${name}/manifest.json`, { parentResourceId: parent });
    put(`a/.brelk/video-resources/${name}/video.mp4`, String(name));
  }
  // This is longer than one piece of the stream, so that names are split between two pieces.
  await carry(`${'x '.repeat(32_764)}"video_clip"`);
  // The history names only video_clip. Its manifest brings in video_north, while nothing mentions
  // video_other.
  expect(readdirSync(join(root, 'b/.brelk/video-resources')).sort()).toEqual(['video_clip', 'video_north']);
  for (const file of ['manifest.json', 'video.mp4']) {
    expect(read(`b/.brelk/video-resources/video_clip/${file}`)).toBe(
      read(`a/.brelk/video-resources/video_clip/${file}`),
    );
  }
});

test('a drawing comes back with the revisions added elsewhere, and never replaces another one', async () => {
  const ofFile = `cad_${sha256('site.dxf').slice(0, 24)}`;
  draw('a', 'cad_new', ['one']);
  draw('a', 'cad_taken', ['one']);
  draw('a', ofFile, ['one'], 'site.dxf');
  put('b/cad/cad_taken/r1.dxf', 'mine');
  put('b/site.dxf', 'mine');
  // Neither the colon nor the @ can be part of a name, so cad_new and cad_taken are found inside
  // these references.
  const history = `"cad:cad_new" "cad:cad_taken@r1" "${ofFile}"`;
  // cad_taken stays because b has a different r1.dxf in its place, and the drawing of site.dxf
  // because b has its own site.dxf.
  expect(await carry(history)).toEqual(['Site', 'Site']);
  expect(readdirSync(join(root, 'b/.brelk/cad-drawings'))).toEqual(['cad_new']);
  expect([read('b/cad/cad_new/r1.dxf'), read('b/cad/cad_taken/r1.dxf')]).toEqual(['one', 'mine']);

  rmSync(join(root, 'b/site.dxf'));
  // The other drawing's own place is still taken.
  expect(await carry(history)).toEqual(['Site']);
  expect(readdirSync(join(root, 'b/.brelk/cad-drawings')).sort()).toEqual([ofFile, 'cad_new'].sort());

  // b continues the drawing with a second revision, which a takes over when the drawing returns.
  draw('b', 'cad_new', ['one', 'two']);
  await carry(history, 'b', 'a');
  expect(JSON.parse(read('a/.brelk/cad-drawings/cad_new/manifest.json'))).toMatchObject({ currentRevision: 2 });
  expect(read('a/cad/cad_new/r2.dxf')).toBe('two');
  // Both drawings have been continued, so each workspace keeps its own.
  draw('b', 'cad_new', ['one', 'else', 'three']);
  expect(await carry('"cad_new"', 'b', 'a')).toEqual(['Site']);
  // The second revisions differ, "else" against "two", so r3 isn't copied either, although its
  // place in a is free.
  expect([read('a/cad/cad_new/r2.dxf'), existsSync(join(root, 'a/cad/cad_new/r3.dxf'))]).toEqual(['two', false]);
});

test('nothing is written through a link', async () => {
  draw('a', 'cad_new', ['one']);
  mkdirSync(join(root, 'b'));
  mkdirSync(join(root, 'outside'));
  symlinkSync(join(root, 'outside'), join(root, 'b/cad'));
  // Through b/cad the drawing's file would land in the outside folder. The call still has to
  // resolve, and no manifest may appear in b without its file.
  await carry('"cad_new"');
  expect(readdirSync(join(root, 'outside'))).toEqual([]);
  expect(existsSync(join(root, 'b/.brelk/cad-drawings'))).toBe(false);
});
