interface Version {
  readonly core: readonly [string, string, string];
  readonly prerelease: readonly string[];
}

const NUMBER = '0|[1-9]\\d*';
const IDENTIFIER = `(?:${NUMBER}|\\d*[a-zA-Z-][0-9a-zA-Z-]*)`;
const SEMVER = new RegExp(
  `^(${NUMBER})\\.(${NUMBER})\\.(${NUMBER})(?:-(${IDENTIFIER}(?:\\.${IDENTIFIER})*))?` +
    '(?:\\+[0-9a-zA-Z-]+(?:\\.[0-9a-zA-Z-]+)*)?$',
);

/**
 * The precedence of two versions as Semantic Versioning 2.0.0 orders them: above 0 when the first is newer,
 * below 0 when it is older. Null when either is no such version: it is never newer or older than anything.
 */
export function compareSemver(left: string, right: string): number | null {
  const a = readSemver(left);
  const b = readSemver(right);
  if (a === null || b === null) return null;
  for (const part of [0, 1, 2] as const) {
    const order = compareDigits(a.core[part], b.core[part]);
    if (order !== 0) return order;
  }
  return comparePrerelease(a.prerelease, b.prerelease);
}

/** Whether a version is an early one, which those who build the app try out. */
export function isStableVersion(version: string): boolean {
  return readSemver(version)?.prerelease.length === 0;
}

export function isAlphaVersion(version: string): boolean {
  return readSemver(version)?.prerelease[0] === 'alpha';
}

function readSemver(text: string): Version | null {
  const match = SEMVER.exec(text);
  if (match === null) return null;
  const [, major = '', minor = '', patch = '', prerelease] = match;
  return { core: [major, minor, patch], prerelease: prerelease?.split('.') ?? [] };
}

function comparePrerelease(left: readonly string[], right: readonly string[]): number {
  if (left.length === 0 || right.length === 0) return Math.sign(right.length - left.length);
  for (const [index, a] of left.entries()) {
    const b = right[index];
    if (b === undefined) return 1;
    const order = compareIdentifier(a, b);
    if (order !== 0) return order;
  }
  return left.length === right.length ? 0 : -1;
}

function compareIdentifier(left: string, right: string): number {
  const numeric = [left, right].map((identifier) => /^\d+$/.test(identifier));
  if (numeric[0] && numeric[1]) return compareDigits(left, right);
  if (numeric[0] !== numeric[1]) return numeric[0] ? -1 : 1;
  return compareText(left, right);
}

/** Whole numbers of any length, written without leading zeros. */
function compareDigits(left: string, right: string): number {
  return Math.sign(left.length - right.length) || compareText(left, right);
}

function compareText(left: string, right: string): number {
  if (left === right) return 0;
  return left < right ? -1 : 1;
}
