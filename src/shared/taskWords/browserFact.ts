import { canOpenAgain, type TaskBrowserFact, type TaskBrowserHandle } from '../browser/taskBrowser.ts';
import {
  taskBrowserCardsStopped,
  taskBrowserCrewmateDrives,
  taskBrowserNobodyDrives,
  taskBrowserStarting,
  taskBrowserStoppedByCrewmate,
  taskBrowserStoppedByYou,
  taskBrowserStoppedClosed,
  taskBrowserStoppedGone,
  taskBrowserStoppedIdle,
  taskBrowserStoppedQuit,
  taskBrowserTaking,
  taskBrowserWaits,
  taskBrowserYouDrive,
} from '../i18n/messages.ts';
import type { TaskDetail } from '../records/taskDetail.ts';

export type BrowserDriver = 'crewmate' | 'nobody' | 'waiting' | 'taking' | 'captain';

const DRIVER_WORDS: Readonly<Record<BrowserDriver, () => string>> = {
  crewmate: taskBrowserCrewmateDrives,
  nobody: taskBrowserNobodyDrives,
  waiting: taskBrowserWaits,
  taking: taskBrowserTaking,
  captain: taskBrowserYouDrive,
};

const STOP_WORDS: Readonly<Record<Extract<TaskBrowserFact, { state: 'stopped' }>['stopped'], () => string>> =
  {
    captain: taskBrowserStoppedByYou,
    crewmate: taskBrowserStoppedByCrewmate,
    idle: taskBrowserStoppedIdle,
    gone: taskBrowserStoppedGone,
    'task-closed': taskBrowserStoppedClosed,
  };

/** Who drives an open browser; its crewmate only while its turn runs. */
export function driverOf({ control }: { readonly control?: BrowserDriver | undefined }, isInTurn: boolean) {
  return control ?? (isInTurn ? 'crewmate' : 'nobody');
}

/** What a task's record says of its browser: where it is, and who drives it, why it stopped, or that it is on its way. */
export interface BrowserLine {
  readonly site: string;
  readonly words: string;
  /** Only while it is open. */
  readonly driver?: BrowserDriver;
}

export function browserLine(fact: TaskBrowserFact, isInTurn: boolean): BrowserLine {
  const { site } = fact;
  if (fact.state === 'stopped') {
    if (fact.starting) return { site, words: taskBrowserStarting() };
    return { site, words: fact.quit ? taskBrowserStoppedQuit() : STOP_WORDS[fact.stopped]() };
  }
  const driver = driverOf(fact, isInTurn);
  return { site, driver, words: DRIVER_WORDS[driver]() };
}

/** How the browser that a card is about stands to the one that its task has. */
export type BrowserStanding = 'same' | 'replaced' | 'restarted';

export function attachmentStanding(
  { session, generation }: TaskBrowserHandle,
  fact: TaskBrowserFact | undefined,
): BrowserStanding {
  if (session !== fact?.session) return 'restarted';
  return generation === fact.generation ? 'same' : 'replaced';
}

/** What a card says of the browser that it is about. */
export function attachmentLine(
  handle: TaskBrowserHandle,
  fact: TaskBrowserFact | undefined,
  isInTurn: boolean,
): string {
  // A browser that was open as the app quit is of an earlier run, and says better why it is gone.
  const isQuit = fact?.state === 'stopped' && fact.quit === true && fact.generation === handle.generation;
  if (!fact || (attachmentStanding(handle, fact) !== 'same' && !isQuit)) return taskBrowserCardsStopped();
  const { site, words } = browserLine(fact, isInTurn);
  return site === '' ? words : `${site} · ${words}`;
}

/** Whether a press on a card's door opens the stopped browser again. */
export function pressReopens(
  detail: Pick<TaskDetail, 'browser' | 'status'> | null | undefined,
  isOff: boolean,
): boolean {
  const isLive = detail?.status === 'open' || detail?.status === 'active';
  const browser = detail?.browser;
  const isStarting = browser?.state === 'stopped' && browser.starting === true;
  return isLive && !isOff && browser !== undefined && canOpenAgain(browser) && !isStarting;
}
