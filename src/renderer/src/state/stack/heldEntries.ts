import { type HeldEntry, type HeldEntryOf, type HeldKind, taskOfEntry } from './heldEntry.ts';
import { isHeldEntry, type StackFields, shownEntry, withRecords } from './stack.ts';

/** Shows an entry in the place of the one that it replaces, else in front of all others. */
export function withEntryShown(state: StackFields, entry: HeldEntry): StackFields {
  const task = taskOfEntry(entry);
  const place = state.records.findIndex(
    (other) => other.id === entry.id || (task !== undefined && taskOfEntry(other) === task),
  );
  // The tabs of a task's card lead back to the same place.
  const openedFrom = entry.openedFrom ?? state.records[place]?.openedFrom;
  const opened = openedFrom === undefined ? entry : { ...entry, openedFrom };
  const records = place < 0 ? [opened, ...state.records] : state.records.with(place, opened);
  return withRecords(state, records, entry.id);
}

/** Takes entries off. Where the shown one goes, the entry that it was opened from comes back, or its successor. */
export function withoutEntries(state: StackFields, isGone: (entry: HeldEntry) => boolean): StackFields {
  const shown = shownEntry(state);
  const wasOpened = shown && isHeldEntry(shown) && isGone(shown);
  return withRecords(
    state,
    state.records.filter((entry) => !isGone(entry)),
    wasOpened ? shown.openedFrom : undefined,
  );
}

/** Changes the entry of that kind and id, where there is one. */
export function withEntryChanged<Kind extends HeldKind>(
  state: StackFields,
  kind: Kind,
  id: string,
  change: (entry: HeldEntryOf<Kind>) => HeldEntryOf<Kind>,
): StackFields {
  const isMeant = (entry: HeldEntry): entry is HeldEntryOf<Kind> => entry.held === kind && entry.id === id;
  return withRecords(
    state,
    state.records.map((entry) => (isMeant(entry) ? change(entry) : entry)),
  );
}
