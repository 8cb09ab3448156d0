import { HANDLE, LAYER_NAME } from './cad/cad-validation.ts';
import {
  boolean,
  digest,
  distinct,
  finite,
  integer,
  listOf,
  matching,
  oneOf,
  pair,
  relativePath,
  shape,
} from './parser-kit.ts';

/** What the CAD canvas shows, where it is focused and what is selected in it. */

export const CAD_CANVAS_ADAPTER_ID = 'com.orbanquel.canvas.cad';
export const CAD_CANVAS_KIND = 'cad';
export const CAD_CANVAS_MAX_HANDLES = 500;
export const CAD_CANVAS_MAX_LAYERS = 100;
const MAX_SELECTED = 10_000_000;

export type CadCanvasUnits = 'm' | 'mm' | null;

/** One DXF revision stored in the workspace. */
export interface CadCanvasPayload {
  format: 'dxf';
  path: string;
  sha256: string;
  units: CadCanvasUnits;
  layerCount?: number;
  entityCount?: number;
  /** A picture of the revision. */
  preview?: string;
}

export interface CadCanvasTarget {
  kind: 'viewport';
  center: [x: number, y: number];
  zoom: number;
  units: CadCanvasUnits;
}

export interface CadCanvasSelection {
  kind: 'cad-selection';
  handles: string[];
  layers: string[];
  /** The number of selected entities. If `truncated` is set, `handles` lists only the first of them. */
  count: number;
  truncated: boolean;
  /** The drawing revision to which the selection belongs. */
  drawingSha256?: string;
}

const units = oneOf(['m', 'mm', null]);
const handle = matching(HANDLE, 16);
const layerName = matching(LAYER_NAME, 255);

const payload = shape(
  { format: oneOf(['dxf']), path: relativePath, sha256: digest, units },
  { layerCount: integer(0), entityCount: integer(0), preview: relativePath },
);
const target = shape({
  kind: oneOf(['viewport']),
  center: pair,
  zoom: finite(Number.MIN_VALUE),
  units,
});
const selection = shape(
  {
    kind: oneOf(['cad-selection']),
    handles: distinct(handle, CAD_CANVAS_MAX_HANDLES),
    layers: listOf(layerName, CAD_CANVAS_MAX_LAYERS),
    count: integer(0, MAX_SELECTED),
    truncated: boolean,
  },
  { drawingSha256: digest },
);

/**
 * Tells the agent that it can't know what was selected. Old files contain entities without handles, and an empty list
 * must not be taken for the whole drawing.
 */
export function missingHandles(selection: unknown): string | undefined {
  const { count = 0, handles = [] } = parseCadCanvasSelection(selection) ?? {};
  if (count === 0 || handles.length > 0) return undefined;
  return (
    `The user selected ${count} of the drawing's entities, but they have no handles, so nobody can tell which. ` +
    'Do not take the whole drawing for the selection. Import or edit the drawing, which gives every entity a handle, ' +
    'and ask the user to select again.'
  );
}

export function parseCadCanvasPayload(value: unknown): CadCanvasPayload | undefined {
  return payload(value);
}

export function parseCadCanvasTarget(value: unknown): CadCanvasTarget | undefined {
  return target(value);
}

export function parseCadCanvasSelection(value: unknown): CadCanvasSelection | undefined {
  const selected = selection(value);
  if (!selected) return undefined;
  const listed = selected.handles.length;
  const isCounted = selected.truncated ? selected.count >= listed : selected.count === listed;
  return isCounted ? selected : undefined;
}
