// Waits for the list of computers.

import { compareSemver } from '../common/semver.ts';
import { inLanguage, SOURCE_LANGUAGE } from '../i18n/language.ts';
import { HERE } from '../words/deviceWords.ts';

/** Why work on a computer waits, for a model: English whatever language the person reads. */
export function servedAwayWord(connecting: boolean, updating: boolean): string {
  if (updating) return 'updating';
  return connecting ? 'connecting' : 'out of reach';
}

/** Which version a device's app has, beside this computer's own; served to a model. */
export function appVersionLine(
  device: { readonly isPhone: boolean },
  itsVersion: string | undefined,
  versionHere: string,
): string {
  if (device.isPhone) {
    return itsVersion ? `Its app has version ${itsVersion}.` : 'Its app did not say its version.';
  }
  if (!itsVersion) return 'Its app has an older Ambrovex, too old to say its version.';
  const here = inLanguage(SOURCE_LANGUAGE, HERE.this);
  const order = itsVersion === versionHere ? 0 : compareSemver(itsVersion, versionHere);
  if (order === null) return `Its app has Ambrovex ${itsVersion}.`;
  if (order === 0) return `Its app has Ambrovex ${itsVersion}, as ${here} does.`;
  return `Its app has Ambrovex ${itsVersion}, ${order < 0 ? 'older' : 'newer'} than ${here}'s.`;
}
