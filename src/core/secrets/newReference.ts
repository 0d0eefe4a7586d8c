const LONGEST = 56;

/**
 * The reference of a new secret, from its label. What a saved decision or the history still names is taken as well: a rule
 * for a forgotten secret must never mean the new one.
 */
export function newReference(label: string, taken: ReadonlySet<string>): string {
  const plain = label
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-+|-+$/g, '')
    .slice(0, LONGEST)
    .replace(/-+$/, '');
  const first = plain || 'secret';
  for (let count = 1; ; count += 1) {
    const reference = count === 1 ? first : `${first}-${count}`;
    if (!taken.has(reference)) return reference;
  }
}
