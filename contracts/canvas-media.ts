import { bounds, type GeoBounds } from './geo-rules.ts';
import { finite, oneOf, shape } from './parser-kit.ts';
import { parseVideoTimestamp } from './video-time.ts';

/** The places at which a map or a video can be opened on the canvas. */

export interface GeoCanvasTarget {
  kind: 'map-view';
  bounds: GeoBounds;
}

/** A time on the recording's wall clock, or a number of seconds from its start. */
export type VideoCanvasTarget = { kind: 'timestamp'; at: string } | { kind: 'offset'; seconds: number };

const mapView = shape({ kind: oneOf(['map-view']), bounds });
const timestamp = shape({ kind: oneOf(['timestamp']), at: (value) => parseVideoTimestamp(value)?.iso });
const offset = shape({ kind: oneOf(['offset']), seconds: finite(0) });

export function parseGeoCanvasTarget(value: unknown): GeoCanvasTarget | undefined {
  return mapView(value);
}

export function parseVideoCanvasTarget(value: unknown): VideoCanvasTarget | undefined {
  return timestamp(value) ?? offset(value);
}
