import { mergeEffectOf } from '../../../shared/cards/actions.ts';
import type { Card } from '../../../shared/cards/card.ts';
import { approvalsOf } from '../../../shared/records/mergeApproval.ts';
import type { TaskRecord } from '../../../shared/records/task.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';

type Host = Pick<
  SettleServiceHost,
  'approvals' | 'cards' | 'crew' | 'kept' | 'mergeCards' | 'settles' | 'tasks'
>;

/**
 * Merges for the captain, from the merge cards that are up, what a task may merge by itself. A card that asks for the
 * captain's own decision stays theirs.
 */
export class OwnMerges {
  readonly #host: Host;
  readonly #running = new Set<string>();

  constructor(host: Host) {
    this.#host = host;
  }

  /** Looks at a task whose turn ended, whose card went up or whose policies changed. */
  async consider(taskId: string): Promise<void> {
    const { tasks, crew } = this.#host;
    const task = tasks.get(taskId);
    if (task?.status !== 'active' || this.#running.has(taskId)) return;
    if (!tasks.policiesOf(task).autonomy.value || crew.sessions.conversationBusy(taskId)) return;
    const cards = this.#host.cards.about(taskId).filter((card) => this.#isOurs(task, card));
    if (cards.length === 0) return;
    if (task.delivery?.mergeAuthorization?.holds) {
      // The captain took the last yes back, or what they had approved changed: only their own click merges now.
      for (const { id } of cards) this.#host.mergeCards.offerAgain(id);
      return;
    }
    this.#running.add(taskId);
    try {
      if (tasks.policiesOf(task).delivery.value === 'local-only') await this.#land(taskId, cards);
      else await this.#merge(taskId, cards);
    } finally {
      this.#running.delete(taskId);
    }
  }

  async #merge(taskId: string, cards: readonly Card[]): Promise<void> {
    const { approvals, kept, mergeCards } = this.#host;
    for (const card of cards) {
      const approval = approvals.fromCard(card, mergeActionOf(card)?.id ?? '', { issuer: 'autonomy' });
      if (typeof approval === 'string') {
        mergeCards.offerAgain(card.id);
        continue;
      }
      this.#release(taskId, () => approvals.take(taskId, approval));
      mergeCards.merging(card.id);
    }
    await kept.runMergeAuthorization(taskId);
  }

  async #land(taskId: string, cards: readonly Card[]): Promise<void> {
    const { settles, mergeCards } = this.#host;
    this.#release(taskId);
    for (const { id } of cards) mergeCards.merging(id);
    const { ok } = await settles.reportCardSettle(taskId, 'land', { actor: 'app' });
    if (!ok) for (const { id } of cards) mergeCards.offerAgain(id);
  }

  /** Nobody waits any more for the captain to read the card. */
  #release(taskId: string, alongside: () => void = () => {}): void {
    const { tasks } = this.#host;
    tasks.atomic(() => {
      alongside();
      tasks.delivery.recordCourse(taskId, { captainWait: undefined });
    });
  }

  /** Whether the app may take the card's merge, and hasn't tried it at this offer before. */
  #isOurs({ delivery }: TaskRecord, card: Card): boolean {
    const action = mergeActionOf(card);
    if (card.author !== 'crewmate' || card.ended || !action || mergeEffectOf(action)?.asks_first)
      return false;
    return !approvalsOf(delivery).some(
      ({ card: from }) => from.id === card.id && from.offerId === card.offerId,
    );
  }
}

function mergeActionOf({ actions }: Card) {
  return actions.find(mergeEffectOf);
}
