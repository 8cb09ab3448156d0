import { finite, listOf, matching, pair, type Reader } from './parser-kit.ts';

/** The forms of identifiers, positions and boxes in all geo records. */

/** Used for sources, layers and visualizations. */
export const SOURCE_ID_RE = /^[A-Za-z][A-Za-z0-9_-]{0,63}$/;
export const sourceId = matching(SOURCE_ID_RE, 64);

/** Longitude and latitude in WGS84. */
export type GeoPosition = [longitude: number, latitude: number];
/** West, south, east and north in WGS84. A box can't cross the antimeridian. */
export type GeoBounds = [west: number, south: number, east: number, north: number];

export const position: Reader<GeoPosition> = (value) => {
  const [longitude = Number.NaN, latitude = Number.NaN] = pair(value) ?? [];
  return Math.abs(longitude) <= 180 && Math.abs(latitude) <= 90 ? [longitude, latitude] : undefined;
};

export const bounds: Reader<GeoBounds> = (value) => {
  const [west, south, east, north] = listOf(finite(), 4)(value) ?? [];
  if (west === undefined || south === undefined || east === undefined || north === undefined) return undefined;
  const isOnEarth = west >= -180 && south >= -90 && east <= 180 && north <= 90;
  return isOnEarth && west < east && south < north ? [west, south, east, north] : undefined;
};
