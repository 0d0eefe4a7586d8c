/*
 * Turns the status of an update, together with presses that still wait or have failed, into the
 * single step that the settings show: a line of words, one or two buttons and details such as a
 * version, a command or a percentage. Three stages are asked in turn, and the first that answers
 * wins: work under way, then an offer, then rest. Small helpers word the sentences and buttons,
 * and the line is joined from those that are not empty. Nothing is stored between calls, and the
 * clock comes in with the presses. Some problems are recognised by comparing their text with a
 * message, so both must be worded in the same language.
 */
import {
  updateActionCheck,
  updateActionChecking,
  updateActionCopy,
  updateActionDownloading,
  updateActionInstall,
  updateActionInstalling,
  updateActionLater,
  updateActionReleases,
  updateActionRestart,
  updateActionRetry,
  updateActionSaving,
  updateActionUpdate,
  updateActionUpdating,
  updateAsksPassword,
  updateAvailable,
  updateCheckedAgo,
  updateCheckedNow,
  updateCheckFailed,
  updateChecking,
  updateCommand,
  updateDownloading,
  updateReady,
  updateRestarts,
  updateResuming,
  updateSaving,
  updateSourceAhead,
  updateSourceAvailable,
  updateSourceEdited,
  updateSourceStillAvailable,
  updateStaged,
  updateStillAvailable,
  updateUnknownInstallation,
  updateUpdating,
} from '../../../../shared/i18n/messages.ts';
import type { UpdateStatus } from '../../../../shared/records/update.ts';
import { feedRelativeAge } from '../../../../shared/words/relativeAge.ts';
import type { UpdatePressProblem } from '../../state/updateSlice.ts';

/**
 * Four labels, Install, Update, Restart and Retry, all send 'install'; the label alone tells them
 * apart.
 */
export type UpdateAction = 'check' | 'install' | 'later' | 'release' | 'copy';

export interface UpdateButton {
  /** Absent while it only tells what happens. */
  readonly action?: UpdateAction;
  readonly label: string;
  readonly disabled?: boolean;
}

/** What the window says of an update, and offers. */
export interface UpdateStep {
  /**
   * Left out for saving, installing, restarting, resuming and resting steps, and also for an offer
   * that can be installed directly, unless the last check failed.
   */
  readonly state?: 'available' | 'command' | 'downloading' | 'unknown' | 'blocked';
  readonly line: string;
  readonly problem?: boolean;
  /** What is offered; it leads to the page that tells of it. */
  readonly version?: string;
  readonly percent?: number;
  readonly command?: string;
  /** The titles of the tasks that the update waits for. */
  readonly waiting?: readonly string[];
  readonly primary: UpdateButton;
  readonly secondary?: UpdateButton;
}

/**
 * What the status does not know: presses whose answers are pending, the problem of a press, and
 * the present time for wording the age of the last check.
 */
export interface UpdatePresses {
  /** A press of "Check for updates" is not answered yet. */
  readonly checking: boolean;
  /** A press that installs is not answered yet. */
  readonly busy: boolean;
  readonly problem: UpdatePressProblem | null;
  readonly now: number;
}

/** An update that has begun shows, whatever else was pressed. */
export function updateStep(status: UpdateStatus | null, presses: UpdatePresses): UpdateStep | undefined {
  // Without a status there is nothing to tell, not even a check button.
  if (!status) return undefined;
  return underWay(status) ?? offeredStep(status, presses) ?? restingStep(status, presses);
}

/**
 * Answers only for work that has begun, and returns undefined to pass the question on. The order
 * of the tests matters: 'installing' with tasks being saved must come before plain 'installing',
 * which would otherwise hide the waiting tasks and the "later" button.
 */
function underWay({
  phase,
  latestVersion,
  percent = 0,
  work,
  problem,
}: UpdateStatus): UpdateStep | undefined {
  // A missing percent counts as 0. The button has a label but no action, so it only reports.
  if (phase === 'downloading') {
    return {
      state: 'downloading',
      line: updateDownloading({ version: latestVersion ?? '' }),
      percent,
      primary: { label: updateActionDownloading() },
    };
  }
  if (phase === 'installing' && work?.state === 'saving') {
    return {
      line: updateSaving(),
      waiting: work.tasks,
      primary: { label: updateActionSaving() },
      secondary: { action: 'later', label: updateActionLater() },
    };
  }
  if (phase === 'installing') return { line: updateUpdating(), primary: { label: updateActionUpdating() } };
  const restart: UpdateButton = { action: 'install', label: updateActionRestart() };
  // Tested before 'ready', so that this problem is told instead of the plain ready line. Both
  // offer the same restart.
  if (problem === updateStaged()) return { line: problem, problem: true, primary: restart };
  if (phase === 'ready') return { line: updateReady(), primary: restart };
  // Tasks that resume hold the step until they are done; the check button stays visible but
  // disabled.
  if (work?.state !== 'resuming') return undefined;
  return {
    line: updateResuming({ count: work.tasks.length }),
    primary: { action: 'check', label: updateActionCheck(), disabled: true },
  };
}

/**
 * Builds the step for an offered version. A problem of a press outranks one in the status, and
 * each case below returns, so the later ones can count on there being no problem.
 */
function offeredStep(status: UpdateStatus, presses: UpdatePresses): UpdateStep | undefined {
  const { updateAvailable: isOffered, latestVersion: version, install, upgradeCommand, source } = status;
  if (!isOffered || version === null) return undefined;
  const problem = presses.problem?.words ?? status.problem;
  // Blocked means that no way forward is left: no install, no command and no source. A failed
  // check is exempt, since it says nothing against the offer itself.
  if (problem !== undefined && problem !== updateCheckFailed() && !install && !upgradeCommand && !source) {
    return blocked('blocked', problem);
  }
  // Shared by the cases below. While an installing press waits for its answer, the primary button
  // loses its action, so it cannot be sent twice.
  const offer = {
    version,
    secondary: checkButton(presses),
    primary: presses.busy ? { label: updateActionInstalling() } : installButton(status),
  };
  // When a password is asked for, the sentence on restarting is left out; the password sentence
  // takes its place further down.
  const restarts = install?.restarts && !install.asksPassword ? updateRestarts() : '';
  if (problem === updateCheckFailed()) {
    const line = said(problem, stillWords(status, version), restarts);
    return { state: 'available', ...offer, line, problem: true };
  }
  if (problem !== undefined) {
    const line = said(problem, stillWords(status, version));
    const retry: UpdateButton = { action: 'install', label: updateActionRetry() };
    // Only an explicit installs: false rules out the retry. A problem from the status alone leaves
    // presses.problem null, so the comparison is undefined !== false and Retry is offered.
    // Otherwise the primary button of the offer stays.
    const isRetried = install && !presses.busy && presses.problem?.installs !== false;
    return { ...offer, line, problem: true, ...(isRetried && { primary: retry }) };
  }
  const found = said(offerWords(status, version), checkedWords(status, presses.now));
  if (install) {
    return { ...offer, line: said(found, install.asksPassword ? updateAsksPassword() : restarts) };
  }
  if (upgradeCommand !== undefined) {
    return { state: 'command', ...offer, line: said(found, updateCommand()), command: upgradeCommand };
  }
  // Neither install nor command, so the user can only look again. The offer is not spread in here,
  // because its secondary button would be a second check button.
  return {
    state: 'available',
    line: said(found, heldWords(status)),
    version,
    primary: checkButton(presses),
  };
}

/** Nothing is offered: what the last look found, or why there was none. */
function restingStep(status: UpdateStatus, presses: UpdatePresses): UpdateStep {
  const { notice = '', problem } = status;
  // Comes before the checking test, so a check under way does not hide that the installation is
  // unknown.
  if (problem === updateUnknownInstallation()) return blocked('unknown', problem);
  if (presses.checking || status.phase === 'checking') {
    return { line: updateChecking(), primary: { label: updateActionChecking() } };
  }
  const primary = checkButton(presses);
  // As with an offer, the words of the latest press come before the problem in the status.
  const failed = presses.problem?.words ?? problem;
  if (failed !== undefined) return { line: failed, problem: true, primary };
  return { line: said(notice, checkedWords(status, presses.now)), primary };
}

function blocked(state: 'blocked' | 'unknown', line: string): UpdateStep {
  return { state, line, problem: true, primary: { action: 'release', label: updateActionReleases() } };
}

/**
 * Picks the strongest way that the status allows: install, else copy the command, else just check
 * again.
 */
function installButton({ install, upgradeCommand }: UpdateStatus): UpdateButton {
  if (install) {
    return { action: 'install', label: install.asksPassword ? updateActionInstall() : updateActionUpdate() };
  }
  return upgradeCommand === undefined
    ? { action: 'check', label: updateActionCheck() }
    : { action: 'copy', label: updateActionCopy() };
}

/**
 * Waiting for a check changes the label; waiting for an install disables the button.
 */
function checkButton({ checking, busy }: UpdatePresses): UpdateButton {
  const label = checking ? updateActionChecking() : updateActionCheck();
  return { action: 'check', label, ...(busy && { disabled: true }) };
}

function offerWords({ source }: UpdateStatus, version: string): string {
  if (!source) return updateAvailable({ version });
  return updateSourceAvailable({ branch: source.branch, count: source.behind, commit: version });
}

function stillWords({ source }: UpdateStatus, version: string): string {
  if (!source) return updateStillAvailable({ version });
  return updateSourceStillAvailable({ branch: source.branch, count: source.behind, commit: version });
}

/**
 * Tells why a source is held back, or returns '' for said to drop.
 */
function heldWords({ source }: UpdateStatus): string {
  if (source?.held === 'edited') return updateSourceEdited();
  return source?.held === 'ahead' ? updateSourceAhead({ branch: source.branch }) : '';
}

function checkedWords({ checkedAt }: UpdateStatus, now: number): string {
  if (checkedAt === undefined) return '';
  const age = feedRelativeAge(checkedAt, now);
  // The age 'now' needs a sentence of its own, as it does not fit one that counts back in time.
  return age === 'now' ? updateCheckedNow() : updateCheckedAgo({ age });
}

/**
 * Callers pass '' for a sentence that does not apply: said('A.', '', 'B.') gives 'A. B.' with no
 * double space.
 */
function said(...sentences: readonly string[]): string {
  return sentences.filter((sentence) => sentence !== '').join(' ');
}
