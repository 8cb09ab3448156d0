import { existsSync, mkdirSync } from 'node:fs';
import { Failure } from './failure.ts';

/**
 * Creates the folder of a record, but never the workspace to which the record belongs. Somebody who moved the workspace
 * away may be about to bring it back, and would find its place taken.
 */
export function createRecordFolder(folder: string): void {
  const [, workspace] = /^(.+?)[\\/]\.brelk(?:[\\/]|$)/.exec(folder) ?? [];
  if (workspace !== undefined && !existsSync(workspace)) {
    throw new Failure(`Workspace directory is missing: ${workspace}`, { code: 'workspace_missing', status: 404 });
  }
  mkdirSync(folder, { recursive: true, mode: 0o700 });
}
