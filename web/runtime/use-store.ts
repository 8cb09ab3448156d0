import { useSyncExternalStore } from 'react';

interface Readable<Value> {
  get(): Value;
  subscribe(listener: () => void): () => void;
}

/** A store's value; the component renders again when it changes. */
export function useStore<Value>(store: Readable<Value>): Value {
  return useStoreSelector(store, (value) => value);
}

/**
 * A part of a store's value; the component renders again only when that part changes. The selector picks from the
 * value and makes nothing new, or every look would count as a change.
 */
export function useStoreSelector<Value, Part>(store: Readable<Value>, select: (value: Value) => Part): Part {
  return useSyncExternalStore(
    (listener) => store.subscribe(listener),
    () => select(store.get()),
  );
}
