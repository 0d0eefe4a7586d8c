import type { AccountRecord, HeldCutOff } from '../../../shared/records/account.ts';
import type { TaskRecord } from '../../../shared/records/task.ts';
import type { DecisionStore } from '../../storage/decisionStore.ts';
import type { InboxStore } from '../../storage/inbox/inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from '../../storage/inbox/recipients.ts';
import { INBOX_ATTEMPT_MAX } from '../../storage/inbox/retryLadder.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import { cutOffOnce, providerBackOnce, providerBackWake, providerCutOffWake } from '../../wakes/outages.ts';
import type { OnceWake } from '../../wakes/wake.ts';
import type { AccountServeability } from '../facts.ts';
import { asServed } from './ladderNews.ts';
import { isStalled } from './ladderRungs.ts';

export interface CutOffWatchHost {
  readonly now: () => number;
  readonly accounts: { readonly list: () => readonly Pick<AccountRecord, 'id' | 'cutOff'>[] };
  readonly serveability: Pick<AccountServeability, 'cutOff' | 'providerName'>;
  readonly tasks: Pick<TaskService, 'listActive' | 'turns'>;
  readonly inbox: Pick<InboxStore, 'deliverable' | 'enqueueWake' | 'woken'>;
  readonly decisions: Pick<DecisionStore, 'recordSupervision'>;
  /** Another account goes on with the task. */
  readonly isServedElsewhere: (task: TaskRecord) => boolean;
}

interface Standing {
  readonly cutOff: HeldCutOff;
  /** The steerwright heard of it, since it held work. */
  told?: true;
}

/** Tells the steerwright of cut-offs that pause crewmates with something to do, and of their ends. */
export class CutOffWatch {
  readonly #host: CutOffWatchHost;
  /** By their account. */
  readonly #standing = new Map<string, Standing>();

  constructor(host: CutOffWatchHost) {
    this.#host = host;
    const { accounts, inbox } = host;
    // What an earlier run told of may have ended since.
    for (const { id, cutOff } of accounts.list()) {
      if (!cutOff || inbox.woken('', providerBackOnce(id, cutOff.since))) continue;
      if (inbox.woken('', cutOffOnce(id, cutOff))) this.#standing.set(id, { cutOff, told: true });
    }
  }

  /** Reads every account anew. Called before what waits on one that serves again is served. */
  reconcileCutOffs(): void {
    const { accounts, serveability } = this.#host;
    for (const { id } of accounts.list()) {
      const cutOff = serveability.cutOff(id);
      const before = this.#standing.get(id);
      if (before && before.cutOff.since !== cutOff?.since) {
        this.#standing.delete(id);
        if (!cutOff) this.#ended(id, before);
      }
      if (!cutOff) continue;
      const standing = this.#standing.get(id) ?? { cutOff };
      this.#standing.set(id, standing);
      if (standing.told || this.#heldBy(id).length === 0) continue;
      standing.told = true;
      this.#tell('provider-cut-off', id, (account, held) => providerCutOffWake(account, cutOff, held));
    }
  }

  /** The time that a crewmate could not be served is not counted as its idleness. */
  #ended(accountId: string, { cutOff, told }: Standing): void {
    if (told)
      this.#tell('provider-back', accountId, (account, held) => providerBackWake(account, cutOff, held));
    const { tasks, now } = this.#host;
    for (const task of tasks.listActive()) {
      if (task.accountId === accountId && task.idleSince !== null && !isStalled(task))
        tasks.turns.restartIdle(task.id, now());
    }
  }

  #tell(
    rule: 'provider-cut-off' | 'provider-back',
    accountId: string,
    wakeFor: (
      account: { readonly id: string; readonly provider: string },
      tasks: readonly TaskRecord[],
    ) => OnceWake,
  ): void {
    const { inbox, decisions, serveability } = this.#host;
    const tasks = this.#heldBy(accountId);
    const wake = wakeFor({ id: accountId, provider: serveability.providerName(accountId) }, tasks);
    if (inbox.woken('', wake.once)) return;
    const summary =
      rule === 'provider-back'
        ? "the crewmate's account serves again."
        : "the crewmate's account is cut off, and its guidance waits.";
    const tell = () => void inbox.enqueueWake(STEERWRIGHT_RECIPIENT, wake, 'agent');
    if (tasks.length === 0) tell();
    // Each task's own record says why it stood still; the wake goes out once.
    for (const { id: taskId } of tasks) {
      decisions.recordSupervision({ taskId, rule, verdict: 'captain', summary, wake: asServed(wake) }, tell);
    }
  }

  /** The tasks with something on their lane that the account would serve. */
  #heldBy(accountId: string): readonly TaskRecord[] {
    const { tasks, inbox, isServedElsewhere } = this.#host;
    return tasks
      .listActive()
      .filter((task) => task.accountId === accountId && !isServedElsewhere(task))
      .filter(({ id }) => inbox.deliverable(id, INBOX_ATTEMPT_MAX).length > 0);
  }
}
