import { boolean, integer, members, oneOf, text } from '../../../contracts/parser-kit.ts';
import type { ConversationRecord, DeletionError } from '../../../contracts/workspace.ts';
import { conflict, failureCode, messageOf } from '../../../node/failure.ts';
import { isSamePath } from '../../../node/path.ts';
import { executionOwnerKey } from '../../util/execution-owner.ts';
import { realPath } from '../../util/location.ts';
import { historyIdentity, namedDirectory } from '../histories/conversation-place.ts';
import type { DirectoryRuntime } from '../running/held-directories.ts';
import type { WorkspaceRuntimeGate } from '../running/workspace-runtime.ts';
import type { WorkspaceStore } from '../workspace-store.ts';

/** What the deletion of a conversation and that of a workspace have in common. */

export interface WorkspaceDeletionOptions {
  store: WorkspaceStore;
  gate: WorkspaceRuntimeGate;
  runtime: DirectoryRuntime;
  pythonCommand: string;
  moves: {
    /** Makes sure that each conversation is in one workspace only, as far as that is possible now. */
    recover(): Promise<void>;
    /** Throws if the move of this conversation can't be completed yet. */
    settle(conversationId: string): Promise<void>;
  };
  assertReady(workspaceId: string): void;
  assertSystemReady(): void;
  /** Returns every sessions directory with histories that may name the directory to be deleted. */
  historyDirectories(): string[];
  /** Removes what the capabilities recorded about a conversation's executions. */
  cleanupInvocations(ownerKey: string): Promise<void>;
  /** Removes what was kept of a conversation when a workspace from an earlier version was converted. */
  forgetConverted(directory: string, conversationId: string): Promise<void>;
  /**
   * Returns the directory after checking that the application owns it, or nothing if it doesn't exist. Throws if the
   * application doesn't own it.
   */
  verifyWorkspace(directory: string): string | null | undefined;
  removeWorkspace(directory: string): Promise<void>;
}

export interface DeletionInput {
  requestId: string;
  /** Only compared when the deletion begins. */
  expectedRevision: number;
  stopCurrent: boolean;
}

const readInput = members(
  { confirm: oneOf([true]), requestId: text(200), expectedRevision: integer(0) },
  { stopCurrent: boolean },
);

export function deletionInput(value: unknown): DeletionInput {
  const input = readInput(value);
  if (input?.requestId.trim()) return { ...input, stopCurrent: input.stopCurrent === true };
  throw conflict('invalid_deletion_confirmation', 'Deletion requires explicit confirmation, requestId and revision.');
}

/** Returns the error in the form that a record can store, which is a single line. */
export function deletionError(error: unknown): DeletionError {
  const message = messageOf(error)
    .replace(/[\0-\x20]+/g, ' ')
    .slice(0, 4_000)
    .trim();
  return { code: failureCode(error) ?? 'deletion_failed', message: message || 'Deletion failed.' };
}

/**
 * Returns the name under which the capabilities recorded a conversation's executions, or null if it has never run. The
 * history may be lost or damaged, which can be the very reason for the deletion.
 */
export function executionsOf({ sessionsDirectory }: WorkspaceStore, { history }: ConversationRecord): string | null {
  const piSessionId = historyIdentity(sessionsDirectory, { history }).id ?? history.headerId;
  return piSessionId === null ? null : executionOwnerKey({ historyKey: history.key, piSessionId });
}

/** Returns the other folder that has the conversation, according to its history, or nothing. */
export function otherPlace(store: WorkspaceStore, directory: string, historyKey: string): string | undefined {
  const conversation = { history: { key: historyKey, headerId: null } };
  const place = namedDirectory(store.sessionsDirectory, conversation);
  if (place === undefined || isSamePath(place, realPath(directory) ?? directory)) return undefined;
  return store.holdsHistory(place, conversation) ? place : undefined;
}
