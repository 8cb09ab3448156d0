import { realpathSync } from 'node:fs';
import type { ConversationRecord, ConversationTarget } from '../../../contracts/workspace.ts';
import { isSamePath, toPosixPath } from '../../../node/path.ts';
import { readFirstRow } from '../../util/first-row.ts';
import { realPath } from '../../util/location.ts';
import { historyFile } from './history-binding.ts';

/**
 * Several workspaces can name the same conversation: a move ended halfway, or one of them was restored to its state
 * before a move. Then its history says where it is.
 */

type BoundHistory = { history: Pick<ConversationRecord['history'], 'key'> };

/** Returns the folder in the first line of a history without looking at it. */
export function writtenPlace(sessionsDirectory: string, { history }: BoundHistory): string | undefined {
  try {
    return toPosixPath(readFirstRow(historyFile(sessionsDirectory, history.key))?.cwd);
  } catch {
    return undefined;
  }
}

/** Returns what the first line of a history says, or nothing if there is no history or that line is damaged. */
export function historyIdentity(
  sessionsDirectory: string,
  { history }: BoundHistory,
): { id?: string | undefined; directory?: string | undefined } {
  try {
    const { id, cwd } = readFirstRow(historyFile(sessionsDirectory, history.key)) ?? {};
    return { id, directory: cwd === undefined ? undefined : toPosixPath(realPath(cwd) ?? cwd) };
  } catch {
    return {};
  }
}

export function namedDirectory(sessionsDirectory: string, conversation: BoundHistory): string | undefined {
  return historyIdentity(sessionsDirectory, conversation).directory;
}

/** Returns that one of the places to which the conversation belongs. */
export function ownPlace(
  targets: readonly ConversationTarget[],
  sessionsDirectory: string,
): ConversationTarget | undefined {
  const [first, ...others] = targets;
  if (!first || others.length === 0) return first;
  const named = namedDirectory(sessionsDirectory, first.conversation);
  const isNamed = ({ directory }: ConversationTarget) =>
    named !== undefined && isSamePath(realpathSync(directory), named);
  // Without a history, the conversation was deleted, or has never run and was moved last.
  const isDeleted = ({ conversation }: ConversationTarget) => named === undefined && conversation.deletion !== null;
  const [latest] = targets.toSorted((one, other) =>
    one.conversation.updatedAt < other.conversation.updatedAt ? 1 : -1,
  );
  return targets.find(isNamed) ?? targets.find(isDeleted) ?? latest;
}
