/** Work that runs on after its call has returned. A failure is logged, and nobody waits for it. */
export class BackgroundWork {
  readonly #running = new Set<Promise<void>>();

  follow(work: Promise<void>, failure: string): void {
    const followed = work
      .catch((error: unknown) => console.error(`[workspace] ${failure}:`, error))
      .finally(() => this.#running.delete(followed));
    this.#running.add(followed);
  }

  /** Resolves once all that runs by now has ended, with what it set going. */
  async settled(): Promise<void> {
    while (this.#running.size > 0) await Promise.all(this.#running);
  }
}
