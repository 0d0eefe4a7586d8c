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
  /**
   * It is what work on a project takes: issues, changes and what is said there, labels, branches, files, releases, runs.
   * Whatever isn't named is the captain's, such as who may do what there, and a yes in their name.
   */
  isWork(write: GuardedWrite): boolean;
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

/** The branch that a field names, in the body or the query; the default branch where that isn't clear. */
export async function branchIn(
  write: GuardedWrite,
  field: string,
  defaultBranch: () => Promise<string>,
): Promise<string> {
  const [branch, ...others] = valuesOf(write, field).map(branchNamed);
  return branch !== undefined && others.every((name) => name === branch) ? branch : defaultBranch();
}

/** The values that a field has: hosts read some from the query as well. */
export function valuesOf({ data, query }: GuardedWrite, field: string): readonly unknown[] {
  return [data[field], ...query.getAll(field)].filter((value) => value !== undefined);
}

function branchNamed(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value.replace(/^(?:refs\/)?heads\//, '') : undefined;
}
