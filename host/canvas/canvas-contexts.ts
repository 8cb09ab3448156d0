import { type CanvasContext, parseCanvasContext } from '../../contracts/canvas.ts';
import { conflict, Failure } from '../../node/failure.ts';
import { readJsonObject, writeJsonAtomic } from '../../node/json-storage.ts';
import { type ConversationScope, conversationStatePath } from '../util/workspace-metadata.ts';

/**
 * What the user attached from the canvas in one conversation, oldest first. A context is never changed: it goes when enough
 * newer ones have come.
 */

const MAXIMUM_CONTEXTS = 100;
const MAXIMUM_PER_CALL = 20;

function contextFile(scope: ConversationScope): string {
  return conversationStatePath(scope, 'canvas-contexts.json');
}

function readContexts(scope: ConversationScope): CanvasContext[] {
  const { version, contexts } = readJsonObject(contextFile(scope), { version: 1, contexts: [] });
  const parsed = Array.isArray(contexts) ? contexts.map(parseCanvasContext) : [undefined];
  const sound = parsed.filter((context) => context !== undefined);
  if (version === 1 && sound.length === parsed.length) return sound;
  throw conflict('metadata_corrupt', 'Canvas context metadata is corrupt.');
}

/** Must run in one turn, from the reading to the writing: two contexts may be made at once. */
export function addCanvasContext(scope: ConversationScope, context: CanvasContext): void {
  const contexts = [...readContexts(scope), context].slice(-MAXIMUM_CONTEXTS);
  writeJsonAtomic(contextFile(scope), { version: 1, contexts });
}

/** The contexts in the order of their ids, each once; fails unless all of them are there. */
export function resolveCanvasContexts(scope: ConversationScope, contextIds: unknown): CanvasContext[] {
  const isList = Array.isArray(contextIds) && contextIds.every((id) => typeof id === 'string');
  if (!isList || contextIds.length < 1 || contextIds.length > MAXIMUM_PER_CALL) {
    throw new Failure(`contextIds must contain 1–${MAXIMUM_PER_CALL} Canvas context IDs.`);
  }
  const stored = new Map(readContexts(scope).map((context) => [context.contextId, context]));
  return [...new Set<string>(contextIds)].map((id) => {
    const context = stored.get(id);
    if (context) return context;
    throw new Failure(`Canvas context not found: ${id}`, { status: 404 });
  });
}
