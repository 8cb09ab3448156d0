import { existsSync, readdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import { CONVERSATION_ID } from '../../../contracts/workspace.ts';

/** Returns the path of the journal of a conversation's move, whether or not it exists. */
export function transferJournal(userDataDirectory: string, conversationId: string): string {
  return join(userDataDirectory, 'transfers', `${conversationId}.json`);
}

/**
 * Returns the conversations whose moves haven't been completed. Everything else in the folder is passed over: what the
 * atomic writer leaves, and what file managers add.
 */
export function pendingWorkspaceTransfers(userDataDirectory: string): string[] {
  const folder = join(userDataDirectory, 'transfers');
  if (!existsSync(folder)) return [];
  return readdirSync(folder)
    .filter((name) => name.endsWith('.json'))
    .map((name) => basename(name, '.json'))
    .filter((id) => CONVERSATION_ID.test(id));
}
