interface Keyed {
  readonly key: string;
}

export interface Row<Item> {
  readonly element: HTMLElement;
  readonly update: (item: Item) => void;
}

/**
 * A list that follows its items without taking a row out that stays: what is open in it stays open, and a press on it
 * can end.
 */
export function keyedRows<Item extends Keyed>(
  parent: HTMLElement,
  make: (item: Item) => Row<Item>,
): (items: readonly Item[]) => void {
  let rows = new Map<string, Row<Item>>();
  return (items) => {
    const next = new Map<string, Row<Item>>();
    for (const item of items) next.set(item.key, rows.get(item.key) ?? make(item));
    for (const [key, { element }] of rows) {
      if (!next.has(key)) element.remove();
    }
    rows = next;
    let place = parent.firstElementChild;
    for (const item of items) {
      const row = rows.get(item.key);
      if (!row) continue;
      row.update(item);
      if (row.element === place) place = place.nextElementSibling;
      else parent.insertBefore(row.element, place);
    }
  };
}
