import { Failure } from '../node/failure.ts';

/**
 * Counts the operations that may change something, and refuses new ones while an update is prepared. The host stops for
 * an update only when no operation is in progress.
 */
export class UpdatePreparation {
  private activeOperations = 0;
  private token: string | undefined;

  /** Counts a new operation and returns the function that ends it. Only the first call of that function counts. */
  beginOperation(): () => void {
    if (this.token !== undefined) throw new Failure('Host is preparing an update', { status: 503 });
    this.activeOperations += 1;
    let isRunning = true;
    return () => {
      if (isRunning) this.activeOperations -= 1;
      isRunning = false;
    };
  }

  /**
   * Refuses new operations from now on, under `token`, and then calls `verify`. If that fails, the host accepts
   * operations again.
   */
  async prepare(token: string, verify: () => Promise<void>): Promise<void> {
    if (this.token !== undefined || this.activeOperations > 0) throw new Failure('Host is busy', { code: 'host_busy' });
    this.token = token;
    try {
      await verify();
      this.assertPrepared(token);
    } catch (error) {
      this.cancel(token);
      throw error;
    }
  }

  assertPrepared(token: string): void {
    if (this.token !== token) throw new Error('Update preparation was cancelled');
  }

  cancel(token: string): void {
    if (this.token === token) this.token = undefined;
  }
}
