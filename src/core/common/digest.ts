import { createHash } from 'node:crypto';

/**
 * A digest of what a value says as JSON: the order in which an object's fields were written changes nothing,
 * nor does a field that is undefined. Digests are saved, so the form never changes.
 */
export function digestOf(value: unknown): string {
  const canonical = JSON.stringify(value, (_, part: unknown) =>
    typeof part === 'object' && part !== null && !Array.isArray(part) ? sorted(part) : part,
  );
  return createHash('sha256').update(canonical).digest('hex');
}

function sorted(fields: object): object {
  return Object.fromEntries(Object.entries(fields).toSorted(([a], [b]) => (a < b ? -1 : 1)));
}
