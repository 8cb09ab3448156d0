import { boundedDiagnostics } from '../../contracts/diagnostics.ts';
import { hasFrames, onNextFrame } from './next-frame.ts';

/** A value that views can watch. It is always replaced as a whole and never changed in place. */
export interface Store<Value> {
  get(): Value;
  set(next: Value | ((current: Value) => Value)): void;
  /** Calls the listener at once and after every `set`, until the returned function is called. */
  subscribe(listener: (value: Value) => void): () => void;
}

const diagnose = boundedDiagnostics();
/** Stores that have changed but haven't notified their listeners yet. */
const untold = new Set<() => void>();
let isChanging = false;
let cancelTelling: (() => void) | undefined;

export function createStore<Value>(initial: Value): Store<Value> {
  let value = initial;
  const listeners = new Set<(value: Value) => void>();

  function tell(listener: (value: Value) => void, code: string) {
    try {
      listener(value);
    } catch {
      diagnose(code);
    }
  }

  function tellAll() {
    for (const listener of listeners) tell(listener, 'store_listener_failed');
  }

  return {
    get: () => value,
    set(next) {
      value = typeof next === 'function' ? (next as (current: Value) => Value)(value) : next;
      if (isChanging) untold.add(tellAll);
      else tellAll();
    },
    subscribe(listener) {
      listeners.add(listener);
      tell(listener, 'store_initial_listener_failed');
      return () => listeners.delete(listener);
    },
  };
}

/** Notifies listeners once, after `change` has made all its changes. */
export function changeTogether<Result>(change: () => Result, tell = tellUntold): Result {
  if (isChanging) return change();
  isChanging = true;
  try {
    return change();
  } finally {
    isChanging = false;
    tell();
  }
}

/**
 * For changes that come in bursts. A run begins and ends with several, and rendering after each would delay the frame,
 * so listeners are notified of all of them right before it.
 */
export function changeBeforeFrame<Result>(change: () => Result): Result {
  return changeTogether(change, hasFrames ? tellBeforeFrame : tellUntold);
}

function tellBeforeFrame(): void {
  if (untold.size > 0) cancelTelling ??= onNextFrame(tellUntold);
}

function tellUntold(): void {
  cancelTelling?.();
  cancelTelling = undefined;
  const changed = [...untold];
  untold.clear();
  for (const tellAll of changed) tellAll();
}

/** Calls the listener after every change, but not for the current value. */
export function watchChanges<Value>(store: Pick<Store<Value>, 'subscribe'>, listener: () => void): () => void {
  let isFirst = true;
  return store.subscribe(() => {
    if (!isFirst) listener();
    isFirst = false;
  });
}
