/*
 * Reads and writes the record of each demo run in the metadata folder of the workspace, and reads
 * the progress that its script leaves beside it. The other functions build on `runFolder`, which
 * takes an id as it is, whereas `loadRun` checks the id first. Nothing is cached, so a new host
 * sees the same runs.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { isUrbanDemoRunEnvelope, type UrbanDemoRunEnvelope } from '../../contracts/urban-rail-vitality-demo.ts';
import { Failure } from '../../node/failure.ts';
import { writeJsonAtomic } from '../../node/json-storage.ts';
import { workspaceMetadataPath } from '../util/workspace-metadata.ts';
import { invalid, readObject } from './demo-dataset.ts';

/**
 * What a workspace stores about its runs of the demo: a record for each, together with the files exchanged with its
 * script.
 */

const RUN_ID = /^urban_demo_run_[a-f0-9]{32}$/;
const METADATA = '.brelk/urban-rail-vitality';

export function metadataFile(cwd: string, name: string): string {
  return workspaceMetadataPath(cwd, `${METADATA}/${name}`);
}

export function runFolder(cwd: string, runId: string): string {
  return metadataFile(cwd, `runs/${runId}`);
}

export function loadRun(cwd: string, runId: string): UrbanDemoRunEnvelope {
  // The id becomes a folder name, so its form is checked before a path is built from it.
  if (!RUN_ID.test(runId)) {
    throw new Failure('Invalid Urban Demo run id.', { code: 'urban_demo_run_id_invalid', status: 400, phase: 'host' });
  }
  const file = join(runFolder(cwd, runId), 'run.json');
  if (!existsSync(file)) {
    throw new Failure('Urban Demo run not found.', { code: 'urban_demo_run_not_found', status: 404, phase: 'host' });
  }
  const run = readObject(file);
  if (isUrbanDemoRunEnvelope(run)) return run;
  throw invalid('urban_demo_run_corrupt', 'Urban Demo run metadata is corrupt.');
}

export function saveRun({ cwd }: { readonly cwd: string }, run: UrbanDemoRunEnvelope): UrbanDemoRunEnvelope {
  writeJsonAtomic(join(runFolder(cwd, run.runId), 'run.json'), run);
  return run;
}

/** Returns the progress that the script reports. */
export function progressOf(cwd: string, runId: string): { stage?: string; progress?: number } {
  const file = join(runFolder(cwd, runId), 'progress.json');
  if (!existsSync(file)) return {};
  const { stage, progress } = readObject(file);
  // Incomplete progress, or a fraction such as 42.5, counts as none. Text that isn't valid JSON
  // still throws in `readObject`.
  if (typeof stage !== 'string' || !Number.isInteger(progress)) return {};
  // Values outside the range are clamped: 130 becomes 100 and -5 becomes 0.
  return { stage, progress: Math.min(100, Math.max(0, Number(progress))) };
}
