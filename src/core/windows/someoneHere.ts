/** Whether someone is at this computer, as the program that shows its windows says. */
export class SomeoneHere {
  #reading: boolean | undefined;

  get any(): boolean {
    return this.#reading ?? false;
  }

  tell(here: boolean): void {
    this.#reading = here;
  }
}
