/** The limits of the CAD contracts, and the types that their records share. */

/** How many edit operations one request may contain. */
export const CAD_MAX_OPERATIONS = 200;
/** How many entities one selector may match. The engine enforces this. */
export const CAD_MAX_MATCHED = 5_000;
/** How many entities or handles one result lists. */
export const CAD_MAX_HANDLES = 500;
export const CAD_MAX_DIAGNOSTICS = 200;
export const CAD_MAX_POINTS = 10_000;
export const CAD_MAX_TEXT_LENGTH = 500;
/** The largest file that counts as a drawing, both for the host that reads it and for the page that shows it. */
export const CAD_MAX_INPUT_BYTES = 52_428_800;
/** How many entities one drawing may have. The engine enforces this. */
export const CAD_MAX_ENTITY_COUNT = 20_000;
export const CAD_MAX_PATH_LENGTH = 1_000;

/** The DXF entities that can be selected and inspected. */
export const CAD_ENTITY_TYPES = [
  'LINE',
  'LWPOLYLINE',
  'POLYLINE',
  'CIRCLE',
  'ARC',
  'TEXT',
  'MTEXT',
  'POINT',
  'INSERT',
  'HATCH',
] as const;
export type CadEntityType = (typeof CAD_ENTITY_TYPES)[number];

/** Metres or millimetres. */
export type CadUnits = 'm' | 'mm';

export type CadPoint = [x: number, y: number];

export interface CadExtents {
  min: CadPoint;
  max: CadPoint;
}
