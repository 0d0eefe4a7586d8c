import {
  cardViewHeldAccount,
  cardViewHeldComputer,
  cardViewHeldProvider,
  cardViewHeldStart,
  cardViewReworkChecks,
  cardViewWaitsForCrewmate,
  cardViewWaitsForSteerwright,
} from '../i18n/messages.ts';
import type { TaskView } from '../records/taskBoard.ts';
import type { Card } from './card.ts';

const HOLDS = {
  /** Its task has yet to start. */
  start: cardViewHeldStart,
  /** The account that it works on is cut off. */
  account: cardViewHeldAccount,
  /** The model's provider fails. */
  provider: cardViewHeldProvider,
  /** The computer that it runs on is out of reach. */
  computer: cardViewHeldComputer,
} as const;

/** What a reply under a card waits for. */
export interface ThreadWait {
  /** Who goes next; "rework" where the answer is there and its new version is being checked. */
  readonly on: 'steerwright' | 'crewmate' | 'rework';
  readonly checks?: true;
  /** What keeps them from it. */
  readonly hold?: keyof typeof HOLDS;
}

export type ThreadCard = Pick<Card, 'awaiting' | 'author' | 'answeredBy' | 'minimized' | 'sentBackAt'>;
export type ThreadTask = Pick<TaskView, 'status' | 'workPosture'>;

/** What the captain's reply waits for, read off the card and its task; nothing once its author has written. */
export function threadWait(
  { awaiting, author, answeredBy, minimized, sentBackAt }: ThreadCard,
  task?: ThreadTask,
): ThreadWait | undefined {
  if (
    awaiting === 'close-out' &&
    minimized &&
    sentBackAt !== undefined &&
    task?.workPosture?.reason === 'checks'
  )
    return { on: 'rework', checks: true };
  if (awaiting !== 'answer') return undefined;
  if (author !== 'crewmate' && answeredBy !== 'crewmate') return { on: 'steerwright' };
  const hold = task && holdOf(task);
  return { on: 'crewmate', ...(hold && { hold }) };
}

/** That the reply is saved, what holds it and who goes next, in one line. */
export function threadWaitWords({ on, hold }: ThreadWait): string {
  if (hold) return HOLDS[hold]();
  if (on === 'rework') return cardViewReworkChecks();
  return on === 'crewmate' ? cardViewWaitsForCrewmate() : cardViewWaitsForSteerwright();
}

function holdOf({ status, workPosture }: ThreadTask): ThreadWait['hold'] {
  if (status === 'open') return 'start';
  if (workPosture?.state === 'active' && workPosture.reason === 'turn') return undefined;
  if (workPosture?.atProvider) return 'provider';
  if (workPosture?.reason === 'access') return 'account';
  return workPosture?.reason === 'unobserved' ? 'computer' : undefined;
}
