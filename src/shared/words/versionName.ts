import { isAlphaVersion } from '../common/semver.ts';

/** A version as a person tells it from others: "stable 0.1.28". */
export function versionName(version: string): string {
  return `${isAlphaVersion(version) ? 'alpha' : 'stable'} ${version}`;
}
