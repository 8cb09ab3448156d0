/** Runs work with the same key one after another, in the order of asking; a failed one doesn't hold up the next. */
export class KeyedQueue {
  private readonly tails = new Map<string, Promise<unknown>>();

  run<Result>(key: string, work: () => Promise<Result> | Result): Promise<Result> {
    const step = (this.tails.get(key) ?? Promise.resolve()).then(work);
    // The next one only waits for this one; its failure belongs to its own caller.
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
