import type { CanvasContext } from '../../contracts/canvas.ts';
import { GEO_CONTEXTS_PER_MESSAGE, type GeoClientContext } from '../../contracts/geo-interaction.ts';
import { i18n } from '../i18n/i18n.ts';
import { createStore, watchChanges } from './create-store.ts';

/** What the user has picked on maps and canvases to send with the next message of each conversation. */

export type MapContext = Pick<GeoClientContext, 'contextId' | 'mode' | 'summary'>;
export type AttachedCanvasContext = CanvasContext & { readonly displayTitle?: string };

type ByConversation<Context> = Readonly<Record<string, readonly Context[]>>;

const NO_MAPS: readonly MapContext[] = [];
const NO_CANVASES: readonly AttachedCanvasContext[] = [];

const maps = createStore<ByConversation<MapContext>>({});
const canvases = createStore<ByConversation<AttachedCanvasContext>>({});

/**
 * The title that the user saw for each attached context, by its id. The history holds only ids, so only this page knows
 * them.
 */
const names = new Map<string, string>();

export function contextName(contextId: string): string | undefined {
  return names.get(contextId);
}

export const mapContextStore = {
  subscribe: maps.subscribe,

  get: (conversationId: string): readonly MapContext[] => maps.get()[conversationId] ?? NO_MAPS,

  /** Fails when the message already has as many contexts as it can take. */
  attach(conversationId: string, context: MapContext): void {
    const attached = mapContextStore.get(conversationId);
    if (attached.some(({ contextId }) => contextId === context.contextId)) return;
    if (attached.length >= GEO_CONTEXTS_PER_MESSAGE) {
      throw new Error(i18n.t('geo.contextLimit'));
    }
    names.set(context.contextId, context.summary);
    maps.set((all) => ({ ...all, [conversationId]: [...attached, context] }));
  },

  remove(conversationId: string, contextId: string): void {
    const left = mapContextStore.get(conversationId).filter((context) => context.contextId !== contextId);
    if (left.length > 0) maps.set((all) => ({ ...all, [conversationId]: left }));
    else mapContextStore.clear(conversationId);
  },

  clear(conversationId: string): void {
    if (maps.get()[conversationId]) maps.set(without(conversationId));
  },
};

export const canvasContextStore = {
  subscribe: (listener: () => void) => watchChanges(canvases, listener),

  get: (conversationId: string): readonly AttachedCanvasContext[] => canvases.get()[conversationId] ?? NO_CANVASES,

  /** A context that is attached again moves to the end and takes the new title. */
  add(conversationId: string, context: CanvasContext, displayTitle?: string): void {
    const others = canvasContextStore.get(conversationId).filter(({ contextId }) => contextId !== context.contextId);
    if (displayTitle) names.set(context.contextId, displayTitle);
    canvases.set((all) => ({ ...all, [conversationId]: [...others, { ...context, displayTitle }] }));
  },

  remove(conversationId: string, contextId: string): void {
    const left = canvasContextStore.get(conversationId).filter((context) => context.contextId !== contextId);
    canvases.set((all) => ({ ...all, [conversationId]: left }));
  },

  clear(conversationId: string): void {
    if (canvases.get()[conversationId]) canvases.set(without(conversationId));
  },
};

function without<Context>(conversationId: string) {
  return ({ [conversationId]: _, ...others }: ByConversation<Context>): ByConversation<Context> => others;
}
