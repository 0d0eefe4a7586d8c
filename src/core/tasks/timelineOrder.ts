/**
 * Joins lists by time. Each keeps its own order, whatever times it names, and what names none stays behind the one before
 * it.
 */
export function inTimeOrder<Item extends { readonly at?: number | undefined }>(
  ...lists: readonly (readonly Item[])[]
): readonly Item[] {
  const placed = lists.flatMap((list) => {
    let time = list.find(({ at }) => at !== undefined)?.at ?? 0;
    return list.map((item) => {
      time = Math.max(time, item.at ?? time);
      return { item, time };
    });
  });
  return placed.toSorted((one, other) => one.time - other.time).map(({ item }) => item);
}
