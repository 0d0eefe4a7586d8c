/** The project of every task without a repository; it is there from the first start and takes no repository. */
export const SCRATCH_PROJECT = { id: 'scratch', key: 'SCR', name: 'Scratch' } as const;

/** What a person may type as the beginning of a project's task keys. */
export const PROJECT_KEY = /^[A-Z0-9]{2,4}$/i;

/** The id of the project made for a repository. */
export function projectIdOfRepo(repoId: string): string {
  return `proj-${repoId}`;
}

/** A task key of two to four capital letters or digits for a project of this name, none of the taken ones. */
export function projectKeyFrom(name: string, taken: ReadonlySet<string>): string {
  const words = name
    .normalize('NFKD')
    .replace(/\p{M}/gu, '')
    .toUpperCase()
    .split(/[^A-Z0-9]+/)
    .filter(Boolean);
  const initials = words.map((word) => word.slice(0, 1)).join('');
  const letters = words.join('').padEnd(2, 'X');
  const readable = [initials.slice(0, 4), letters.slice(0, 3), letters.slice(0, 4), letters.slice(0, 2)];
  const free = readable.find((key) => key.length >= 2 && !taken.has(key));
  if (free) return free;
  for (let number = 2; ; number += 1) {
    const digits = number.toString(36).toUpperCase();
    const key = `${letters.slice(0, Math.max(0, 4 - digits.length))}${digits}`;
    if (!taken.has(key)) return key;
  }
}
