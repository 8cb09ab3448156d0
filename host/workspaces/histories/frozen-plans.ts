import { existsSync, realpathSync } from 'node:fs';
import { join } from 'node:path';
import { parseResolvedSessionPlanStructured, type ResolvedSessionPlan } from '../../../contracts/session-plan.ts';
import { CONVERSATION_ID, type ConversationRecord, conversationPlanPath } from '../../../contracts/workspace.ts';
import { conflict } from '../../../node/failure.ts';
import { isUnreadable, mutateJson, readJsonObject, writeJsonAtomic } from '../../../node/json-storage.ts';
import { isSamePath, toPosixPath } from '../../../node/path.ts';
import { workspaceCreationDigest, workspaceDiskPlan, workspaceMetadataPath } from '../../util/workspace-metadata.ts';

/**
 * The stored plan with which a conversation runs. It is created with the conversation and written only once: saving the
 * same plan again changes nothing, and a different plan is refused. The directory in a stored plan only says where the
 * conversation was at some time. The plan belongs to the folder in which it lies, wherever people put that.
 */

type PlannedConversation = Pick<ConversationRecord, 'id' | 'plan'>;

export async function savePlan(directory: string, conversationId: string, plan: ResolvedSessionPlan): Promise<void> {
  if (!CONVERSATION_ID.test(conversationId)) throw conflict('workspace_identity_conflict', 'Invalid conversation ID.');
  const { value } = parseResolvedSessionPlanStructured(plan);
  if (!value || !isSamePath(realpathSync(value.workspace), realpathSync(directory))) {
    throw conflict('history_identity_mismatch', 'Frozen plan does not match this workspace.');
  }
  const stored = workspaceDiskPlan(value);
  const file = planFile(directory, conversationId);
  await mutateJson(file, () => {
    if (!existsSync(file)) return writeJsonAtomic(file, stored);
    if (digestWithoutWorkspace(readJsonObject(file)) !== digestWithoutWorkspace(stored)) {
      throw conflict('workspace_revision_conflict', 'A different frozen plan already exists.');
    }
  });
}

export function readPlan(directory: string, { id, plan }: PlannedConversation): ResolvedSessionPlan {
  if (!plan) throw conflict('session_plan_missing', 'Historical session plan is unavailable.');
  if (!CONVERSATION_ID.test(id) || plan.path !== conversationPlanPath(id)) {
    throw conflict('workspace_identity_conflict', 'Frozen plan path does not belong to this conversation.');
  }
  const file = planFile(directory, id);
  const { value } = parseResolvedSessionPlanStructured(writtenPlan(file));
  if (!value) {
    throw conflict(
      'history_identity_mismatch',
      `What this conversation began with is missing or damaged: ${file}. Restore it from a backup, or go on in a new conversation.`,
    );
  }
  return { ...value, workspace: toPosixPath(realpathSync(directory)) };
}

/** Returns nothing if the file is damaged. Throws if it can't be read at the moment. */
function writtenPlan(file: string): unknown {
  try {
    return readJsonObject(file);
  } catch (error) {
    if (isUnreadable(error)) throw error;
    return undefined;
  }
}

/**
 * Writes the plan for the workspace to which a conversation moves. If the plan must not be in its final place yet,
 * `file` says where it is written. The source's own plan stays.
 */
export async function relocatePlan(
  sourceDirectory: string,
  conversation: PlannedConversation,
  targetDirectory: string,
  file = planFile(targetDirectory, conversation.id),
): Promise<ResolvedSessionPlan | undefined> {
  if (!conversation.plan) return undefined;
  const plan = readPlan(sourceDirectory, conversation);
  const { value: relocated } = parseResolvedSessionPlanStructured({
    ...plan,
    workspace: toPosixPath(realpathSync(targetDirectory)),
  });
  if (!relocated) throw conflict('invalid_session_plan', 'Relocated session plan is invalid.');
  await mutateJson(file, () => {
    if (existsSync(file)) {
      const { value: existing } = parseResolvedSessionPlanStructured(readJsonObject(file));
      if (!existing) throw conflict('metadata_corrupt', 'Relocated session plan is invalid.');
      if (
        digestWithoutWorkspace(workspaceDiskPlan(existing)) !== digestWithoutWorkspace(workspaceDiskPlan(relocated))
      ) {
        throw conflict(
          'workspace_revision_conflict',
          'A different frozen plan already exists in the target conversation.',
        );
      }
    }
    writeJsonAtomic(file, workspaceDiskPlan(relocated));
  });
  return relocated;
}

/**
 * Plans must be compared in their stored form, because one that was read back has forward slashes, and a new one those
 * of the system.
 */
function digestWithoutWorkspace(stored: object): string {
  return workspaceCreationDigest({ ...stored, workspace: '' });
}

function planFile(directory: string, conversationId: string): string {
  return workspaceMetadataPath(directory, join('.brelk', conversationPlanPath(conversationId)));
}
