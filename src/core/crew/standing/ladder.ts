import type { TaskRecord } from '../../../shared/records/task.ts';
import type { CardService } from '../../cards/cardService.ts';
import type { InboxStore } from '../../storage/inbox/inboxStore.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { LadderAsk } from '../../tasks/turns.ts';
import type { CrewConversations, CrewHolds, TaskRuntime } from '../crewCore.ts';
import { gatherWitnesses, type WitnessHost } from '../reports/gatherWitnesses.ts';
import { type IdleTurn, idleTurn } from '../reports/sortReport.ts';
import type { Witnesses } from '../reports/witnesses.ts';
import { attempt } from '../starting/attempt.ts';
import { LadderActs, type LadderActsHost, type WakeReason } from './ladderActs.ts';
import { LadderNews, type LadderNewsHost } from './ladderNews.ts';
import { dueRung, isStalled, STALL_WAKE_MS } from './ladderRungs.ts';

export interface LadderHost
  extends Omit<WitnessHost, 'tasks' | 'cards' | 'runtimeOf'>,
    Omit<LadderActsHost, 'tasks' | 'sessions'>,
    LadderNewsHost {
  readonly tasks: Pick<
    TaskService,
    'get' | 'graph' | 'listActive' | 'onChange' | 'policiesOf' | 'readProjection' | 'turns'
  >;
  readonly cards: Pick<CardService, 'about' | 'has' | 'hostCards'>;
  readonly runtimeOf: (taskId: string) => TaskRuntime | undefined;
  readonly inbox: LadderActsHost['inbox'] & LadderNewsHost['inbox'] & Pick<InboxStore, 'isPaused'>;
  readonly sessions: Pick<CrewConversations, 'conversationBusy'>;
  readonly holds: CrewHolds;
}

/**
 * Looks at every idle crewmate once a minute, and tells whoever has to move that nothing does: first the crewmate, then
 * the steerwright, last the captain. Where a task stands is on its record, so that a restart repeats nothing.
 */
export class IdleLadder {
  readonly #host: LadderHost;
  readonly #acts: LadderActs;
  readonly #news: LadderNews;

  constructor(host: LadderHost) {
    this.#host = host;
    this.#acts = new LadderActs(host);
    this.#news = new LadderNews(host);
  }

  /** A clock pass. What it sends is queued when it returns; a task that can't be read stops no other. */
  reconcileIdle(now: number): void {
    const { tasks } = this.#host;
    tasks.readProjection(() => {
      for (const task of tasks.listActive()) {
        attempt(`the look at the crewmate of task ${task.id}`, () => this.#look(task, now));
      }
    });
  }

  /** Takes down the stall cards of work that moves again, from now on. */
  watch(): () => void {
    const { tasks } = this.#host;
    for (const { id } of tasks.listActive()) this.#acts.follow(id);
    return tasks.onChange(({ taskIds }) => {
      for (const id of taskIds) this.#acts.follow(id);
    });
  }

  /** What the buttons of a task's stall card do, also of one that an earlier run raised. */
  cardOf(taskId: string) {
    const task = this.#host.tasks.get(taskId);
    return task && this.#acts.card(task);
  }

  #look(task: TaskRecord, now: number): void {
    const { tasks, sessions, runtimeOf } = this.#host;
    const { id, kind, activity, backlogSince, idleSince, shape } = task;
    // Whoever runs programs tells of theirs.
    if (kind !== 'work' || backlogSince !== null || shape?.program) return;
    if (activity === 'running' || activity === 'starting' || sessions.conversationBusy(id)) {
      const began = runtimeOf(id)?.turn?.startedAt ?? now;
      // A nudge that keeps the crewmate going for so long has moved it.
      if (idleSince !== null && now - began >= STALL_WAKE_MS) tasks.turns.restartIdle(id, null);
      return;
    }
    const witnesses = gatherWitnesses(this.#host, task);
    if (witnesses.moving.outOfReach) return;
    if (!witnesses.moving.accountHeld) this.#news.tellOutage(task, now);
    const jobsRunning = this.#news.jobsMove(task, now);
    // A turn that a restart cut may have left nothing on the lane that begins another one.
    if (idleSince === null || idleSince > now) tasks.turns.restartIdle(id, now);
    else if (!isStalled(task)) this.#climb(task, now, jobsRunning, witnesses);
  }

  /** The next rung acts, once its time has come, for whoever has to move. */
  #climb(task: TaskRecord, now: number, jobsRunning: boolean, witnesses: Witnesses): void {
    const { tasks, cards, inbox, holds } = this.#host;
    // What the captain stopped stands still until somebody speaks to it.
    if (inbox.isPaused(task.id) && tasks.turns.stoppedBy(task.id) === 'captain') return;
    const ask = this.#askOf(task, now);
    const moving = { ...witnesses.moving, jobsRunning: false };
    const whose = this.#whoseTurn(task, { ...witnesses, moving }, ask);
    if (whose === 'crewmate' && jobsRunning) {
      this.#news.askAboutJob(task, now);
      return;
    }
    if (whose === 'asked' && ask?.finished) {
      this.#news.tellFinished(task, ask.at, cards.about(task.id), now);
      return;
    }
    if (whose === 'moving' || (whose === 'captain' && !witnesses.captainGateOwed)) return;
    if (whose === 'crewmate' && holds.laneHold(task.id)) return;
    const reason: WakeReason = {
      ...(whose === 'captain' && { owed: true }),
      ...(whose === 'asked' && { asked: ask?.request ?? '' }),
    };
    const rung = dueRung(task, now, {
      isNudged: () =>
        whose === 'crewmate' && tasks.turns.lastProblem(task.id, task.idleSince ?? 0) === undefined,
      steerwrightActedAt: (after) => tasks.turns.steerwrightActedAt(task.id, after),
    });
    if (rung === undefined) return;
    if (rung.act === 'nudge') this.#acts.nudge(task, rung.rung);
    else if (rung.act === 'wake') this.#acts.wake(task, rung.rung, now, reason);
    else this.#acts.raiseCard(task, rung.rung);
  }

  #whoseTurn({ id, gate }: TaskRecord, witnesses: Witnesses, ask: LadderAsk | undefined): IdleTurn {
    const { threadAwaitingAuthor, idle } = witnesses;
    if (gate?.kind === 'captain' && !threadAwaitingAuthor) return 'captain';
    // Once the captain has written under a card, it is the crewmate's to answer, whatever else it asks.
    const answers = { decisionCardOpen: false, answerReady: false, captainGateOwed: false };
    const { turns } = this.#host.tasks;
    const askedSteerwright =
      ask !== undefined && (ask.finished || turns.steerwrightActedAt(id, ask.at) === undefined);
    return idleTurn({
      ...witnesses,
      ...(threadAwaitingAuthor && answers),
      idle: { ...idle, askedSteerwright },
    });
  }

  /**
   * Whoever reads the verdict of a review, or the answer of a program's part, ends that task: it is finished. Other work
   * is no longer once its crewmate was told more.
   */
  #askOf({ id, shape, outcome }: TaskRecord, now: number): LadderAsk | undefined {
    const { turns } = this.#host.tasks;
    const isHandedOn = outcome !== null && (shape?.review_of ?? shape?.program_part) !== undefined;
    const ask = turns.askOf(id) ?? (isHandedOn ? { at: now, finished: true } : undefined);
    return ask?.finished && !isHandedOn && turns.steeredAfter(id, ask.at) ? undefined : ask;
  }
}
