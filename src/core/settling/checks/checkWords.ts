/*
 * Words the answers that crewmates get about checks, as plain text with one fact per line. A full
 * reading names the change and its head, lists the checks and the overall state, then adds how
 * earlier repairs turned out and what to do next. Shorter answers cover a merged change, a branch
 * without a pull request and a project that no code host checks. The test for a check that fails
 * on main, and the sentence about it, also serve the cards, so a change to either shows in both
 * places.
 */
import { formatDurationShort } from '../../../shared/common/duration.ts';
import {
  type CiRepair,
  isOpenCheck,
  isRedCheck,
  type MainChecks,
} from '../../../shared/records/changeChecks.ts';
import type { TaskDelivery } from '../../../shared/records/taskDelivery.ts';
import { fenceOutside } from '../../common/fenceOutside.ts';
import { describeCheckState } from '../../forge/checkStates.ts';
import { manualHoldWords, noChecksWords } from '../../wakes/checks.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import type { LocatedChange } from '../settlingCore.ts';
import { observeCheckRepair } from './checkDeclarations.ts';
import type { CheckedChange, TakenReading } from './checkReadings.ts';

/** What the crewmates' tool says of checks. */

export const PROJECT_ABSENCE_WORDS = {
  recorded:
    'Recorded: this project runs no checks, so no later version of any of its tasks needs a declaration of its own.',
  withPull:
    'Absence declaration refused: that a project runs no checks is declared at your own change, not beside pull.',
  ran: (names: readonly string[]) =>
    `Not recorded that the project runs no checks: at this version there ran ${names.join(', ')}.`,
} as const;

/** In the answer about another's change, as long as its project is known to run none. */
export const PROJECT_NO_CHECKS_WORDS =
  'This project is recorded as running no checks, so an empty list holds nothing.';

const EMPTY_LIST_WORDS =
  'An empty hosted reading alone does not establish that no checks run: they may not have registered yet. If none run at this version, say so with absentChecks and what you ran in their place.';

interface ReadingFacts {
  /** The change as sentences name it. */
  readonly name: string;
  readonly place: string;
  /** The change is somebody else's, and so is what its checks are called. */
  readonly isOthers: boolean;
  /** A wake comes once they have finished. */
  readonly isWatched: boolean;
  /**
   * Without it, no failed check is said to fail on main.
   */
  readonly mainChecks?: MainChecks | undefined;
  /** The project is recorded as running none. */
  readonly noneInProject: boolean;
  readonly repairs: CiRepair['repairs'];
  readonly now: number;
}

/** The whole answer about a change's checks. */
export function readingWords(
  { headSha, url }: Pick<CheckedChange, 'headSha' | 'url'>,
  reading: Pick<TakenReading, 'complete' | 'items' | 'overall' | 'problem'>,
  facts: ReadingFacts,
): string {
  const { items, complete, problem, overall } = reading;
  const count = items.length === 1 ? '1 check' : `${items.length} checks`;
  // An incomplete reading might say '3 checks, and not all could be read: ' and then the problem,
  // if one is known.
  const whole = complete ? count : `${count}, and not all could be read${problem ? `: ${problem}` : ''}`;
  // Changes the printed word only; the next steps are still chosen by the unchanged overall state.
  const waits = overall === 'pending' && !facts.isWatched && items.some(({ manual }) => manual);
  const checks = items.map((check) => `- ${check.name}: ${describeCheckState(check)}`);
  // Check names of somebody else's change are text from outside, so they are fenced. An empty list
  // needs no fence and adds no line.
  const isFenced = facts.isOthers && checks.length > 0;
  return [
    [facts.name, ...(url ? [url] : []), 'head', headSha].join(' '),
    `facts: ${whole}`,
    ...(isFenced ? [fenceOutside('pull-checks', facts.now, checks.join('\n'))] : checks),
    `overall: ${waits ? 'waiting to be started' : overall}`,
    ...repairWords({ ...reading, headSha }, facts.repairs),
    ...nextWords(reading, facts),
  ].join('\n');
}

const REPAIR_WORDS = { mended: 'passes now', failed: 'still fails' } as const;

function repairWords(
  reading: Parameters<typeof observeCheckRepair>[1],
  repairs: CiRepair['repairs'] = [],
): readonly string[] {
  // A repair without an outcome at this reading adds no line, since flatMap drops the empty array.
  return repairs.flatMap((repair) => {
    const outcome = observeCheckRepair(repair, reading);
    return outcome ? `Your repair of ${repair.check}: it ${REPAIR_WORDS[outcome]}.` : [];
  });
}

/** The task's pull request is in. */
export function mergedWords({ forge }: LocatedChange, delivery: TaskDelivery | null | undefined): string {
  const { prNumber: number, prUrl, headSha } = delivery ?? {};
  const label = forge.label({ number });
  // A missing head or address is left out of the line, so that 'undefined' is never printed for
  // it.
  const head = headSha === undefined ? [] : ['head', headSha];
  return [
    [`PR ${label}`, ...(prUrl ? [prUrl] : []), ...head].join(' '),
    `facts: merged on ${forge.place}`,
    'overall: merged',
  ].join('\n');
}

export function noChangeWords({ forge, branch }: LocatedChange): string {
  return `${branch} has no open pull request on ${forge.place}, so there are no checks to read. Push your branch and open it with open_change.`;
}

/** For a task whose change no code host checks. */
export function uncheckedWords(
  { tasks, repoOf }: Pick<SettleServiceHost, 'repoOf' | 'tasks'>,
  taskId: string,
  located: string,
): string {
  const task = tasks.get(taskId);
  const repo = task && repoOf(task);
  // Holds only for a plain git host whose delivery isn't local-only. Everything else, an unknown
  // task included, gets the sentence that the caller passed in.
  const isPlainGit =
    task && repo?.host?.kind === 'git' && tasks.policiesOf(task).delivery.value !== 'local-only';
  return isPlainGit && repo.host ? noChecksWords(repo.host.name) : located;
}

/** What the default branch's own run of a check says of the change's. */
export function failsOnMainSentence({ sha, at }: Pick<MainChecks, 'at' | 'sha'>, now: number): string {
  // Read at minute 0 and told at minute 5, it says 'read 5m ago', with the sha cut to seven
  // characters.
  const age = formatDurationShort(now - at);
  return `Main's newest run of this check failed too, at ${sha.slice(0, 7)}, read ${age} ago, so the failure is outside this change; the app watches main's run of it.`;
}

function nextWords(
  { items, overall }: Pick<TakenReading, 'items' | 'overall'>,
  { isOthers, isWatched, mainChecks, noneInProject, now }: ReadingFacts,
): readonly string[] {
  // A manual check that has already ended needs nobody to start it, so only open ones are named.
  const manual = items.filter((check) => check.manual && isOpenCheck(check)).map(({ name }) => name);
  // Somebody else's manual checks are not this crewmate's to start, so nothing is said of them.
  const waiting = manual.length > 0 && !isOthers ? [manualHoldWords(manual)] : [];
  const red = items.filter(isRedCheck);
  // A failed check goes before everything else: even on a watched change, the crewmate is sent to
  // the logs and not told to end its turn.
  if (red.length > 0) {
    const onMain = red.filter(({ name }) => failsOnMain(mainChecks, name));
    const outside = mainChecks
      ? onMain.map(({ name }) => `${name}: ${failsOnMainSentence(mainChecks, now)}`)
      : [];
    return [
      ...outside,
      'Read the log of each failed check and say in a diagnosis whose fault it is.',
      ...waiting,
    ];
  }
  // An empty list counts as an answer only if the project is recorded as running no checks or the
  // overall state is green. Otherwise the crewmate is asked to declare the absence.
  if (items.length === 0) {
    if (noneInProject) return [PROJECT_NO_CHECKS_WORDS];
    return overall === 'green' ? [] : [EMPTY_LIST_WORDS];
  }
  // Reached only with at least one check and none of them red.
  return isWatched ? ['The app wakes you once they have finished: end your turn.', ...waiting] : waiting;
}

/**
 * Names must match exactly, and main's run must itself be red. Without a reading of main the
 * answer is false.
 */
export function failsOnMain(main: MainChecks | undefined, name: string): boolean {
  return main?.items.some((check) => check.name === name && isRedCheck(check)) ?? false;
}
