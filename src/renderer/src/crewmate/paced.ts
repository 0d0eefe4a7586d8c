/**
 * A read that runs again for whoever asks while it runs, once for all of them, and rests in between. Each is told when a
 * read that began after their asking has ended.
 */
export function paced(read: () => Promise<void>, restMs: number): () => Promise<void> {
  let rested: Promise<void> = Promise.resolve();
  let next: Promise<void> | undefined;
  return () => {
    next ??= rested.then(() => {
      next = undefined;
      const reading = read();
      rested = reading.then(() => new Promise((resolve) => setTimeout(resolve, restMs)));
      return reading;
    });
    return next;
  };
}
