import { type CadDrawingManifest, parseCadDrawingManifestStructured } from '../../contracts/cad.ts';
import type { ResultKind } from '../sessions/result-copies.ts';
import { sourceFileId } from './cad-requests.ts';

/** The drawings that come along when a conversation moves: those that it began. One of a DXF file stays with its file. */
export const CAD_RESULTS: ResultKind = {
  records: '.brelk/cad-drawings',
  files: 'cad',
  adapt(stored, known) {
    const { value: manifest } = parseCadDrawingManifestStructured(stored);
    const { value: existing } = parseCadDrawingManifestStructured(known);
    const { sourceRefs = [], fileId } = manifest ?? {};
    if (!manifest || sourceRefs.some(({ path }) => sourceFileId(path) === fileId)) return undefined;
    if (known && !(existing && continues(manifest, existing))) return undefined;
    // In the other workspace these names may stand for other drawings.
    const kept = sourceRefs.filter(({ path }) => !path.toLowerCase().endsWith('.dxf'));
    return { ...manifest, sourceRefs: existing?.sourceRefs ?? kept };
  },
};

/** Whether a drawing went on from where the other workspace has it. */
function continues({ revisions }: CadDrawingManifest, { revisions: earlier }: CadDrawingManifest): boolean {
  return revisions.length > earlier.length && earlier.every(({ sha256 }, index) => revisions[index]?.sha256 === sha256);
}
