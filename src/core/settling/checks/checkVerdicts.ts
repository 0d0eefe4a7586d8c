/*
 * Renders the HTML that a card shows for a change's failed checks, or an empty string when there
 * is nothing to say. Whatever was read at another head is dropped first; then each red check is
 * paired with its crewmate's verdict and with main's run of the same name. The verdict picks the
 * words of the row, and main's run adds a paragraph below them.
 */
import { escapeCardText } from '../../../shared/cards/text.ts';
import { hookClass } from '../../../shared/codeNames.ts';
import { type PlainMessageName, said, saidMark } from '../../../shared/i18n/said.ts';
import { isRedCheck, type MainChecks } from '../../../shared/records/changeChecks.ts';
import type { TaskDelivery } from '../../../shared/records/taskDelivery.ts';
import { failsOnMain, failsOnMainSentence } from './checkWords.ts';

/** Whose fault a failed check is, by what its crewmate called it. */
export const CHECK_VERDICT_WORDS: Readonly<Record<string, PlainMessageName>> = {
  'own-regression': 'mergeCheckOwnRegression',
  'baseline-blocked': 'mergeCheckBaselineBlocked',
  flake: 'mergeCheckFlake',
  infrastructure: 'mergeCheckInfrastructure',
};
export const CHECK_FAILS_ON_MAIN_WORDS = 'mergeCheckFailsOnMain';
export const CHECK_VERDICT_MISSING = 'mergeCheckNoVerdict';
const OTHER_VERDICT = 'mergeCheckOtherVerdict';

/** What a card says of each failed check: its crewmate's verdict, else what the default branch shows. */
export function checkVerdicts(delivery: TaskDelivery | null | undefined, now: number): string {
  const { ci, checks, mainChecks, ciRepair, headSha } = delivery ?? {};
  if (ci !== 'red' || checks === undefined || checks.headSha !== headSha) return '';
  // Only what was read beside this very version says anything of it.
  const main = mainChecks?.beside === headSha ? mainChecks : undefined;
  const diagnoses = ciRepair?.diagnoses?.filter((one) => one.headSha === headSha) ?? [];
  const rows = checks.items.filter(isRedCheck).map(({ name }) => {
    // The last diagnosis in the list wins, so a repeated verdict on one check replaces the earlier
    // one.
    const verdict = diagnoses.findLast(({ check }) => check === name);
    const outside = main && failsOnMain(main, name) ? outsideNote(name, main, now) : '';
    return `<li><strong>${escapeCardText(name)}</strong> ${rowWords(verdict?.classification, outside !== '')}${outside}</li>`;
  });
  if (rows.length === 0) return '';
  return `${saidMark(said('mergeChecksFailed'), 'h3')}<ul>${rows.join('')}</ul>`;
}

/**
 * A verdict goes before what main shows: main's failure picks the words only where no verdict was
 * given.
 */
function rowWords(classification: string | undefined, isOnMain: boolean): string {
  if (classification === undefined) {
    return saidMark(said(isOnMain ? CHECK_FAILS_ON_MAIN_WORDS : CHECK_VERDICT_MISSING));
  }
  // The own-property test keeps a classification such as 'toString' from finding an inherited
  // member. An unlisted one, such as 'solar', is quoted in the general phrase.
  const known = Object.hasOwn(CHECK_VERDICT_WORDS, classification) && CHECK_VERDICT_WORDS[classification];
  return saidMark(known ? said(known) : said(OTHER_VERDICT, { verdict: classification }));
}

function outsideNote(name: string, main: MainChecks, now: number): string {
  const words = escapeCardText(failsOnMainSentence(main, now));
  return `<p class="${hookClass('check-outside')}" data-check-outside="${escapeCardText(name)}">${words}</p>`;
}
