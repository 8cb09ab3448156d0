import type { AppError } from '../../contracts/errors.ts';
import type { HostHealth } from './actions.ts';
import { createStore } from './create-store.ts';
import { shareUnchanged } from './share-unchanged.ts';

export interface RuntimeState {
  readonly connection: 'disconnected' | 'connecting' | 'connected';
  /** The latest error, until its cause has gone. */
  readonly lastError: AppError | null;
  readonly health: HostHealth | null;
  /** Whether the host has answered since it was last away, and has its data. */
  readonly isAvailable: boolean;
}

const INITIAL: RuntimeState = { connection: 'disconnected', lastError: null, health: null, isAvailable: false };

/** The state of the page's connection to its host. */
export class RuntimeStore {
  private readonly store = createStore(INITIAL);
  readonly get = this.store.get;
  readonly subscribe = this.store.subscribe;

  connecting(): void {
    this.change({ connection: 'connecting' });
  }

  connected(): void {
    this.change({ connection: 'connected' });
  }

  disconnected(): void {
    this.change({ connection: 'disconnected', isAvailable: false });
  }

  /** A connection can look open for minutes although the host can't be reached. */
  unanswered(): void {
    this.change({ isAvailable: false });
  }

  /** Health arrives with every request of the page, and is usually unchanged. */
  healthReceived(health: HostHealth): void {
    this.change({ health: shareUnchanged(this.get().health, health), isAvailable: health.dataState === 'ready' });
    this.errorEnded(({ code }) => code === 'host_health_failed' || code === 'http_network_error');
  }

  raiseError(lastError: AppError): void {
    this.change({ lastError });
  }

  errorEnded(isOver: (error: AppError) => boolean): void {
    const { lastError } = this.get();
    if (lastError && isOver(lastError)) this.change({ lastError: null });
  }

  /** Calls the listener whenever the host is back after it was away. */
  onReturn(listener: () => void): () => void {
    let wasAvailable = this.get().isAvailable;
    return this.subscribe(({ isAvailable }) => {
      const isBack = isAvailable && !wasAvailable;
      wasAvailable = isAvailable;
      if (isBack) listener();
    });
  }

  private change(changes: Partial<RuntimeState>): void {
    const current = this.get();
    const isNew = Object.entries(changes).some(([key, value]) => current[key as keyof RuntimeState] !== value);
    if (isNew) this.store.set({ ...current, ...changes });
  }
}
