/*
 * Each clock pass takes a snapshot of the open cards, works out from the task projection which
 * tasks have nothing to start them, speaks about those, and then withdraws start cards that no
 * longer apply. A task waiting on request goes first to the steerwright's inbox and, in a later
 * pass, to the captain as a card. A stopped part whose siblings have all closed goes straight to a
 * card. The class keeps no state besides its host, so the inbox and the card store decide what was
 * already said. Both kinds of card share one handler for their start button.
 */
import type { Card } from '../../../shared/cards/card.ts';
import { asksForStart, LAST_PART_CARD, lastPartCardId, nextMoveCardId } from '../../../shared/cards/ids.ts';
import { isClosedTask, type TaskRecord } from '../../../shared/records/task.ts';
import type { ClickOwner } from '../../cards/cardClick.ts';
import type { CardService } from '../../cards/cardService.ts';
import type { HostCard } from '../../cards/hostCard.ts';
import { CardChoiceUnavailableError } from '../../cards/press.ts';
import type { PutOffs } from '../../cards/putOffs.ts';
import type { CardStore } from '../../storage/cards/cardStore.ts';
import type { DecisionStore } from '../../storage/decisionStore.ts';
import type { InboxStore } from '../../storage/inbox/inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from '../../storage/inbox/recipients.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import { nextMoveOnce, nextMoveWake } from '../../wakes/nextMove.ts';
import { renderWake } from '../../wakes/renderWake.ts';
import { keyedTask } from '../../wakes/tasks.ts';
import { deliverableOf } from '../starting/workShape.ts';
import { STALL_WAKE_MS } from './ladderRungs.ts';
import { above, type BegunTask, begunWork, isStopped } from './nextMoveBegun.ts';
import { lastPartCard, nextMoveCard } from './nextMoveCards.ts';

/**
 * The host is also passed whole to `begunWork` and `isStopped`, so `tasks` and `putOffs` must go
 * on covering what those two read.
 */
export interface NextMoveHost {
  readonly tasks: Pick<TaskService, 'get' | 'graph' | 'listActive' | 'readProjection' | 'resolve' | 'starts'>;
  readonly cards: Pick<CardService, 'has' | 'hostCards' | 'snapshot'>;
  readonly cardStore: Pick<CardStore, 'lastAskedUntil' | 'resolved'>;
  readonly inbox: Pick<InboxStore, 'enqueueWake' | 'woken'>;
  readonly decisions: Pick<DecisionStore, 'recordSupervision'>;
  readonly putOffs: Pick<PutOffs, 'list'>;
  /** Why the task can't be set going now, in words for the captain. */
  readonly startRefusal: (task: TaskRecord) => string | undefined;
  /**
   * Handed back by the start button as its `afterwards` step, once `startRefusal` has named no
   * reason against it.
   */
  readonly startNow: (task: TaskRecord) => Promise<void>;
}

/** A part that the captain stopped and that is all that is left of its task. */
interface LastPart {
  readonly task: TaskRecord;
  /**
   * The other children of the same main task: at least one, and all of them closed.
   */
  readonly others: readonly TaskRecord[];
  /** When the last other part closed. */
  readonly since: number;
}

/**
 * Finds begun work that nothing will move: it tells the steerwright, and asks the captain where that gives the work no next
 * move. What was told and asked is read from the lanes' names and from the cards, so that a restart repeats nothing.
 */
export class NextMove {
  readonly #host: NextMoveHost;

  constructor(host: NextMoveHost) {
    this.#host = host;
  }

  /** A clock pass. */
  check(now: number): void {
    const { tasks, cards } = this.#host;
    const open = cards.snapshot();
    const asked = this.#askedAbout(open);
    // Both lists are finished arrays before the loops below write to the inbox and raise cards, so
    // those writes can't change what this pass has found.
    const found = tasks.readProjection(() => ({
      standing: begunWork(this.#host).filter((begun) => this.#stands(begun.task, asked)),
      lastParts: this.#lastParts(asked),
    }));
    for (const begun of found.standing) this.#speakOf(begun, now);
    for (const part of found.lastParts) this.#askAboutLast(part, now);
    // Built from what was found, not from what is due: a card stays up as long as its task is
    // still found, even when a newer `since` makes the delay run again.
    const wanted = new Set([
      ...found.standing.map(({ task }) => nextMoveCardId(task.id)),
      ...found.lastParts.map(({ task }) => lastPartCardId(task.id)),
    ]);
    for (const { id } of open) {
      if (asksForStart(id) && !wanted.has(id))
        cards.hostCards.withdrawHostCard(id, 'the task has its next move');
    }
  }

  /** What the buttons of a card do, also of one that an earlier run raised. */
  readonly cardOf = ({ id, taskId = '' }: Card): HostCard | undefined => {
    // The card is rebuilt from its id and task alone, with no siblings and the default reason. Its
    // buttons match those of the raised card, but its body may not.
    const task = this.#host.tasks.get(taskId);
    if (task === undefined) return undefined;
    return id.startsWith(LAST_PART_CARD)
      ? lastPartCard(task, [], this.#start)
      : nextMoveCard(task, this.#start);
  };

  readonly #start: ClickOwner = ({ card: { taskId = '' } }) => {
    const { tasks, startRefusal, startNow } = this.#host;
    // Read anew at the click, because the task may have changed since the card went up. A refusal
    // is thrown with its words, and a task that is gone gives an empty result, so nothing starts.
    const task = tasks.get(taskId);
    const refusal = task && startRefusal(task);
    if (refusal !== undefined) throw new CardChoiceUnavailableError(refusal);
    return task ? { afterwards: () => startNow(task) } : {};
  };

  /** The tasks about which an open card asks the captain; a reviewer's question is about the work that it reviews. */
  #askedAbout(open: readonly Card[]): ReadonlySet<string> {
    const { tasks } = this.#host;
    // Start cards are left out because they would otherwise mark their own task as asked about:
    // the next pass would no longer find it and would withdraw the card.
    const asking = open.filter(({ id, actions, ended }) => actions.length > 0 && !ended && !asksForStart(id));
    return new Set(
      asking.flatMap(({ taskId, relatedTaskIds = [] }) => {
        const reviewed = taskId === undefined ? undefined : tasks.get(taskId)?.shape?.review_of;
        const builder = reviewed === undefined ? undefined : tasks.resolve(reviewed)?.id;
        return [taskId, builder, ...relatedTaskIds].filter((id) => id !== undefined);
      }),
    );
  }

  /** Whether the task stands on request with nothing and nobody else to wait for. */
  #stands(task: TaskRecord, asked: ReadonlySet<string>): boolean {
    const { tasks } = this.#host;
    // A backlog date is enough whatever the status, while an open task without one must have the
    // on-request policy.
    const waits = task.backlogSince !== null || (task.status === 'open' && task.startPolicy === 'on-request');
    return (
      waits &&
      !isStopped(this.#host, task) &&
      this.#isFree(task, asked) &&
      !tasks.graph.blockers(task.id).some(({ status }) => status === 'active')
    );
  }

  /** Whether neither a hold nor a card nor the captain's own put-off keeps the task. */
  #isFree(task: TaskRecord, asked: ReadonlySet<string>): boolean {
    const { tasks, putOffs } = this.#host;
    if (task.gate !== null || asked.has(task.id)) return false;
    if (tasks.starts.startAttemptOf(task.id)) return false;
    const putOff = new Set(putOffs.list().map(({ taskId }) => taskId));
    // `above` yields the task itself first, so the skipped element leaves the tasks that it is a
    // part of. A put-off on any of those keeps the part quiet too.
    const [, ...mains] = above(tasks, task);
    if (mains.some((main) => deliverableOf(main) === 'answer')) return false;
    return ![task, ...mains].some(({ id }) => putOff.has(id));
  }

  /**
   * Speaks in two steps, at most one in a pass: the wake for the steerwright returns early, so the
   * card can follow in a later pass at the soonest.
   */
  #speakOf({ task, facts, since: begunAt }: BegunTask, now: number): void {
    const { inbox, decisions, cards, cardStore } = this.#host;
    const since = this.#stayOf(task, begunAt);
    if (now < since + STALL_WAKE_MS) return;
    const { id } = task;
    // The lookup is tied to `since`, so when something newer moves that moment, the steerwright is
    // woken again before the captain is asked.
    if (!inbox.woken(id, nextMoveOnce(since))) {
      const hasCrewmate = task.status === 'active';
      const wake = nextMoveWake({ ...keyedTask(task), hasCrewmate }, facts, since, now);
      const served = { facts: wake.facts, words: renderWake(wake) };
      const summary = 'begun work stands on request, and nothing starts it.';
      decisions.recordSupervision(
        { taskId: id, rule: 'next-move-wake', verdict: 'captain', summary, wake: served },
        () => inbox.enqueueWake(STEERWRIGHT_RECIPIENT, wake, 'agent', id),
      );
      return;
    }
    const cardId = nextMoveCardId(id);
    // An answer holds for the stay that it was given in: resolved at 5000 it covers a `since` of
    // 4000, but with a `since` of 6000 the card is raised again. A card never resolved counts as
    // 0.
    if (cards.has(cardId) || (cardStore.resolved(cardId)?.resolvedAt ?? 0) >= since) return;
    const summary = 'the steerwright gave begun work no next move.';
    this.#raise(nextMoveCard(task, this.#start, facts), id, 'next-move-card', summary);
  }

  /** Since when the task has stood with nothing to move it. */
  #stayOf({ id, waitingSince }: TaskRecord, begunAt: number): number {
    const { tasks, cardStore } = this.#host;
    const closes = tasks.graph.blockers(id).map(({ closedAt }) => closedAt ?? 0);
    const asked = cardStore.lastAskedUntil(id, [nextMoveCardId(id), lastPartCardId(id)]) ?? 0;
    // The latest moment wins, and missing ones count as 0. Begun at 100, with one blocker closed
    // at 300 and another still open, the stay counts from 300.
    return Math.max(begunAt, waitingSince ?? 0, asked, ...closes);
  }

  /**
   * Finds tasks that `#stands` turns away, since that one refuses whatever is stopped; no task
   * gets both kinds of card in one pass.
   */
  #lastParts(asked: ReadonlySet<string>): readonly LastPart[] {
    const { tasks } = this.#host;
    const stopped = [...tasks.graph.listSetAside(), ...tasks.listActive()].filter(
      ({ stoppedAt, parentId, status, backlogSince }) =>
        stoppedAt !== null && parentId !== null && (status === 'open' || backlogSince !== null),
    );
    return stopped.flatMap((task) => {
      const main = tasks.get(task.parentId ?? '');
      // The stop is looked for from the main task upwards, because the part itself is stopped by
      // definition. If the main is stopped as well, nobody is waiting for this part.
      if (!main || isClosedTask(main) || isStopped(this.#host, main) || !this.#isFree(task, asked)) return [];
      const others = tasks.graph.children(main.id).filter(({ id }) => id !== task.id);
      const since = Math.max(0, ...others.map(({ closedAt }) => closedAt ?? 0));
      // `every` is true of an empty list, so the length check keeps out a part that never had
      // siblings.
      const isLast = others.length > 0 && others.every(isClosedTask);
      // The stop must not be later than the last close. With the last sibling closed at 800, a
      // part stopped at 500 is asked about, and one stopped at 900 isn't.
      return isLast && (task.stoppedAt ?? 0) <= since ? { task, others, since } : [];
    });
  }

  /**
   * Waits out the same delay as `#speakOf`, counted from the last sibling's close, but wakes no
   * steerwright first.
   */
  #askAboutLast({ task, others, since }: LastPart, now: number): void {
    const { cards, cardStore } = this.#host;
    const cardId = lastPartCardId(task.id);
    if (now < since + STALL_WAKE_MS || cards.has(cardId)) return;
    if ((cardStore.resolved(cardId)?.resolvedAt ?? 0) >= since) return;
    const summary = 'a part that the captain stopped is the last one open.';
    this.#raise(lastPartCard(task, others, this.#start), task.id, 'last-part-card', summary);
  }

  /**
   * The supervision record is passed as a callback, so `raiseHostCard` determines when it is
   * written.
   */
  #raise(card: HostCard, taskId: string, rule: string, summary: string): void {
    const { cards, decisions } = this.#host;
    cards.hostCards.raiseHostCard(card, () =>
      decisions.recordSupervision({ taskId, rule, verdict: 'captain', summary }),
    );
  }
}
