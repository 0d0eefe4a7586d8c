interface Queued<Item> {
  readonly item: Item;
  readonly read: PromiseWithResolvers<void>;
}

/** Hands what is pushed at any time to one reader, in order. Closing it is how a client is told to end. */
export class MessageQueue<Item> implements AsyncIterable<Item> {
  readonly #items: Queued<Item>[] = [];
  #isClosed = false;
  #changed = Promise.withResolvers<void>();

  /** Resolves once the reader is done with the item, or will never read it. */
  push(item: Item): Promise<void> {
    if (this.#isClosed) return Promise.resolve();
    const read = Promise.withResolvers<void>();
    this.#items.push({ item, read });
    this.#changed.resolve();
    return read.promise;
  }

  close(): void {
    this.#isClosed = true;
    this.#changed.resolve();
  }

  async *[Symbol.asyncIterator](): AsyncGenerator<Item> {
    try {
      for (;;) {
        const next = this.#items[0];
        if (next !== undefined) {
          yield next.item;
          this.#items.shift();
          next.read.resolve();
        } else if (this.#isClosed) return;
        else {
          await this.#changed.promise;
          this.#changed = Promise.withResolvers();
        }
      }
    } finally {
      this.#isClosed = true;
      for (const { read } of this.#items.splice(0)) read.resolve();
    }
  }
}
