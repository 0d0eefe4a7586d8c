/** A place in a queue of one, held while its work runs. */
export interface QueuePlace {
  /**
   * Lets the next in line go while something slow is awaited, such as a person's answer, and settles as it
   * does once this work has its place again. What others changed in between must be read afresh.
   */
  letGoWhile<Result>(wait: () => Promise<Result>): Promise<Result>;
}

/** Runs one piece of work at a time, in the order asked; a failure is its asker's and stops nobody else. */
export class QueueOfOne {
  #last: Promise<unknown> = Promise.resolve();

  async run<Result>(work: (place: QueuePlace) => Result | Promise<Result>): Promise<Result> {
    let leave = await this.#enter();
    const place: QueuePlace = {
      letGoWhile: async (wait) => {
        leave();
        try {
          return await wait();
        } finally {
          leave = await this.#enter();
        }
      },
    };
    try {
      return await work(place);
    } finally {
      leave();
    }
  }

  /** Waits for the place and answers what gives it up. */
  async #enter(): Promise<() => void> {
    const before = this.#last;
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#last = promise;
    await before;
    return resolve;
  }
}

/** A queue of one for each key. */
export class QueuesOfOne<Key> {
  readonly #queues = new Map<Key, QueueOfOne>();

  run<Result>(key: Key, work: (place: QueuePlace) => Result | Promise<Result>): Promise<Result> {
    const queue = this.#queues.get(key) ?? new QueueOfOne();
    this.#queues.set(key, queue);
    return queue.run(work);
  }
}
