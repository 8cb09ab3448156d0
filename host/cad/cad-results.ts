import { lstatSync } from 'node:fs';
import { join } from 'node:path';
import { type CadDrawingManifest, parseCadDrawingManifestStructured } from '../../contracts/cad/cad.ts';
import { hashFile } from '../../node/asset-integrity.ts';
import { type ResultKind, STAYS } from '../sessions/result-copies.ts';
import { sourceFileId } from './cad-requests.ts';

/** The drawings that are copied when a conversation moves to another workspace. */
export const CAD_RESULTS: ResultKind = {
  records: '.brelk/cad-drawings',
  files: 'cad',
  async adapt(stored, known, directory) {
    const { value: manifest } = parseCadDrawingManifestStructured(stored);
    const { value: existing } = parseCadDrawingManifestStructured(known);
    if (!manifest) return undefined;
    if (known && !(existing && isContinued(existing, manifest))) {
      return existing && (isContinued(manifest, existing) || isSame(manifest, existing)) ? undefined : STAYS;
    }
    const sourceRefs = [];
    for (const source of manifest.sourceRefs ?? []) {
      if (await isFree(join(directory, source.path), source.sha256)) sourceRefs.push(source);
      // If another file has this name in the target, the drawing isn't copied: opening that name must lead to the other
      // file.
      else if (sourceFileId(source.path) === manifest.fileId) return STAYS;
    }
    return { ...manifest, sourceRefs: existing?.sourceRefs ?? sourceRefs };
  },
};

/** Whether the second state of a drawing is the first one with further revisions. */
function isContinued({ revisions: earlier }: CadDrawingManifest, { revisions }: CadDrawingManifest): boolean {
  return revisions.length > earlier.length && earlier.every(({ sha256 }, index) => revisions[index]?.sha256 === sha256);
}

function isSame(one: CadDrawingManifest, other: CadDrawingManifest): boolean {
  return (
    one.revisions.length === other.revisions.length && one.revisions.at(-1)?.sha256 === other.revisions.at(-1)?.sha256
  );
}

/** Whether the path is free or already holds the file with this digest. */
async function isFree(path: string, sha256: string): Promise<boolean> {
  const info = lstatSync(path, { throwIfNoEntry: false });
  return !info || (info.isFile() && (await hashFile(path)) === sha256);
}
