import { errorWords } from '../../../shared/common/errorWords.ts';
import {
  taskCannotNoAnswer,
  taskCannotNoCard,
  taskCannotOwnCard,
  taskCannotUnknown,
} from '../../../shared/i18n/messages.ts';
import { isClosedTask, type TaskRecord } from '../../../shared/records/task.ts';
import type { TaskView } from '../../../shared/records/taskBoard.ts';
import { TASK_MOVES, type TaskOperation, taskMovesOf } from '../../../shared/taskWords/taskMoves.ts';
import type { CardService } from '../../cards/cardService.ts';
import { redactSecretWords } from '../../common/secretWords.ts';
import { type DropReview, type StartSource, waitsByNow } from '../../tasks/starts.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import {
  type CrewConversations,
  type CrewStarting,
  type CrewSteering,
  type InterruptSource,
  type SettlingForCrew,
  SUPERVISOR_STEER,
  type TaskEnding,
} from '../crewCore.ts';
import type { HeldStarts } from '../starting/heldStarts.ts';
import type { CrewStarts } from '../starting/starts.ts';

export interface HostOperationsHost {
  readonly tasks: Pick<TaskService, 'capture' | 'get' | 'graph' | 'resolve' | 'starts'>;
  readonly cards: Pick<CardService, 'showOpenCard' | 'snapshot'>;
  /** The task as the board shows it: what it allows is read of the same. */
  readonly viewOf: (task: TaskRecord) => TaskView;
  readonly starts: Pick<CrewStarts, 'refusal'> & Pick<CrewStarting, 'startAgain'>;
  readonly heldStarts: Pick<HeldStarts, 'press'>;
  readonly sessions: Pick<CrewConversations, 'conversationBusy' | 'interruptCrewmate'>;
  readonly steer: Pick<CrewSteering, 'steerInternal'>;
  readonly ending: TaskEnding;
  /** Presses a choice of a card in the captain's name, and answers why that came to nothing. */
  readonly pressCard: (cardId: string, actionId: string) => Promise<string | undefined>;
  readonly settling: () => Pick<SettlingForCrew, 'closeDone' | 'dropWhole' | 'requestDiscard'>;
  readonly tellCaptain: (text: string, taskId?: string) => void;
}

/** Where the captain pressed, and what they had seen of it. */
export interface TaskPress {
  readonly review?: DropReview | undefined;
  readonly panel?: string | undefined;
}

/** How presses on tasks are recorded. */
const PRESSED = 'task-card' as const;
const TAKEN_UP_WORDS = 'Your task had been put aside, and goes on now. Take it up where you left it.';

/** Does what the captain asks of a task with one press. What it can't do it answers in words, which the feed carries too. */
export class HostOperations {
  readonly #host: HostOperationsHost;

  constructor(host: HostOperationsHost) {
    this.#host = host;
  }

  /** Answers nothing when the operation took effect or is under way. */
  async runTaskOp(
    reference: string,
    operation: TaskOperation,
    press: TaskPress = {},
  ): Promise<string | undefined> {
    const { tasks, tellCaptain } = this.#host;
    const task = tasks.resolve(reference);
    const refusal =
      task === undefined ? taskCannotUnknown({ task: reference }) : await this.#tried(task, operation, press);
    if (refusal !== undefined) tellCaptain(refusal, task?.id);
    return refusal;
  }

  /** Puts started work aside and keeps all that was done; a turn that runs is stopped. */
  async moveToBacklog(taskId: string, source: InterruptSource & Pick<TaskPress, 'panel'>): Promise<void> {
    const { tasks, sessions } = this.#host;
    const { actor, via, panel } = source;
    tasks.starts.setQueued(taskId, 'unqueue-task', { actor, via, panel });
    if (sessions.conversationBusy(taskId)) await sessions.interruptCrewmate(taskId, 'interrupt', source);
  }

  /** Has the crewmate of begun work go on that has left the backlog, also one that was stopped there. */
  async takeUpAgain(taskId: string): Promise<void> {
    await this.#host.steer.steerInternal(taskId, TAKEN_UP_WORDS);
  }

  async #tried(task: TaskRecord, operation: TaskOperation, press: TaskPress): Promise<string | undefined> {
    const { tasks } = this.#host;
    try {
      const refusal = this.#refusal(task, operation) ?? (await this.#run(task, operation, press));
      // A Start counts as pressed once it is carried out.
      if (refusal === undefined && operation !== 'start-task' && operation !== 'show-card') {
        tasks.capture.recordTaskCardClick(task.id, operation);
      }
      return refusal;
    } catch (error) {
      return redactSecretWords(errorWords(error));
    }
  }

  #refusal(task: TaskRecord, operation: TaskOperation): string | undefined {
    const move = TASK_MOVES.find((one) => one === operation);
    if (move === undefined) return undefined;
    const moves = taskMovesOf(this.#host.viewOf(task));
    if (moves === undefined) return taskCannotOwnCard();
    if (move === 'start-task') {
      // It names what the task waits for, as every other start does.
      const refusal = this.#host.starts.refusal(task);
      if (refusal !== undefined) return refusal;
    }
    const allowance = moves[move];
    return allowance.ok ? undefined : allowance.text;
  }

  async #run(task: TaskRecord, operation: TaskOperation, press: TaskPress): Promise<string | undefined> {
    const { tasks, cards, starts, heldStarts, steer, ending } = this.#host;
    const { id } = task;
    const source = { actor: 'captain', via: PRESSED, panel: press.panel } as const satisfies StartSource;
    switch (operation) {
      case 'start-task':
        heldStarts.press(task);
        return undefined;
      case 'start-again': {
        const again = await starts.startAgain(id, 'captain');
        return again.ok ? undefined : again.text;
      }
      case 'stop-task':
        if (this.#isWholeReviewed(task, press.review)) return this.#host.settling().dropWhole(id);
        // To the captain it reads "Drop task", as it does for work that never started.
        return this.#unseenWaiter(task, press.review) ?? this.#host.settling().requestDiscard(id);
      case 'continue-task':
        if (task.backlogSince !== null) tasks.starts.setQueued(id, 'queue-task', source);
        await steer.steerInternal(
          id,
          { facts: { kind: 'captain-continue', from: PRESSED } },
          SUPERVISOR_STEER,
        );
        return undefined;
      case 'drop-task': {
        if (this.#isWholeReviewed(task, press.review)) return this.#host.settling().dropWhole(id);
        const dropped = tasks.starts.dropUnstarted(id, {
          ...source,
          review: press.review ?? this.#touchedByDrop(id),
        });
        return dropped.ok ? undefined : dropped.text;
      }
      case 'queue-task':
        tasks.starts.setQueued(id, operation, source);
        return undefined;
      case 'unqueue-task':
        await this.moveToBacklog(id, { ...source, decision: null });
        return undefined;
      case 'show-card': {
        const { waitingCardId, answerNoteId } = this.#host.viewOf(task);
        const cardId = waitingCardId ?? answerNoteId;
        if (cardId === undefined) return taskCannotNoCard();
        cards.showOpenCard(cardId);
        return undefined;
      }
      case 'dismiss-question': {
        const { waitingCardId } = this.#host.viewOf(task);
        const card = cards.snapshot().find(({ id: cardId }) => cardId === waitingCardId);
        const decline = card?.actions.find(({ declines }) => declines);
        if (!card || !decline) return taskCannotNoCard();
        return this.#host.pressCard(card.id, decline.id);
      }
      case 'close-done':
        return this.#host.settling().closeDone(id);
      case 'answer-done':
        if (!this.#hasAnswer(task)) return taskCannotNoAnswer();
        await ending.end(id, { status: 'done', reason: 'answered', actor: 'captain' });
        return undefined;
    }
  }

  /** Whether the task has open parts, and the captain confirmed that these go with it. */
  #isWholeReviewed({ id, shape }: TaskRecord, review: DropReview | undefined): boolean {
    const { graph } = this.#host.tasks;
    const parts = graph.liveParts(id);
    if (parts.length === 0 || review === undefined) return false;
    // Its script files more of them all the time.
    if (shape?.program) return true;
    const seen = new Set([...review.parts, ...review.waiting]);
    return [...parts, ...graph.liveWaiters(id)].every((task) => seen.has(task.id));
  }

  /** What came to wait for the task since the captain's look at it, in words. */
  #unseenWaiter(task: TaskRecord, review: DropReview | undefined): string | undefined {
    const waiters = review ? this.#host.tasks.graph.liveWaiters(task.id) : [];
    const unseen = waiters.find(({ id }) => !review?.waiting.includes(id));
    return unseen && waitsByNow(unseen, task);
  }

  /** Whoever names no review takes the task as it stands. */
  #touchedByDrop(taskId: string): DropReview {
    const { graph } = this.#host.tasks;
    const parts = graph.children(taskId).filter((part) => !isClosedTask(part));
    return {
      parts: parts.map(({ id }) => id),
      waiting: graph.liveWaiters(taskId).map(({ id }) => id),
      underway: parts.filter(({ status }) => status === 'active').map(({ id }) => id),
    };
  }

  /** The work was to answer, its crewmate has, and no line of the captain's waits there for another answer. */
  #hasAnswer({ id, status, shape }: TaskRecord): boolean {
    return (
      status === 'active' &&
      shape?.deliverable === 'answer' &&
      this.#host.cards.snapshot().some(({ taskId, author, answering, awaiting }) => {
        return taskId === id && author === 'crewmate' && answering === true && awaiting === undefined;
      })
    );
  }
}
