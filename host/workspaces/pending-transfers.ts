import { existsSync, readdirSync } from 'node:fs';
import { CONVERSATION_ID } from '../../contracts/workspace.ts';
import { conflict } from '../../node/failure.ts';
import { workspaceMetadataPath } from '../util/workspace-metadata.ts';

/** The intents of moves that have not been completed; while there is one, no business data may be used. */
export function pendingWorkspaceTransfers(userDataDirectory: string): string[] {
  const folder = workspaceMetadataPath(userDataDirectory, 'transfers');
  if (!existsSync(folder)) return [];
  return readdirSync(folder).flatMap((name) => {
    const [id = ''] = name.split('.json', 1);
    const rest = CONVERSATION_ID.test(id) ? name.slice(id.length) : undefined;
    if (rest === '.json') return [workspaceMetadataPath(folder, name)];
    // The atomic writer's copy of the version before, and what it leaves when it is interrupted.
    if (rest !== undefined && /^\.json(?:\.bak|(?:\.bak)?\.[0-9a-f-]{36}\.tmp)$/.test(rest)) return [];
    throw conflict('metadata_corrupt', 'Unknown conversation transfer metadata.');
  });
}
