/** What an update asks of the crew, so that no turn is cut in the middle of a call. */
export interface CrewWorkForUpdate {
  /**
   * Stops every running turn where nothing of it is lost, and begins no other. `waiting` hears the titles of the tasks that
   * are still waited for. "withdrawn" when the signal fired first: the crew then goes on.
   */
  save(signal: AbortSignal, waiting: (tasks: readonly string[]) => void): Promise<'saved' | 'withdrawn'>;
  /** Lets the stopped work go on in this version. */
  release(): void;
  /** The titles of the tasks whose stopped turns have not started again. */
  resuming(): readonly string[];
}

/** On a computer where no crew works. */
export const NO_CREW: CrewWorkForUpdate = {
  save: async () => 'saved',
  release: () => {},
  resuming: () => [],
};
