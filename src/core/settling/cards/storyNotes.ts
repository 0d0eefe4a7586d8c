import { CAPTAIN_DECIDES, type CardAction, mergeEffectOf } from '../../../shared/cards/actions.ts';
import type { Card } from '../../../shared/cards/card.ts';
import { hookClass } from '../../../shared/codeNames.ts';
import { said, saidMark } from '../../../shared/i18n/said.ts';
import { approvalsOf } from '../../../shared/records/mergeApproval.ts';
import { heldMergeOf, withMergeBack, withMergeHeld } from '../../cards/heldMerge.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import type { MergeCards } from '../settlingCore.ts';

type Host = Pick<SettleServiceHost, 'cards' | 'tasks'>;

/**
 * The merge cards of tasks that merge by themselves. The app takes their merge, so the captain is shown them as notes, and
 * only once the change is in.
 */
export class StoryNotes implements MergeCards {
  readonly #host: Host;

  constructor(host: Host) {
    this.#host = host;
  }

  merging(cardId: string): void {
    const card = this.#host.cards.get(cardId);
    if (card && !heldMergeOf(card)) this.#host.cards.redraw(withMergeHeld(card, 'cardMergeNext'));
  }

  offerAgain(cardId: string): void {
    const { cards } = this.#host;
    const card = cards.get(cardId);
    if (card === undefined) return;
    const whole = heldMergeOf(card)?.reason === 'cardMergeNext' ? withMergeBack(card) : card;
    // The app has tried; from here on it is the captain's to decide.
    cards.redraw({ ...whole, actions: whole.actions.map(forCaptain) });
    cards.letThrough(cardId);
  }

  /** Lets the captain have the notes of a task whose merges are over, while the task goes on. */
  look(taskId: string): void {
    const { cards, tasks } = this.#host;
    const task = tasks.get(taskId);
    if (task?.status !== 'active') return;
    for (const card of cards.about(taskId)) {
      if (card.ended || heldMergeOf(card)?.reason !== 'cardMergeNext') continue;
      const approval = approvalsOf(task.delivery).findLast(({ card: from }) => from.id === card.id);
      if (approval === undefined || approval.status === 'standing') continue;
      if (approval.status === 'consumed') {
        cards.redraw(this.onceMerged(card));
        cards.letThrough(card.id);
      } else this.offerAgain(card.id);
    }
  }

  /** Whether the captain sees the card only after the app has merged. */
  holdsUntilMerge(card: Card): boolean {
    const task = this.#host.tasks.get(card.taskId ?? '');
    if (task === undefined || card.author !== 'crewmate' || card.awaiting === 'answer') return false;
    if (heldMergeOf(card)?.reason === 'cardMergeNext') return task.status === 'active';
    const merge = card.actions.map(mergeEffectOf).find((effect) => effect !== undefined);
    if (merge === undefined || merge.asks_first || card.offerId !== undefined) return false;
    return task.status === 'active' && this.#host.tasks.policiesOf(task).autonomy.value;
  }

  /** The note with who merged its change, in place of the line that said so beforehand. */
  onceMerged(card: Card): Card {
    if (heldMergeOf(card)?.reason !== 'cardMergeNext') return card;
    const { actions: _, ...whole } = withMergeBack(card);
    const { delivery } = this.#host.tasks.get(card.taskId ?? '') ?? {};
    const isApps = approvalsOf(delivery).some(
      ({ card: from, issuer, status }) =>
        from.id === card.id && issuer === 'autonomy' && status === 'consumed',
    );
    return {
      ...whole,
      actions: [],
      body: mergedWords(isApps || delivery?.mergeClick === undefined) + whole.body,
    };
  }
}

/** What a story note says of its merge once that has happened. */
export function mergedWords(byApp: boolean): string {
  const fact = said(byApp ? 'cardMergedByApp' : 'cardMergedByCaptain');
  return `<p class="${hookClass('muted')}">${saidMark(fact)}</p>`;
}

function forCaptain(action: CardAction): CardAction {
  const merge = mergeEffectOf(action);
  return merge ? { ...action, effect: { ...merge, asks_first: CAPTAIN_DECIDES } } : action;
}
