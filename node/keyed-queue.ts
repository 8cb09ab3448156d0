/**
 * Runs work with the same key one after another, in the order in which it was requested. A failure doesn't hold up what
 * comes next.
 */
export class KeyedQueue {
  private readonly tails = new Map<string, Promise<unknown>>();

  run<Result>(key: string, work: () => Promise<Result> | Result): Promise<Result> {
    const step = (this.tails.get(key) ?? Promise.resolve()).then(work);
    // The next one only waits for this one to settle. The failure goes to the caller of this one.
    const tail = step.then(
      () => undefined,
      () => undefined,
    );
    this.tails.set(key, tail);
    void tail.then(() => {
      if (this.tails.get(key) === tail) this.tails.delete(key);
    });
    return step;
  }
}
