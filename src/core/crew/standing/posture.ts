import { providerOf } from '../../../shared/providers.ts';
import type { HeldCutOff } from '../../../shared/records/account.ts';
import type { BatchStatus } from '../../../shared/records/batch.ts';
import type { TaskRecord } from '../../../shared/records/task.ts';
import type { WorkPosture } from '../../../shared/records/workPosture.ts';
import type { CardService } from '../../cards/cardService.ts';
import type { InboxStore } from '../../storage/inbox/inboxStore.ts';
import { INBOX_ATTEMPT_MAX, STUCK_REFUSAL_LIMIT } from '../../storage/inbox/retryLadder.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { TaskWaitFacts } from '../../tasks/taskWaits.ts';
import { gatherWitnesses, type WitnessHost } from '../reports/gatherWitnesses.ts';
import type { Witnesses } from '../reports/witnesses.ts';

/** The live facts from which a posture is worked out. */
export interface PostureFacts
  extends Pick<Witnesses, 'decisionCardOpen' | 'finishedCardUp' | 'answerReady' | 'waitsOnUnstarted'>,
    Pick<WorkPosture, 'batch' | 'maintainers' | 'atProvider' | 'hold'> {
  readonly moving: Witnesses['moving'];
  readonly turnRunning: boolean;
  /** Words that the crewmate has yet to take in lie on its lane. */
  readonly guidanceQueued: boolean;
  /** The task is held for the captain, with or without a card. */
  readonly heldForCaptain: boolean;
}

/** Whether anything moves, and else whom or what the work waits for: what goes on comes before whoever must act next. */
export function workPostureOf(facts: PostureFacts): WorkPosture {
  const { batch, maintainers, atProvider, hold } = facts;
  const also = { ...(maintainers && { maintainers }), ...(atProvider && { atProvider }) };
  const [state, reason] = standingOf(facts);
  return {
    ...{ state, reason },
    ...(reason === 'checks' && batch && { batch }),
    ...(reason === 'access' && hold && { hold }),
    ...also,
  };
}

function standingOf(facts: PostureFacts): readonly [WorkPosture['state'], WorkPosture['reason']] {
  const { moving } = facts;
  const asksCaptain =
    facts.decisionCardOpen || facts.finishedCardUp || facts.answerReady || facts.heldForCaptain;
  if (facts.turnRunning) return ['active', 'turn'];
  if (moving.pendingSettle || moving.deliverable) return ['active', 'settlement'];
  if (moving.jobsRunning) return ['active', 'job'];
  if (moving.accountHeld && !asksCaptain) return ['paused', 'access'];
  if (facts.guidanceQueued) return ['active', 'guidance'];
  if (moving.checksWatched || moving.mergeInLine) return ['active', 'checks'];
  if (asksCaptain) return ['idle', 'captain'];
  if (moving.timedWait) return ['active', 'timed-wait'];
  if (moving.outOfReach) return ['unknown', 'unobserved'];
  return ['idle', moving.waitsOnUnderway || facts.waitsOnUnstarted ? 'dependency' : 'inactive'];
}

export interface WorkPosturesHost extends WitnessHost {
  readonly tasks: Pick<TaskService, 'get' | 'graph' | 'policiesOf' | 'refreshPresentation'>;
  readonly cards: Pick<CardService, 'about' | 'offeredAt'>;
  readonly inbox: Pick<InboxStore, 'deliverable' | 'isPaused' | 'outage' | 'stuck'>;
  readonly accounts: {
    readonly cutOff: (accountId: string) => HeldCutOff | undefined;
    readonly get: (accountId: string) => { readonly providerId: string } | undefined;
  };
}

function batchWait(status: BatchStatus | undefined): Pick<WorkPosture, 'batch'> {
  if (status?.kind === 'waiting') return { batch: 'waiting' };
  if (status?.kind !== 'in-batch') return {};
  return { batch: status.held ? 'paused' : 'in-batch' };
}

/** Reasons that end without a write on their task's record. */
const ENDS_UNSEEN: ReadonlySet<WorkPosture['reason']> = new Set(['job', 'access', 'guidance', 'unobserved']);

/** Says of each live task whether anything moves on it. Every surface reads the same. */
export class WorkPostures {
  readonly #host: WorkPosturesHost;
  /** As each active task was last read, which is whenever its record or a card about it changed. */
  readonly #last = new Map<string, WorkPosture>();

  constructor(host: WorkPosturesHost) {
    this.#host = host;
  }

  workPosture(task: TaskRecord): WorkPosture {
    if (task.status !== 'active') {
      this.#last.delete(task.id);
      return this.#unstarted(task);
    }
    const posture = workPostureOf(this.#factsOf(task));
    this.#last.set(task.id, posture);
    return posture;
  }

  /** What its record doesn't tell of a task's waits. */
  waitFacts(task: TaskRecord): TaskWaitFacts {
    const { accounts, backgroundWork, cards } = this.#host;
    const { id, accountId, gate } = task;
    const { moving } = gatherWitnesses(this.#host, task);
    const cutOff = accountId !== null && moving.accountHeld ? accounts.cutOff(accountId) : undefined;
    const [job] = backgroundWork(id);
    return {
      timerOwned: moving.timedWait,
      ...(job && { job: { since: job.startedAt } }),
      ...(accountId !== null &&
        cutOff && { hold: { provider: this.#providerOf(accountId) ?? accountId, since: cutOff.since } }),
      ...(gate?.kind === 'captain' && gate.ref !== undefined && { askedAt: cards.offeredAt(gate.ref) }),
    };
  }

  /** Whether an active task's crewmate works, by the newest reading. */
  isWorking(task: TaskRecord): boolean {
    return (this.#last.get(task.id) ?? this.workPosture(task)).state === 'active';
  }

  /** Has views read the tasks again on which something ended that their records don't tell. */
  refresh(): void {
    const { tasks } = this.#host;
    const changed: string[] = [];
    for (const [id, { state, reason }] of [...this.#last]) {
      const task = tasks.get(id);
      if (task?.status !== 'active') this.#last.delete(id);
      else if (ENDS_UNSEEN.has(reason)) {
        const now = this.workPosture(task);
        if (now.state !== state || now.reason !== reason) changed.push(id);
      }
    }
    tasks.refreshPresentation(changed);
  }

  #unstarted({ id, gate }: TaskRecord): WorkPosture {
    if (gate?.kind === 'captain') return { state: 'idle', reason: 'captain' };
    const waits = this.#host.tasks.graph.waitingOn(id).length > 0;
    if (!waits && gate) return { state: 'active', reason: 'timed-wait' };
    return { state: 'idle', reason: waits ? 'dependency' : 'inactive' };
  }

  #factsOf(task: TaskRecord): PostureFacts {
    const { inbox, runtimeOf } = this.#host;
    const { id, activity, gate, accountId, backlogSince, delivery } = task;
    const turn = runtimeOf(id)?.turn;
    // A program has no crewmate: it runs as long as its script does, and begins nothing while it is held.
    const isScriptRunning = task.shape?.program !== undefined && activity === 'running' && gate === null;
    const turnRunning = activity === 'starting' || isScriptRunning || (turn !== undefined && !turn.ended);
    const witnesses = gatherWitnesses(this.#host, task);
    const isStopped = backlogSince !== null || inbox.isPaused(id);
    return {
      ...witnesses,
      turnRunning,
      guidanceQueued: !isStopped && inbox.deliverable(id, INBOX_ATTEMPT_MAX).length > 0,
      heldForCaptain: gate?.kind === 'captain',
      ...batchWait(delivery?.queueStatus),
      ...(!turnRunning && this.#atProvider(id)),
      ...(witnesses.moving.accountHeld && accountId !== null && this.#holdOf(accountId)),
    };
  }

  #atProvider(taskId: string): Pick<WorkPosture, 'atProvider'> {
    const { inbox } = this.#host;
    if (inbox.outage(taskId).failures === 0) return {};
    return { atProvider: inbox.stuck(taskId).refusals >= STUCK_REFUSAL_LIMIT ? 'stuck' : 'retrying' };
  }

  #providerOf(accountId: string): string | undefined {
    return providerOf(this.#host.accounts.get(accountId)?.providerId ?? '')?.name;
  }

  #holdOf(accountId: string): Pick<WorkPosture, 'hold'> {
    const { accounts } = this.#host;
    const provider = this.#providerOf(accountId);
    const { class: why, resetsAt: until } = accounts.cutOff(accountId) ?? {};
    return {
      hold: { accountId, ...(provider && { provider }), ...(why && { why }), ...(until && { until }) },
    };
  }
}
