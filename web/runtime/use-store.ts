import { useSyncExternalStore } from 'react';

interface Readable<Value> {
  get(): Value;
  subscribe(listener: () => void): () => void;
}

/** Returns a store's value. The component renders again when it changes. */
export function useStore<Value>(store: Readable<Value>): Value {
  return useStoreSelector(store, (value) => value);
}

/**
 * Returns part of a store's value. The component renders again only when that part changes. The selector must not
 * create new objects, because each would count as a change.
 */
export function useStoreSelector<Value, Part>(store: Readable<Value>, select: (value: Value) => Part): Part {
  return useSyncExternalStore(
    (listener) => store.subscribe(listener),
    () => select(store.get()),
  );
}
