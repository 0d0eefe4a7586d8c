/*
 * Turns a due rung into its effect: it steers the crewmate, queues a wake for the steerwright or
 * raises the captain's stall card. That effect and the call of climbed run in callbacks, so that
 * the step up belongs to the same write as its recorded reason. The words are put together
 * beforehand from the task's gate, its cards and its last problem or outcome. The card's buttons
 * lead back into the same class: one steers the crewmate and restarts the idle clock, the other
 * asks for the task's discard. Once a task is off the last rung, its card is taken down again.
 */
import type { Card } from '../../../shared/cards/card.ts';
import { excerptFenced } from '../../../shared/outsideWords.ts';
import { isClosedTask, type TaskRecord, taskHandle } from '../../../shared/records/task.ts';
import type { ClickOwner } from '../../cards/cardClick.ts';
import type { CardService } from '../../cards/cardService.ts';
import type { HostCard } from '../../cards/hostCard.ts';
import { CardChoiceUnavailableError } from '../../cards/press.ts';
import type { DecisionStore } from '../../storage/decisionStore.ts';
import type { InboxStore } from '../../storage/inbox/inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from '../../storage/inbox/recipients.ts';
import { toldToAgents } from '../../tasks/readerWords.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import { idleNudge, idleOwedWake, idleStallWake, type LastWords } from '../../wakes/idle.ts';
import type { TypedWake } from '../../wakes/wake.ts';
import {
  type CrewSteering,
  type SettlingForCrew,
  type SteerSource,
  SUPERVISOR_STEER,
  type TaskRuntime,
} from '../crewCore.ts';
import { awaitsCrewmate } from '../reports/gatherWitnesses.ts';
import { deliverableOf } from '../starting/workShape.ts';
import { stallCard, stallCardId } from './ladderCard.ts';
import { asServed } from './ladderNews.ts';
import { isStalled } from './ladderRungs.ts';

/** The most characters of a crewmate's last words that a wake or a card repeats. */
const LAST_WORDS_LIMIT = 600;

export interface LadderActsHost {
  readonly now: () => number;
  readonly tasks: Pick<TaskService, 'get' | 'graph' | 'turns'>;
  readonly cards: Pick<CardService, 'about' | 'has' | 'hostCards'>;
  readonly inbox: Pick<InboxStore, 'enqueueWake'>;
  readonly decisions: Pick<DecisionStore, 'recordSupervision'>;
  readonly steer: Pick<CrewSteering, 'keep'>;
  readonly settling: () => Pick<SettlingForCrew, 'requestDiscard'>;
  readonly runtimeOf: (taskId: string) => TaskRuntime | undefined;
}

/** Why the steerwright is the one to move, where it isn't that its crewmate merely sits idle. */
export interface WakeReason {
  /** The task waits on the captain, who has no card of it. */
  readonly owed?: true;
  /** What the crewmate asked of the steerwright. */
  readonly asked?: string;
}

/** What each rung of the idle ladder does, in one write with its reason and with where the task then stands. */
export class LadderActs {
  readonly #host: LadderActsHost;

  constructor(host: LadderActsHost) {
    this.#host = host;
  }

  nudge(task: TaskRecord, rung: number): void {
    const { decisions, steer, tasks } = this.#host;
    const wake = this.#nudgeFor(task);
    const summary = 'nothing moves the task, and its crewmate is the one to go on.';
    // Filled inside the callback and called after it: the steer is kept within the write, and
    // handed over once recordSupervision has returned.
    let handOver: ReturnType<CrewSteering['keep']> | undefined;
    decisions.recordSupervision(
      { taskId: task.id, rule: 'idle-nudge', verdict: 'routine', summary, wake: asServed(wake) },
      () => {
        handOver = steer.keep(task.id, wake, SUPERVISOR_STEER);
        // A nudge passes recoveryCount on unchanged, since that number counts the steerwright's
        // wakes alone.
        tasks.turns.climbed(task.id, rung, task.recoveryCount);
      },
    );
    void handOver?.(true);
  }

  wake(task: TaskRecord, rung: number, now: number, { owed, asked }: WakeReason): void {
    const { decisions, inbox, tasks } = this.#host;
    const { id, title, gate, recoveryCount, idleSince } = task;
    // With a recoveryCount of 0 this is wake 1, recorded as 'idle-wake'. With 1 it is wake 2,
    // recorded as 'idle-repeat', as is each later one.
    const wakes = recoveryCount + 1;
    // Without an idleSince the idle time comes out as 0.
    const about = { task: { id, title }, idleMs: now - (idleSince ?? now), wakes };
    const told = (words: string) => toldToAgents(task, words, now);
    // A wake for an owed card carries the gate's reason at most. What the crewmate said, was told
    // or asked goes only into the stall wake.
    const wake = owed
      ? idleOwedWake({ ...about, ...(gate?.reason !== undefined && { reason: told(gate.reason) }) })
      : idleStallWake({
          ...about,
          ...this.#standOf(task, told),
          ...(asked !== undefined && { asked: told(asked) }),
        });
    const rule = wakes === 1 ? 'idle-wake' : 'idle-repeat';
    const summary = owed
      ? 'the task waits on the captain, who has no card of it.'
      : 'nothing moves the task.';
    decisions.recordSupervision(
      { taskId: id, rule, verdict: 'captain', summary, wake: asServed(wake) },
      () => {
        inbox.enqueueWake(STEERWRIGHT_RECIPIENT, wake, 'agent', id);
        tasks.turns.climbed(id, rung, wakes);
      },
    );
  }

  raiseCard(task: TaskRecord, rung: number): void {
    const { cards, decisions, tasks } = this.#host;
    const { id, recoveryCount } = task;
    const summary = 'neither its crewmate nor the steerwright has set the task going.';
    // The decision and the climb run in the callback of raiseHostCard, so the rung is tied to the
    // raising of the card. As this is the ladder's last rung, isStalled holds from then on and the
    // clock passes stop climbing.
    cards.hostCards.raiseHostCard(this.card(task), () =>
      decisions.recordSupervision({ taskId: id, rule: 'idle-card', verdict: 'captain', summary }, () =>
        tasks.turns.climbed(id, rung, recoveryCount),
      ),
    );
  }

  /** The task's stall card, as it would be raised now. */
  card(task: TaskRecord): HostCard {
    const last = this.#lastWords(task);
    return stallCard(
      task,
      { now: this.#host.now(), last },
      { nudge: this.#pressNudge, stop: this.#pressStop },
    );
  }

  /** Takes the stall card down once the task moves again. */
  follow(taskId: string): void {
    const { tasks, cards } = this.#host;
    // This runs for every task that changed, so those without a stall card leave before their
    // record is read.
    if (!cards.has(stallCardId(taskId))) return;
    const task = tasks.get(taskId);
    // A closed task, or one that tasks no longer finds, doesn't count as moving, and its card
    // isn't withdrawn here.
    if (task && !isClosedTask(task) && !isStalled(task)) {
      cards.hostCards.withdrawHostCard(stallCardId(taskId), 'the task moves again');
    }
  }

  /**
   * An arrow function in a field keeps its `this` when card hands it over as a plain callback. The
   * same holds for the stop button.
   */
  readonly #pressNudge: ClickOwner = ({ card: { id: cardId, taskId = '' } }) => {
    const { tasks, steer, now } = this.#host;
    const source: SteerSource = { actor: 'captain', via: 'card', decision: null, cardId };
    let handOver: ReturnType<CrewSteering['keep']> | undefined;
    return {
      alongside: () => {
        // Read at the press, because the card may have been up for long and the nudge should fit
        // the task as it now stands.
        const task = tasks.get(taskId);
        if (task === undefined) return;
        handOver = steer.keep(taskId, this.#nudgeFor(task), source);
        // The idle time counts from the press, which gives the crewmate a full wait before the
        // ladder looks at it again.
        tasks.turns.restartIdle(taskId, now());
      },
      // Awaits the hand-over. If the task was gone, nothing was kept and this does nothing.
      afterwards: async () => void (await handOver?.(true)),
    };
  };

  readonly #pressStop: ClickOwner = ({ card: { taskId = '' } }) => {
    const { tasks } = this.#host;
    const task = tasks.get(taskId);
    // Asked before any effect is returned, so a task that its parts hold back is refused with
    // their text and no discard is requested.
    const refusal = task && tasks.graph.partsRefusal(task);
    if (refusal) throw new CardChoiceUnavailableError(refusal.text);
    return { afterwards: async () => void (await this.#host.settling().requestDiscard(taskId)) };
  };

  /**
   * Serves both the first rung and the card's button, so the crewmate gets the same kind of nudge
   * from either. Apart from thread, a fact that doesn't apply is left out and not sent as false.
   */
  #nudgeFor(task: TaskRecord): TypedWake {
    const { shape } = task;
    const cards = this.#host.cards.about(task.id);
    return idleNudge({
      thread: cards.some((card) => awaitsCrewmate(card, task.id)),
      ...noteAmong(cards),
      ...((shape?.internal_step || shape?.program_part) && { step: true }),
      ...(deliverableOf(task) === 'answer' && { answer: true }),
    });
  }

  /** Of a crewmate whose conversation isn't open, nothing is claimed of what it was told and said. */
  #standOf(task: TaskRecord, told: (words: string) => string) {
    const { id, idleSince } = task;
    const cards = this.#host.cards.about(id);
    const crewmate = this.#host.runtimeOf(id)?.label;
    const last = this.#lastWords(task);
    const { note } = noteAmong(cards);
    return {
      key: taskHandle(task),
      thread: cards.some((card) => awaitsCrewmate(card, id)),
      nudged: crewmate !== undefined && this.#host.tasks.turns.steeredAfter(id, idleSince ?? 0),
      ...(note && { note: { ...note, title: told(note.title) } }),
      ...(crewmate !== undefined && { crewmate, ...(last && { last }) }),
    };
  }

  /**
   * A problem since the task went idle goes before the outcome, and `what` tells the two apart, so
   * that the card can choose its lead. When neither leaves any text, the result is undefined and
   * the wake or card quotes nothing.
   */
  #lastWords(task: TaskRecord): LastWords | undefined {
    const problem = this.#host.tasks.turns.lastProblem(task.id, task.idleSince ?? 0);
    const text = excerptFenced(problem ?? task.outcome ?? '', LAST_WORDS_LIMIT);
    return text === '' ? undefined : { what: problem === undefined ? 'report' : 'problem', text };
  }
}

/** The crewmate's newest card that asks the captain nothing. */
function noteAmong(cards: readonly Card[]): {
  readonly note?: { readonly id: string; readonly title: string };
} {
  // The last match is the newest only while the list runs from the oldest card to the newest. A
  // card with actions, or one that has ended, is passed over.
  const note = cards.findLast(
    ({ author, actions, ended }) => author === 'crewmate' && actions.length === 0 && !ended,
  );
  return note ? { note: { id: note.id, title: note.title } } : {};
}
