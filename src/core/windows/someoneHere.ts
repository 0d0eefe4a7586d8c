/** Whether someone is at this computer, as the program that shows its windows says. */
export class SomeoneHere {
  #reading: boolean | undefined;

  /** Whether any program tells it at all. */
  // Waits for its first caller.
  get readsOwn(): boolean {
    return this.#reading !== undefined;
  }

  get any(): boolean {
    return this.#reading ?? false;
  }

  tell(here: boolean): void {
    this.#reading = here;
  }
}
