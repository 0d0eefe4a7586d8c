import { mergeEffectOf } from '../../../shared/cards/actions.ts';
import type { Card } from '../../../shared/cards/card.ts';
import { waitsInLine } from '../../../shared/records/batch.ts';
import { isClosedTask, type TaskRecord } from '../../../shared/records/task.ts';
import type { CardService } from '../../cards/cardService.ts';
import { authorKey, respondentOf } from '../../cards/cardWriter.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { BackgroundWork } from '../backgroundWork.ts';
import type { TaskRuntime, TurnReport } from '../crewCore.ts';
import type { Witnesses } from './witnesses.ts';

/** What is read of a crewmate whose conversation is open. */
export type LiveCrewmate = Pick<TaskRuntime, 'label' | 'turn'>;

export interface WitnessHost {
  readonly tasks: Pick<TaskService, 'policiesOf'> & {
    readonly graph: Pick<TaskService['graph'], 'blockers' | 'liveWaiters'>;
  };
  readonly cards: Pick<CardService, 'about'>;
  readonly backgroundWork: BackgroundWork;
  readonly runtimeOf: (taskId: string) => LiveCrewmate | undefined;
  /** Whether the task's account is cut off, and no other goes on in its place. */
  readonly isAccountHeld: (task: TaskRecord) => boolean;
  readonly owners: WitnessOwners;
}

/** What only its own area knows of a task. */
export interface WitnessOwners {
  readonly reviewsOf: (task: TaskRecord) => { readonly open: boolean; readonly toReread: boolean };
  readonly unreadProof: (task: TaskRecord) => Witnesses['proofUnread'];
  readonly onItsWayIn: (task: TaskRecord) => { readonly delivering: boolean; readonly inLine: boolean };
  /** Left out until crewmates work on other computers. */
  readonly isOutOfReach?: (task: TaskRecord) => boolean;
  /** Words lie on the task's lane that a turn is about to serve. */
  readonly servesTurn: (task: TaskRecord) => boolean;
  /** What the captain put off of the task: until their word, or until something that comes by itself. */
  readonly putOff: (task: TaskRecord) => 'word' | 'wait' | undefined;
}

/** The report whose move is being weighed; none while somebody asks about an idle crewmate. */
export interface WeighedReport extends Pick<TurnReport, 'declared'> {
  readonly isClosingText: boolean;
  /** The turn filed follow-ups that the steerwright hasn't heard of. */
  readonly filedFollowups: boolean;
}

/** Reads afresh everything that says whose move a task is. Closed tasks cost nothing, however many there are. */
export function gatherWitnesses(host: WitnessHost, task: TaskRecord, report?: WeighedReport): Witnesses {
  const { tasks, owners } = host;
  const { shape, delivery, gate } = task;
  const runtime = host.runtimeOf(task.id);
  // What a crewmate shows in a turn reaches the captain when that has ended, and its report is weighed by then.
  const cards = host.cards.about(task.id);
  const asking = cards.filter(({ actions, ended }) => actions.length > 0 && !ended);
  const finishing = asking.some(isFinishedCard);
  const answerReady = cards.some(({ author, answering }) => author === 'crewmate' && answering);
  const waits = tasks.graph.blockers(task.id).filter((blocker) => !isClosedTask(blocker));
  const underway = waits.filter(({ status, backlogSince }) => status === 'active' && backlogSince === null);
  const putOff = owners.putOff(task);
  const reviews = owners.reviewsOf(task);
  const wayIn = owners.onItsWayIn(task);
  const finished = report?.declared.finished === true;
  const proofUnread = owners.unreadProof(task);
  const carefulUnreviewed = unreviewedHead(tasks, task);
  return {
    threadAwaitingAuthor: cards.some((card) => awaitsCrewmate(card, task.id)),
    needsSteerwright: report?.declared.needsSteerwright !== undefined,
    waitedOn: tasks.graph.liveWaiters(task.id).some((waiter) => !isOfSameProgram(task, waiter)),
    closingText: report?.isClosingText === true,
    reviewReread: reviews.toReread === true,
    ...(proofUnread && { proofUnread }),
    ...(carefulUnreviewed !== undefined && { carefulUnreviewed: { head: carefulUnreviewed } }),
    decisionCardOpen: putOff === 'word' || asking.some((card) => !isFinishedCard(card)),
    finishedCardUp: finishing,
    answerReady,
    finished,
    finishedNoCard: finished && cards.length === 0,
    captainGateOwed: gate?.kind === 'captain' && asking.length === 0 && putOff === undefined,
    filedFollowups: report?.filedFollowups === true,
    inBacklog: task.backlogSince !== null,
    waitsOnUnstarted: waits.length > underway.length,
    programPart: shape?.program_part !== undefined,
    internalStep: shape?.internal_step === true,
    moving: {
      jobsRunning: host.backgroundWork(task.id).length > 0,
      guidanceDue: owners.servesTurn(task) === true,
      checksWatched: delivery?.ciWatch !== undefined && delivery.ciWatch.head === delivery.headSha,
      deliverable: wayIn.delivering === true,
      pendingSettle: task.pendingSettle !== null,
      // Each stands until whoever ends it in its time has done so, and then the crewmate hears of it.
      timedWait: putOff === 'wait' || gate?.kind === 'at-time' || delivery?.checkBack !== undefined,
      mergeInLine: wayIn.inLine === true || waitsInLine(delivery?.queueStatus),
      waitsOnUnderway: underway.length > 0,
      accountHeld: host.isAccountHeld(task),
      outOfReach: owners.isOutOfReach?.(task) === true,
    },
    idle: {
      reviewOpen: reviews.open === true,
      // Whoever climbs the ladder reads that from the task's timeline.
      askedSteerwright: false,
      workObservable: runtime !== undefined,
    },
  };
}

/** The program itself moves what waits there for a part of it. */
function isOfSameProgram(part: TaskRecord, waiter: TaskRecord): boolean {
  return [part, waiter].every(({ shape }) => shape?.program_part) && part.parentId === waiter.parentId;
}

/** Whether the captain's words under the card wait for this task's crewmate. */
export function awaitsCrewmate(card: Card, taskId: string): boolean {
  return (
    card.awaiting === 'answer' && authorKey(respondentOf(card)) === authorKey({ actor: 'crewmate', taskId })
  );
}

function isFinishedCard({ actions }: Card): boolean {
  return actions.some((action) => mergeEffectOf(action) ?? action.effect?.kind === 'settle');
}

/** The delivered version of Careful work, unless a review judged it or a passed one was carried to it. */
function unreviewedHead(tasks: Pick<TaskService, 'policiesOf'>, task: TaskRecord): string | undefined {
  const { headSha, reviewSha, reviewCarrySha } = task.delivery ?? {};
  if (headSha === undefined || [reviewSha, reviewCarrySha].includes(headSha)) return undefined;
  return tasks.policiesOf(task).rigor.value === 'reviewed' ? headSha : undefined;
}
