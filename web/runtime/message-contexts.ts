import type { CanvasContext } from '../../contracts/canvas.ts';
import { GEO_CONTEXTS_PER_MESSAGE, type GeoClientContext } from '../../contracts/geo-interaction.ts';
import { i18n } from '../i18n/i18n.ts';
import { readOwnList, storeOwnList } from '../i18n/stored-value.ts';
import { createStore, watchChanges } from './create-store.ts';

/** What the user has picked on maps and canvases to send with the next message of each conversation. */

export type MapContext = Pick<GeoClientContext, 'contextId' | 'mode' | 'summary'>;
export type AttachedCanvasContext = CanvasContext & { readonly displayTitle?: string };

/**
 * The title that the user saw for each attached context, by its id. The history holds only ids, so only this page knows
 * them.
 */
const names = new Map<string, string>();

export function contextName(contextId: string): string | undefined {
  return names.get(contextId);
}

/** The contexts of each conversation. They survive a reload of the page. */
function contextLists<Context extends { readonly contextId: string }>(
  prefix: string,
  nameOf: (context: Context) => string | undefined,
) {
  const lists = createStore<Readonly<Record<string, readonly Context[]>>>({});
  const earlier = new Map<string, readonly Context[]>();

  function remember(contexts: readonly Context[]): void {
    for (const context of contexts) {
      const name = nameOf(context);
      if (name) names.set(context.contextId, name);
    }
  }

  function get(conversationId: string): readonly Context[] {
    const known = lists.get()[conversationId] ?? earlier.get(conversationId);
    if (known) return known;
    const stored = readOwnList<Context>(prefix + conversationId);
    remember(stored);
    earlier.set(conversationId, stored);
    return stored;
  }

  function set(conversationId: string, contexts: readonly Context[]): void {
    if (contexts.length === 0 && get(conversationId).length === 0) return;
    remember(contexts);
    lists.set((all) => ({ ...all, [conversationId]: contexts }));
    storeOwnList(prefix + conversationId, contexts);
  }

  return {
    subscribe: (listener: () => void) => watchChanges(lists, listener),
    get,
    set,
    remove: (conversationId: string, contextId: string): void =>
      set(
        conversationId,
        get(conversationId).filter((context) => context.contextId !== contextId),
      ),
    clear: (conversationId: string): void => set(conversationId, []),
  };
}

const maps = contextLists<MapContext>('brelk-map-contexts:', ({ summary }) => summary);
const canvases = contextLists<AttachedCanvasContext>('brelk-canvas-contexts:', ({ displayTitle }) => displayTitle);

export const mapContextStore = {
  ...maps,

  /** Fails when the message already has as many contexts as it can take. */
  attach(conversationId: string, context: MapContext): void {
    const attached = maps.get(conversationId);
    if (attached.some(({ contextId }) => contextId === context.contextId)) return;
    if (attached.length >= GEO_CONTEXTS_PER_MESSAGE) {
      throw new Error(i18n.t('geo.contextLimit'));
    }
    maps.set(conversationId, [...attached, context]);
  },
};

export const canvasContextStore = {
  ...canvases,

  /** A context that is attached again moves to the end and takes the new title. */
  add(conversationId: string, context: CanvasContext, displayTitle?: string): void {
    const others = canvases.get(conversationId).filter(({ contextId }) => contextId !== context.contextId);
    canvases.set(conversationId, [...others, { ...context, displayTitle }]);
  },
};
