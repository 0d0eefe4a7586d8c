const RELEASE = /^\d+\.\d+\.\d+(?:-alpha(?:\.\d+)*)?$/;

/** A release's version as Debian orders it: behind "~" comes what is older than the version without it. */
export function debianVersion(version: string): string {
  if (!RELEASE.test(version)) throw new Error(`"${version}" is neither a stable nor an alpha version.`);
  return version.replace('-', '~');
}
