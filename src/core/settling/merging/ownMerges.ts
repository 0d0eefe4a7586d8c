import { mergeEffectOf } from '../../../shared/cards/actions.ts';
import type { Card } from '../../../shared/cards/card.ts';
import { approvalsOf, type MergeAuthorization } from '../../../shared/records/mergeApproval.ts';
import type { TaskRecord } from '../../../shared/records/task.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import { type VerdictHost, verdictOn } from '../verdict/gatherMergeFacts.ts';
import { type MergeRoad, ROAD_OF } from '../verdict/mergeVerdict.ts';

type Host = VerdictHost & Pick<SettleServiceHost, 'approvals' | 'crew' | 'kept' | 'mergeCards' | 'settles'>;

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
      const road = ROAD_OF[tasks.policiesOf(task).delivery.value];
      const yeses = cards.flatMap((card) => this.#yesFrom(taskId, card, road) ?? []);
      const [yes] = yeses;
      if (road !== 'folder') await this.#merge(taskId, yeses);
      else if (yes) await this.#land(taskId, yes);
    } finally {
      this.#running.delete(taskId);
    }
  }

  /** The app's yes to what the card offers. What only the captain can pass is theirs to decide, on that card. */
  #yesFrom(taskId: string, card: Card, road: MergeRoad): MergeAuthorization | undefined {
    const { approvals, mergeCards } = this.#host;
    const approval = approvals.fromCard(card, mergeActionOf(card)?.id ?? '', { issuer: 'autonomy' });
    const reasons = typeof approval === 'string' ? [] : verdictOn(this.#host, taskId, { road, approval });
    if (typeof approval === 'string' || reasons.some(({ gate }) => gate === 'review')) {
      mergeCards.offerAgain(card.id);
      return undefined;
    }
    // No yes is kept for work that lands, so it stays on its card until nothing holds it.
    return road === 'folder' && reasons.length > 0 ? undefined : approval;
  }

  async #merge(taskId: string, yeses: readonly MergeAuthorization[]): Promise<void> {
    const { approvals, kept, mergeCards } = this.#host;
    for (const yes of yeses) {
      this.#release(taskId, () => approvals.take(taskId, yes));
      mergeCards.merging(yes.card.id);
    }
    if (yeses.length > 0) await kept.runMergeAuthorization(taskId);
  }

  async #land(taskId: string, { card, approvedHead: head }: MergeAuthorization): Promise<void> {
    const { settles, mergeCards } = this.#host;
    this.#release(taskId);
    mergeCards.merging(card.id);
    const { ok } = await settles.reportCardSettle(taskId, 'land', { actor: 'app', head });
    if (!ok) mergeCards.offerAgain(card.id);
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
