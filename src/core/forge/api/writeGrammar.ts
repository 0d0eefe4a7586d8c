/** What a write to the task's own project is about, as its host's grammar reads it. */
export interface GuardedWrite {
  /** Decoded, from the project's own part of the path on. */
  readonly rest: readonly string[];
  readonly method: string;
  /** The body's fields; empty for one that isn't an object. */
  readonly data: Readonly<Record<string, unknown>>;
  readonly query: URLSearchParams;
}

/** How a code host's raw writes merge and move branches. */
export interface WriteGrammar {
  /** It merges a change, or updates a change's branch, which the merge card does. */
  merges(write: GuardedWrite): boolean;
  /**
   * The branch that the write moves or deletes, or nothing when it moves none. `refuse` ends a write that the grammar
   * can judge whole.
   */
  branchOf(
    write: GuardedWrite,
    defaultBranch: () => Promise<string>,
    refuse: () => never,
  ): Promise<string | undefined>;
}
