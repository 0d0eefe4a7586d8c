import { standingAuthorization } from '../../../shared/records/mergeApproval.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import type { SettleClaim, SettleExclusion } from '../settlingCore.ts';

interface Held {
  readonly mode: string;
  /** Its merge request has left. */
  isSent?: true;
}

/** Lets one settle of a task run at a time, from its first check to the end of its close. */
export class SettleLocks implements SettleExclusion {
  readonly #host: Pick<SettleServiceHost, 'kept' | 'tasks'>;
  readonly #held = new Map<string, Held>();
  readonly #retried = new Set<string>();

  constructor(host: Pick<SettleServiceHost, 'kept' | 'tasks'>) {
    this.#host = host;
  }

  claim(taskId: string, mode: string): SettleClaim | undefined {
    if (this.#held.has(taskId)) return undefined;
    const held: Held = { mode };
    this.#held.set(taskId, held);
    return {
      release: () => {
        if (this.#held.get(taskId) !== held) return;
        this.#held.delete(taskId);
        if (this.#retried.delete(taskId)) this.#retry(taskId);
      },
    };
  }

  holder(taskId: string): string | undefined {
    return this.#held.get(taskId)?.mode;
  }

  retryWhenFree(taskId: string): void {
    if (this.#held.has(taskId)) this.#retried.add(taskId);
    else this.#retry(taskId);
  }

  mergeLeaves(taskId: string): void {
    const held = this.#held.get(taskId);
    if (held) held.isSent = true;
  }

  mergeWasSent(taskId: string): boolean {
    const { attempt } = standingAuthorization(this.#host.tasks.get(taskId)?.delivery) ?? {};
    return this.#held.get(taskId)?.isSent === true || attempt !== undefined;
  }

  /** Behind whoever let the task go, which may have more to write down. */
  #retry(taskId: string): void {
    queueMicrotask(async () => {
      try {
        await this.#host.kept.runMergeAuthorization(taskId);
      } catch (error) {
        console.error(`[settle] The kept merge of task ${taskId} could not run:`, error);
      }
    });
  }
}
