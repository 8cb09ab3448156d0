import { type CanvasContext, parseCanvasContext } from '../../contracts/canvas.ts';
import { Failure } from '../../node/failure.ts';
import { isUnreadable, readJsonObject, writeJsonAtomic } from '../../node/json-storage.ts';
import { putDamagedAside } from '../util/damaged-record.ts';
import { type ConversationScope, conversationStatePath } from '../util/workspace-metadata.ts';

/**
 * What the user has attached from the canvas in one conversation, oldest first. A context never changes, and disappears
 * when enough newer ones exist.
 */

const MAXIMUM_CONTEXTS = 100;
const MAXIMUM_PER_CALL = 20;

function contextFile(scope: ConversationScope): string {
  return conversationStatePath(scope, 'canvas-contexts.json');
}

/** Damaged contexts are left out. Throws if the file can't be read now. */
function readContexts(scope: ConversationScope): { contexts: CanvasContext[]; isDamaged: boolean } {
  try {
    const { version, contexts: stored } = readJsonObject(contextFile(scope), { version: 1, contexts: [] });
    const listed = version === 1 && Array.isArray(stored) ? stored : [undefined];
    const contexts = listed.map(parseCanvasContext).filter((context) => context !== undefined);
    return { contexts, isDamaged: contexts.length < listed.length };
  } catch (error) {
    if (isUnreadable(error)) throw error;
    return { contexts: [], isDamaged: true };
  }
}

/** Reading and writing must happen without a pause in between, because two contexts may be created at once. */
export function addCanvasContext(scope: ConversationScope, context: CanvasContext): void {
  const { contexts, isDamaged } = readContexts(scope);
  if (isDamaged) putDamagedAside(contextFile(scope));
  writeJsonAtomic(contextFile(scope), { version: 1, contexts: [...contexts, context].slice(-MAXIMUM_CONTEXTS) });
}

/** Returns each context once, in the order of the ids. Throws unless all of them exist. */
export function resolveCanvasContexts(scope: ConversationScope, contextIds: unknown): CanvasContext[] {
  const isList = Array.isArray(contextIds) && contextIds.every((id) => typeof id === 'string');
  if (!isList || contextIds.length < 1 || contextIds.length > MAXIMUM_PER_CALL) {
    throw new Failure(`contextIds must contain 1–${MAXIMUM_PER_CALL} Canvas context IDs.`);
  }
  const stored = new Map(readContexts(scope).contexts.map((context) => [context.contextId, context]));
  return [...new Set<string>(contextIds)].map((id) => {
    const context = stored.get(id);
    if (context) return context;
    throw new Failure(`Canvas context not found: ${id}`, { status: 404 });
  });
}
