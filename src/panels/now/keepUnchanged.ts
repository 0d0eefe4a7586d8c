interface Named {
  readonly id: string;
}

/** The next rows, with the very objects of the current ones wherever nothing changed. */
export function keepUnchanged<Row extends Named>(
  current: readonly Row[],
  next: readonly Row[],
): readonly Row[] {
  const known = new Map(current.map((row) => [row.id, row]));
  const kept = next.map((row) => {
    const before = known.get(row.id);
    return before && sameValue(before, row) ? before : row;
  });
  return kept.length === current.length && kept.every((row, place) => row === current[place])
    ? current
    : kept;
}

/** Whether two values that crossed into the panel are the same, down to which fields they have. */
export function sameValue(one: unknown, other: unknown): boolean {
  if (Object.is(one, other) || one === other) return true;
  if (Array.isArray(one) && Array.isArray(other)) {
    return one.length === other.length && one.every((value, place) => sameValue(value, other[place]));
  }
  if (!isRecord(one) || !isRecord(other)) return false;
  const names = Object.keys(one);
  return (
    names.length === Object.keys(other).length &&
    names.every((name) => Object.hasOwn(other, name) && sameValue(one[name], other[name]))
  );
}

function isRecord(value: unknown): value is Readonly<Record<string, unknown>> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
