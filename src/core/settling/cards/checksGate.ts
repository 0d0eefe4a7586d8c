/*
 * Decides whether the checks of one version stand in the way of offering its merge. The rules run
 * from the most basic doubt to the mildest, and the first that applies gives the refusal: no
 * reading of this version, unexplained failures, running checks, checks waiting for a manual
 * start, then an incomplete or empty list. Undefined means that nothing about the checks holds the
 * card.
 */
import {
  type ChangeCheck,
  type CheckReading,
  isOpenCheck,
  isRedCheck,
} from '../../../shared/records/changeChecks.ts';
import { overridePasses } from '../../../shared/records/holdOverride.ts';
import type { TaskDelivery } from '../../../shared/records/taskDelivery.ts';
import { manualHoldWords } from '../../wakes/checks.ts';

/** Why a card may not offer its merge yet. */
export interface ChecksRefusal {
  readonly text: string;
  /** The checks end by themselves, and the crewmate is woken then. */
  readonly running: boolean;
  /** It is worth keeping on the task's record: somebody has to do something. */
  readonly kept: boolean;
}

/**
 * Whether a card may offer the merge of a version. Failures that the crewmate has explained go to the captain, who may
 * merge all the same.
 */
export function checksRefusal(
  head: string,
  delivery: TaskDelivery | null | undefined,
  noneInProject: boolean,
): ChecksRefusal | undefined {
  const reading = delivery?.checks;
  // Comes before the reading is looked at, so an override that passes for this version lets the
  // card through even where its checks were never read.
  if (overridePasses(delivery, 'checks', head)) return undefined;
  // A reading counts for exactly one version: after a push from A to B, the results of A say
  // nothing about B.
  if (reading === undefined || reading.headSha !== head) {
    const text = `they have not been read at ${head} yet. Call check_change, then show the card again.`;
    return { text: refused(text), running: false, kept: false };
  }
  const { items } = reading;
  const explained = explainedAt(head, delivery);
  const red = items.filter(isRedCheck);
  // With "lint" and "test" red and a diagnosis for "lint" at this head, "test" alone is named;
  // once both are explained, the red checks no longer hold the card.
  const unexplained = red.filter(({ name }) => !explained.has(name));
  if (unexplained.length > 0) {
    const text = `failed: ${names(unexplained)}. Say of each whose fault it is with check_change diagnosis, and mend what your change broke. A failure that is not yours goes to the captain with its diagnosis, whose button then says "Merge anyway".`;
    return { text: refused(text), running: false, kept: true };
  }
  const open = items.filter(isOpenCheck);
  const running = open.filter(({ manual }) => !manual);
  // Running checks go before manual ones, since they end by themselves and nobody has to act yet.
  if (running.length > 0) return { text: refused(`running: ${names(running)}.`), running: true, kept: false };
  if (open.length > 0) {
    return {
      text: refused(`waiting to be started. ${manualHoldWords(open.map(({ name }) => name))}`),
      running: false,
      kept: true,
    };
  }
  return unlisted(reading, noneInProject);
}

function unlisted(reading: CheckReading, noneInProject: boolean): ChecksRefusal | undefined {
  // A reading that doesn't say whether it is complete counts as complete.
  const { items, complete = true, problem, absenceDeclared } = reading;
  // Must precede the test for an empty list, because an incomplete list with no items doesn't show
  // that there are none.
  if (!complete) {
    const why = problem ? `: ${problem}` : '.';
    return {
      text: refused(`not all listed${why} Read them again with check_change.`),
      running: false,
      kept: false,
    };
  }
  if (items.length > 0 || absenceDeclared || noneInProject) return undefined;
  const text = 'none at this version. Where none will run, declare it with check_change absentChecks.';
  return { text: refused(text), running: false, kept: false };
}

function explainedAt(head: string, delivery: TaskDelivery | null | undefined): ReadonlySet<string> {
  const diagnoses = delivery?.ciRepair?.diagnoses ?? [];
  // A diagnosis made at another version is dropped, so a push means that failures have to be
  // explained again.
  return new Set(diagnoses.flatMap(({ headSha, check }) => (headSha === head ? check : [])));
}

function refused(state: string): string {
  return `Card refused: the checks read ${state}`;
}

function names(checks: readonly Pick<ChangeCheck, 'name'>[]): string {
  return checks.map(({ name }) => name).join(', ');
}
