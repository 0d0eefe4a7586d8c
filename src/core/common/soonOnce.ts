/** Work that many causes ask for at once and that is done once, a moment after the first. */
export class SoonOnce {
  readonly #work: () => void;
  #due: NodeJS.Immediate | undefined;

  constructor(work: () => void) {
    this.#work = work;
  }

  ask(): void {
    this.#due ??= setImmediate(() => {
      this.#due = undefined;
      this.#work();
    });
  }

  /** What was asked for and not done yet is not done any more. */
  cancel(): void {
    clearImmediate(this.#due);
    this.#due = undefined;
  }
}
