/*
 * Locates, checks and describes the output of a demo run. `assertOutputs` examines the staging
 * folder, while the other functions work on the results folder of the run, so the checked files
 * have to be in that folder before `succeeded` or `readResults` is called. The manifest ties the
 * files to one run through its ids and hashes. The functions share no state beyond the files
 * themselves.
 */
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import type { UrbanDemoRunEnvelope } from '../../contracts/urban-rail-vitality-demo.ts';
import { hashFile, isFile } from '../../node/asset-integrity.ts';
import { sha256 } from '../../node/sha256.ts';
import { workspaceMetadataPath } from '../util/workspace-metadata.ts';
import { type DemoDataset, invalid, readObject } from './demo-dataset.ts';

/**
 * The files that a run of the demo leaves in the workspace. Their manifest is written last, so they are complete if it
 * exists.
 */

const MAXIMUM_OUTPUT_BYTES = 5 * 1024 * 1024;
/**
 * Inclusive: a map with exactly 1,000 features passes.
 */
const MAXIMUM_MAP_FEATURES = 1_000;
const STATION_RESULTS = 'station_results.json';
const MAP_LAYERS = 'map_layers.geojson';
const RESULT_MANIFEST = 'result-manifest.json';

/** The files that a run may leave for its readers, each with its media type and kind. */
const ARTIFACTS = [
  [STATION_RESULTS, 'application/json', 'station-results'],
  [MAP_LAYERS, 'application/geo+json', 'map'],
  ['demo_stations.geojson', 'application/geo+json', 'stations'],
  ['station_buffers.geojson', 'application/geo+json', 'station-buffers'],
  ['station_results.csv', 'text/csv', 'station-table'],
  ['activity_assignment.csv', 'text/csv', 'activity-assignment'],
  ['quality_report.json', 'application/json', 'quality-report'],
  ['report.md', 'text/markdown', 'report'],
  ['run-summary.json', 'application/json', 'run-summary'],
  [RESULT_MANIFEST, 'application/json', 'manifest'],
] as const;

/**
 * The path is relative to the workspace and uses forward slashes. It serves both for artifact
 * records and for the sources of citations, so changing it affects `resultsFolder` and those
 * alike.
 */
export function resultsPath(runId: string): string {
  return `results/demo-vitality/${runId}`;
}

export function resultsFolder(cwd: string, runId: string): string {
  return workspaceMetadataPath(cwd, resultsPath(runId));
}

/**
 * Looks at the manifest alone and relies on its being written last.
 */
export function hasResults(cwd: string, runId: string): boolean {
  return isFile(join(resultsFolder(cwd, runId), RESULT_MANIFEST));
}

export function readResults(cwd: string, runId: string): { results: JsonRecord; mapLayers: JsonRecord } {
  const folder = resultsFolder(cwd, runId);
  return { results: readObject(join(folder, STATION_RESULTS)), mapLayers: readObject(join(folder, MAP_LAYERS)) };
}

/** Throws unless the files belong to this order and have the form that their readers expect. */
export async function assertOutputs(staging: string, order: JsonRecord, stationCount: number): Promise<void> {
  const manifest = readObject(join(staging, RESULT_MANIFEST));
  // All four values must equal those of the order. Output left by another run, or made with
  // another configuration or script, is thus refused before its files are examined.
  const isOfRun = ['runId', 'operationId', 'configHash', 'scriptHash'].every((name) => manifest[name] === order[name]);
  if (!isOfRun || !Array.isArray(manifest.outputs)) {
    throw invalid('urban_demo_manifest_mismatch', 'Python result manifest does not match the run.');
  }
  const outputs = manifest.outputs.map(asRecord);
  for (const [type, file] of [
    ['station_results', STATION_RESULTS],
    ['map_layers', MAP_LAYERS],
  ] as const) {
    const path = join(staging, file);
    // Type and file name must match in the same entry, so a manifest that lists the right file
    // under another type is refused.
    const output = outputs.find((entry) => entry?.type === type && entry.file === file);
    // The order matters: `statSync` would throw for a missing file, and the size is checked before
    // hashing so that a file above 5,242,880 bytes isn't read.
    const isSound =
      output && isFile(path) && statSync(path).size <= MAXIMUM_OUTPUT_BYTES && (await hashFile(path)) === output.sha256;
    if (!isSound) throw invalid('urban_demo_output_invalid', `Invalid ${type} output.`);
  }
  // The contents are parsed after the size and hash checks, so what is examined here has already
  // been compared with the manifest.
  const { schemaVersion, stations } = readObject(join(staging, STATION_RESULTS));
  const { type, features } = readObject(join(staging, MAP_LAYERS));
  // The number of stations must equal that of the input exactly: with 14 stations in the data, a
  // result with 13 is refused. An empty list of map features is accepted.
  const isSound =
    schemaVersion === 1 &&
    Array.isArray(stations) &&
    stations.length === stationCount &&
    type === 'FeatureCollection' &&
    Array.isArray(features) &&
    features.length <= MAXIMUM_MAP_FEATURES;
  if (!isSound) throw invalid('urban_demo_output_invalid', 'Result content failed semantic validation.');
}

/** Returns the record of a run whose results are in their folder. */
export async function succeeded(
  cwd: string,
  run: UrbanDemoRunEnvelope,
  { warnings }: DemoDataset,
): Promise<UrbanDemoRunEnvelope> {
  const folder = resultsFolder(cwd, run.runId);
  const resultArtifacts = [];
  for (const [file, mediaType, kind] of ARTIFACTS) {
    const path = join(folder, file);
    const relativePath = `${resultsPath(run.runId)}/${file}`;
    // Artifacts that the run didn't leave are skipped without an error. The hash is taken from the
    // file in the results folder, not copied from the manifest.
    if (isFile(path)) resultArtifacts.push({ relativePath, mediaType, kind, sha256: await hashFile(path) });
  }
  // These two files are required, unlike the artifacts above. Their fixed order matters, because
  // swapping the digests would change the fingerprint of identical results. Changes in other
  // artifacts don't affect it.
  const digests = [await hashFile(join(folder, STATION_RESULTS)), await hashFile(join(folder, MAP_LAYERS))];
  // The run is spread first, so that the final values replace those of the running state. The
  // quality gate is `warning` for each succeeded run, whatever its summary says.
  return {
    ...run,
    executionStatus: 'succeeded',
    qualityGate: 'warning',
    stage: 'completed',
    progress: 100,
    warnings,
    qualitySummary: readObject(join(folder, STATION_RESULTS)).summary,
    resultArtifacts,
    resultFingerprint: sha256(digests.join(':')),
    completedAt: new Date().toISOString(),
  };
}
