import { said, saidMark } from '../../../shared/i18n/said.ts';
import { providerOf } from '../../../shared/providers.ts';
import type { TaskRecord } from '../../../shared/records/task.ts';
import type { AccountReader } from '../../accounts/accountReader.ts';
import type { HostCards } from '../../cards/hostCards.ts';

export interface CrewSignInsHost {
  readonly accounts: Pick<AccountReader<unknown>, 'cutOff' | 'get'>;
  readonly hostCards: Pick<HostCards, 'addAuthDecisionCard' | 'clearAuthDecisionCard'>;
  readonly isServedElsewhere: (task: TaskRecord) => boolean;
}

/** Asks the captain for the sign-in that a crewmate's turn failed on. The card holds the task until the account serves. */
export class CrewSignIns {
  readonly #host: CrewSignInsHost;

  constructor(host: CrewSignInsHost) {
    this.#host = host;
  }

  /** The account refused a turn of the task's crewmate. */
  refused(task: TaskRecord, accountId: string): void {
    const { accounts, hostCards, isServedElsewhere } = this.#host;
    if (accounts.cutOff(accountId)?.class !== 'signed_out' || isServedElsewhere(task)) return;
    const { providerId = '', label: account = accountId } = accounts.get(accountId) ?? {};
    const provider = providerOf(providerId)?.name ?? providerId;
    const body = saidMark(said('quotaNeedsSignIn', { provider, account }), 'p');
    hostCards.addAuthDecisionCard(cardIdOf(task.id), provider, body, {
      restoreAccountId: accountId,
      taskId: task.id,
    });
  }

  /** The task's crewmate is served again. */
  served(taskId: string): void {
    this.#host.hostCards.clearAuthDecisionCard(cardIdOf(taskId));
  }
}

function cardIdOf(taskId: string): string {
  return `card-auth-${taskId}`;
}
