/** Whether two plain values, such as records that came as JSON, hold the same. An absent field equals an undefined one. */
export function sameValue(one: unknown, other: unknown): boolean {
  if (Object.is(one, other)) return true;
  if (typeof one !== 'object' || typeof other !== 'object' || one === null || other === null) return false;
  if (Array.isArray(one) || Array.isArray(other)) {
    return (
      Array.isArray(one) &&
      Array.isArray(other) &&
      one.length === other.length &&
      one.every((value, place) => sameValue(value, other[place]))
    );
  }
  const fields = new Map(Object.entries(other));
  for (const [name, value] of Object.entries(one)) {
    if (!sameValue(value, fields.get(name))) return false;
    fields.delete(name);
  }
  return [...fields.values()].every((value) => value === undefined);
}
