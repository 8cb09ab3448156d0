import { boolean, integer, members, oneOf, text } from '../../contracts/parser-kit.ts';
import type { ConversationRecord, DeletionError } from '../../contracts/workspace.ts';
import { conflict, failureCode, messageOf } from '../../node/failure.ts';
import { type ExecutionContext, executionOwner, executionOwnerKey } from '../util/execution-owner.ts';
import type { WorkspaceRuntimeGate } from './workspace-runtime.ts';
import type { WorkspaceStore } from './workspace-store.ts';

/** What the deletion of a conversation and that of a workspace have in common. */

export interface WorkspaceDeletionOptions {
  store: WorkspaceStore;
  gate: WorkspaceRuntimeGate;
  runtime: DirectoryRuntime;
  pythonCommand: string;
  assertReady(workspaceId: string): void;
  assertSystemReady(): void;
  /** Every sessions directory whose histories may name a directory that is to go. */
  historyDirectories(): string[];
  /** Removes what the capabilities recorded of a conversation's executions. */
  cleanupInvocations(context: ExecutionContext): Promise<void>;
  /** Removes what the conversion of an earlier version's workspace has kept of a conversation. */
  forgetConverted(directory: string, conversationId: string): Promise<void>;
  /** The directory once its ownership is proved, nothing when it doesn't exist; fails when it isn't the application's. */
  verifyWorkspace(directory: string): string | null | undefined;
  removeWorkspace(directory: string): Promise<void>;
}

/** The part of the conversation runtime that closes a directory's conversations for some work. */
export interface DirectoryRuntime {
  withWorkspaceStopped<Result>(
    directory: string,
    stopRunning: boolean,
    execute: () => Promise<Result>,
  ): Promise<Result>;
}

export interface DeletionInput {
  requestId: string;
  /** Only the beginning of a deletion compares it. */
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

/** As a record can hold it: one line. */
export function deletionError(error: unknown): DeletionError {
  const message = messageOf(error)
    .replace(/[\0-\x20]+/g, ' ')
    .slice(0, 4_000)
    .trim();
  return { code: failureCode(error) ?? 'deletion_failed', message: message || 'Deletion failed.' };
}

export interface InvocationOwner {
  key: string | null;
  context: ExecutionContext | null;
}

/** Under whose name the capabilities recorded a conversation's executions; nobody's before its first turn. */
export function invocationOwner(store: WorkspaceStore, cwd: string, record: ConversationRecord): InvocationOwner {
  const { sessionFile } = store.inspectHistory(cwd, record);
  if (!sessionFile) return { key: null, context: null };
  // Its plan may be damaged, or have never come along from an earlier version; the history proves enough.
  const context = { cwd, sessionFile, resolvedSessionPlan: { workspace: cwd } };
  return { key: executionOwnerKey(executionOwner(context, store.sessionsDirectory)), context };
}
