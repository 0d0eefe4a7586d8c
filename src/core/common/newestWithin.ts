/** The last items that have room together, and the very last one in any case. */
export function newestWithin<Item>(
  items: readonly Item[],
  room: number,
  lengthOf: (item: Item) => number,
): Item[] {
  let left = room;
  const before = items.findLastIndex((item, at) => {
    left -= lengthOf(item);
    return left < 0 && at < items.length - 1;
  });
  return items.slice(before + 1);
}
