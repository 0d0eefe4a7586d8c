import type { ProgramMessage } from '../page/linkPage.ts';

/**
 * What goes to one page, in order: one batch is on its way while the next collects, so a flood of events costs
 * a few deliveries. Everything that one pass of synchronous work sends leaves together.
 */
export class Outbox {
  readonly #deliver: (messages: string) => Promise<unknown>;
  #collecting = newBatch();
  /** The batch on its way, or the last one that arrived. */
  #sent: Promise<void> = Promise.resolve();
  #delivering = false;

  /** `deliver` resolves when the page has the batch; a failure means that the page has gone. */
  constructor(deliver: (messages: string) => Promise<unknown>) {
    this.#deliver = deliver;
  }

  send(message: ProgramMessage): void {
    this.#collecting.messages.push(JSON.stringify(message));
    if (!this.#delivering) this.#deliverAll();
  }

  /** Resolves when everything sent up to now has arrived, or its page has gone. */
  settled(): Promise<void> {
    return this.#collecting.messages.length > 0 ? this.#collecting.arrived : this.#sent;
  }

  async #deliverAll(): Promise<void> {
    this.#delivering = true;
    await null;
    while (this.#collecting.messages.length > 0) {
      const batch = this.#collecting;
      this.#collecting = newBatch();
      this.#sent = batch.arrived;
      await this.#deliver(`[${batch.messages.join()}]`).catch(() => {});
      batch.arrive();
    }
    this.#delivering = false;
  }
}

function newBatch() {
  const { promise: arrived, resolve: arrive } = Promise.withResolvers<void>();
  return { messages: [] as string[], arrived, arrive };
}
