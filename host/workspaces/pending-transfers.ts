import { existsSync, readdirSync } from 'node:fs';
import { CONVERSATION_ID } from '../../contracts/workspace.ts';
import { conflict } from '../../node/failure.ts';
import { workspaceMetadataPath } from '../util/workspace-metadata.ts';

/** Returns the journals of moves that haven't been completed. While there is one, the user's data can't be used. */
export function pendingWorkspaceTransfers(userDataDirectory: string): string[] {
  const folder = workspaceMetadataPath(userDataDirectory, 'transfers');
  if (!existsSync(folder)) return [];
  return readdirSync(folder).flatMap((name) => {
    const [id = ''] = name.split('.json', 1);
    const rest = CONVERSATION_ID.test(id) ? name.slice(id.length) : undefined;
    if (rest === '.json') return [workspaceMetadataPath(folder, name)];
    // The atomic writer keeps a backup of the previous version, and leaves temporary files if it is interrupted.
    if (rest !== undefined && /^\.json(?:\.bak|(?:\.bak)?\.[0-9a-f-]{36}\.tmp)$/.test(rest)) return [];
    throw conflict('metadata_corrupt', 'Unknown conversation transfer metadata.');
  });
}
