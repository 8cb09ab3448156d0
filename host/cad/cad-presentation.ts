import { randomUUID } from 'node:crypto';
import type { CadDrawingManifest, CadUnits } from '../../contracts/cad/cad.ts';
import { type CanvasOperation, type CanvasPresentation, parseCanvasPresentation } from '../../contracts/canvas.ts';
import { CAD_CANVAS_ADAPTER_ID, CAD_CANVAS_KIND, type CadCanvasPayload } from '../../contracts/canvas-cad.ts';
import { CANVAS_PRESENTATION_PROTOCOL, CANVAS_PRESENTATION_VERSION } from '../../contracts/version.ts';
import { MAXIMUM_TITLE_LENGTH, revisionOf } from './cad-drawing-store.ts';
import { serviceError } from './cad-files.ts';

/** What an inspection or a draw found out about the shown revision, in addition to the manifest. */
export interface ShownSummary {
  units: CadUnits | null;
  layerCount: number;
  entityCount: number;
}

/** Shows the current revision of a drawing, or an earlier one in a separate view. */
export function cadPresentation(
  manifest: CadDrawingManifest,
  summary?: ShownSummary,
  operation: CanvasOperation = 'present',
  preview?: { png: string },
  historicalRevision?: number,
): CanvasPresentation {
  const revision = historicalRevision ?? manifest.currentRevision;
  const entry = revisionOf(manifest, revision);
  // The file from which the drawing was made still shows its first revision, so that one needs no number.
  const suffix = revision === 1 && historicalRevision === undefined ? '' : ` · r${revision}`;
  const payload: Partial<CadCanvasPayload> = {
    format: 'dxf',
    path: entry?.path ?? '',
    sha256: entry?.sha256 ?? '',
    units: summary ? summary.units : entry?.units === undefined ? manifest.units : entry.units,
    ...(summary && { layerCount: summary.layerCount, entityCount: summary.entityCount }),
    ...(preview && { preview: preview.png }),
  };
  const presentation = parseCanvasPresentation({
    protocol: CANVAS_PRESENTATION_PROTOCOL,
    version: CANVAS_PRESENTATION_VERSION,
    presentationId: `cad_pres_${randomUUID()}`,
    adapterId: CAD_CANVAS_ADAPTER_ID,
    kind: CAD_CANVAS_KIND,
    viewId: `cad:${manifest.fileId}${historicalRevision === undefined ? '' : `@r${historicalRevision}`}`,
    revision,
    operation,
    // The title may already have the maximum length.
    title: manifest.title.slice(0, MAXIMUM_TITLE_LENGTH - suffix.length) + suffix,
    resources: [{ scope: 'session-file', path: payload.path }],
    payload,
    generatedAt: new Date().toISOString(),
  });
  if (presentation) return presentation;
  throw serviceError('CAD Canvas presentation is invalid.', 500, 'cad.canvas_invalid');
}
