/** One fact by which candidates are told apart. */
export interface Rule<Candidate, Name extends string> {
  readonly name: Name;
  /** The best of the field by this fact alone, several where it tells them no further apart. */
  readonly best: (field: readonly Candidate[]) => readonly Candidate[];
}

export interface Narrowed<Candidate, Name extends string> {
  readonly winner: Candidate;
  /** The rules that made a difference; the last of them decided. None for an only candidate. */
  readonly by: readonly Name[];
}

/**
 * Picks one of a field by one fact after the other. Sorting by pairs would not do: where a fact counts only between some
 * of them, or only from a difference on, comparisons can run in circles, and the order of the list would decide.
 */
export function narrow<Candidate, Name extends string>(
  field: readonly Candidate[],
  rules: readonly Rule<Candidate, Name>[],
): Narrowed<Candidate, Name> | undefined {
  let left = field;
  const by: Name[] = [];
  for (const { name, best } of rules) {
    const next = best(left);
    if (next.length < left.length) by.push(name);
    left = next;
  }
  const [winner] = left;
  return winner === undefined ? undefined : { winner, by };
}

/** Those that nothing in the field comes before. */
export function firstBy<Candidate>(
  compare: (one: Candidate, other: Candidate) => number,
): (field: readonly Candidate[]) => readonly Candidate[] {
  return (field) => {
    let best: Candidate[] = [];
    for (const one of field) {
      const [held] = best;
      const order = held === undefined ? 0 : compare(one, held);
      if (order < 0) best = [one];
      else if (order === 0) best.push(one);
    }
    return best;
  };
}

/** Those of the highest figure. */
export function mostBy<Candidate>(
  measure: (one: Candidate) => number,
): (field: readonly Candidate[]) => readonly Candidate[] {
  return firstBy((one, other) => {
    const [first, second] = [measure(one), measure(other)];
    return first === second ? 0 : second > first ? 1 : -1;
  });
}

/** Orders names alike on every computer and in every language. */
export function compareNames(one: string, other: string): number {
  return one === other ? 0 : one < other ? -1 : 1;
}
