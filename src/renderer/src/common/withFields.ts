/**
 * The state with these fields, or the very same state where they already hold that. A list that has the same members
 * as before stays the same list, so that nothing that draws it is drawn again.
 */
export function withFields<State extends object>(state: State, fields: Partial<State>): State {
  const changed = Object.entries(fields).filter(([name, value]) => !isHeld(Reflect.get(state, name), value));
  return changed.length === 0 ? state : { ...state, ...Object.fromEntries(changed) };
}

function isHeld(before: unknown, after: unknown): boolean {
  if (Object.is(before, after)) return true;
  return (
    Array.isArray(before) &&
    Array.isArray(after) &&
    before.length === after.length &&
    before.every((member, place) => Object.is(member, after[place]))
  );
}
