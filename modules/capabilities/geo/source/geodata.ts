import { createHash, randomUUID } from 'node:crypto';
import { realpathSync } from 'node:fs';
import { lstat, mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { isAbsolute, join, relative, resolve } from 'node:path';
import { preciseJson } from '../../../../contracts/data-numbers.ts';
import { type GeoFeatureCollection, isFeatureCollection } from '../../../../contracts/geo.ts';
import type { GeoBounds } from '../../../../contracts/geo-rules.ts';
import { decodeText } from '../../../../contracts/text-encoding.ts';
import { type DataOutline, outlineOf } from './data-outline.ts';

const MAXIMUM_BYTES = 100 * 1024 * 1024;

/**
 * What maps and the host know about published data. The id follows from the data, so publishing the same data twice
 * changes nothing.
 */
export interface GeoResource extends DataOutline {
  resourceId: string;
  sha256: string;
  bytes: number;
  featureCount: number;
  bounds?: GeoBounds;
  title?: string;
  /** Whether features can be picked without an `idField`. */
  hasUniqueIds: boolean;
}

/** Copies the file to the place from which the map reads it. The copy appears there completely or not at all. */
export async function publishGeodata(workspace: string, path: string, title?: string): Promise<GeoResource> {
  const bytes = await readData(workspace, path);
  const text = preciseJson(decodeText(bytes) ?? bytes.toString());
  const collection = parsedCollection(text, path);
  const data = Buffer.from(text);
  const { features } = collection;
  const bounds = boundsOf(collection);
  const sha256 = sha256Of(data);
  const ids = new Set(features.map(({ id }) => id).filter((id) => id !== undefined && id !== ''));
  const resource: GeoResource = {
    resourceId: `geo_${sha256.slice(0, 32)}`,
    sha256,
    bytes: data.length,
    featureCount: features.length,
    ...(bounds && { bounds }),
    ...(title && { title }),
    ...outlineOf(features),
    hasUniqueIds: ids.size === features.length,
  };
  await store(await resourcesFolder(workspace), resource, data);
  return resource;
}

async function readData(workspace: string, path: string): Promise<Buffer> {
  const file = resolve(workspace, path);
  const status = await lstat(file);
  if (!status.isFile() || !contains(realpathSync(workspace), realpathSync(file))) {
    throw new Error(`Not a file of the workspace: ${path}`);
  }
  if (status.size > MAXIMUM_BYTES) throw new Error(`Larger than 100 MiB: ${path}`);
  return readFile(file);
}

function parsedCollection(data: string, path: string): GeoFeatureCollection {
  const collection = parsedJson(data, path);
  if (isFeatureCollection(collection)) return collection;
  throw new Error(
    `Not a valid GeoJSON FeatureCollection: ${path}. Every feature needs "properties", which may be null, and a geometry with finite coordinates.`,
  );
}

function parsedJson(data: string, path: string): unknown {
  try {
    return JSON.parse(data);
  } catch (error) {
    throw new Error(`Not valid JSON: ${path}: ${error instanceof Error ? error.message : error}`);
  }
}

/** In degrees: some 200 metres to each side of a single place, or of a street that runs due north. */
const MARGIN = 0.002;

/** Returns a view of the data, or nothing if it contains no positions. */
function boundsOf({ features }: GeoFeatureCollection): GeoBounds | undefined {
  const bounds: GeoBounds = [Infinity, Infinity, -Infinity, -Infinity];
  const visit = (value: unknown): void => {
    if (!Array.isArray(value)) return;
    const [x, y] = value;
    if (typeof x !== 'number' || typeof y !== 'number') {
      value.forEach(visit);
      return;
    }
    if (Math.abs(x) > 180 || Math.abs(y) > 90) {
      throw new Error(
        `Not in WGS84: the position ${x}, ${y} is no longitude and latitude. Convert to EPSG:4326 first.`,
      );
    }
    bounds[0] = Math.min(bounds[0], x);
    bounds[1] = Math.min(bounds[1], y);
    bounds[2] = Math.max(bounds[2], x);
    bounds[3] = Math.max(bounds[3], y);
  };
  for (const { geometry } of features) {
    const geometries = Array.isArray(geometry?.geometries) ? geometry.geometries : [geometry];
    for (const part of geometries) visit(part?.coordinates);
  }
  if (!Number.isFinite(bounds[0])) return undefined;
  const [west, south, east, north] = bounds;
  // No map can show a view without width or height.
  const [x, y] = [west < east ? 0 : MARGIN, south < north ? 0 : MARGIN];
  return [Math.max(west - x, -180), Math.max(south - y, -90), Math.min(east + x, 180), Math.min(north + y, 90)];
}

async function resourcesFolder(workspace: string): Promise<string> {
  const folder = join(workspace, '.brelk', 'geo-resources');
  await mkdir(folder, { recursive: true, mode: 0o700 });
  if (realpathSync(folder) !== join(realpathSync(workspace), '.brelk', 'geo-resources')) {
    throw new Error('The folder .brelk of the workspace must not be a link.');
  }
  return folder;
}

async function store(folder: string, resource: GeoResource, data: Buffer): Promise<void> {
  const target = join(folder, resource.resourceId);
  if (await isStored(target, resource.sha256)) return;
  const staging = join(folder, `.publishing-${randomUUID()}`);
  try {
    await mkdir(staging, { mode: 0o700 });
    await writeFile(join(staging, 'data.geojson'), data);
    await writeFile(join(staging, 'manifest.json'), `${JSON.stringify(resource, null, 2)}\n`);
    await rm(target, { recursive: true, force: true });
    await rename(staging, target);
  } finally {
    await rm(staging, { recursive: true, force: true });
  }
}

/** If anything of it was edited, damaged or removed since, the data is published again. */
async function isStored(target: string, sha256: string): Promise<boolean> {
  try {
    const [data, manifest] = await Promise.all(
      ['data.geojson', 'manifest.json'].map((name) => readFile(join(target, name))),
    );
    if (!data || !manifest) return false;
    return sha256Of(data) === sha256 && JSON.parse(manifest.toString('utf8')).sha256 === sha256;
  } catch {
    return false;
  }
}

function sha256Of(data: Buffer): string {
  return createHash('sha256').update(data).digest('hex');
}

function contains(folder: string, path: string): boolean {
  const inside = relative(folder, path);
  return inside !== '' && !inside.startsWith('..') && !isAbsolute(inside);
}
