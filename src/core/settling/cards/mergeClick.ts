import { type CardAction, type MergeEffect, mergeEffectOf } from '../../../shared/cards/actions.ts';
import type { Card } from '../../../shared/cards/card.ts';
import { cardEmitter } from '../../../shared/cards/ids.ts';
import { cardChangedMeanwhile, cardMergeMoved, cardMergeWaits } from '../../../shared/i18n/messages.ts';
import type { TaskRecord } from '../../../shared/records/task.ts';
import type { CardClick, ChoiceTaker } from '../../cards/cardClick.ts';
import { CardChoiceUnavailableError } from '../../cards/press.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import { type HeldMergeCards, versionPast } from './heldMergeCards.ts';
import { returnRefused } from './returnedCards.ts';

type Host = Pick<SettleServiceHost, 'approvals' | 'cards' | 'crew' | 'kept' | 'settles' | 'tasks'>;

/**
 * The captain's click to merge. On a crewmate's merge card it is a yes to the version that the card shows, kept in the same
 * write as the choice, so that neither can be lost without the other. What holds the merge only delays it.
 */
export function mergeClick(host: Host, held: Pick<HeldMergeCards, 'look' | 'showHeld'>): ChoiceTaker {
  const { approvals, cards, crew, kept, settles, tasks } = host;
  return (click) => {
    const { card, action, pressedLabel } = click;
    const { id, taskId = '' } = card;
    const task = tasks.get(taskId);
    const effect = mergeEffectOf(action);
    if (!task || !effect) throw new CardChoiceUnavailableError(cardMergeWaits());
    const isCrewmates = cardEmitter(id, taskId) === 'crewmate';
    if (effect.review === undefined) {
      refuseOtherVersion(held, task, card);
      if (isCrewmates) refuseWithoutOffer(host, task, card);
    }
    refuseOtherOffer(host, click);
    const isLocal = tasks.policiesOf(task).delivery.value === 'local-only';
    if (isLocal || !isCrewmates) {
      // The task's own work is what would go in, and not the reviewed change that the button names.
      if (effect.review !== undefined) throw new CardChoiceUnavailableError(cardMergeWaits());
      const { proceedWithOpen = false } = effect;
      const after = effect.after === 'continue' ? effect.after : undefined;
      const ask = { actor: 'captain', confirm: true, proceedWithOpen, after, head: card.headSha } as const;
      const mode = isLocal ? 'land' : 'merge-pr';
      return {
        alongside: () => {
          keepWhatWasSeen(host, task, card, effect);
          settles.keepAsked(taskId, mode, ask);
        },
        async afterwards() {
          const outcome = await settles.reportCardSettle(taskId, mode, ask);
          if (crew.sessions.isClosing) return;
          if (!isLocal || outcome.stop !== 'moved') return returnRefused(host, id, outcome);
          if (!cards.bringBack(id)) return;
          held.showHeld(id);
          await held.look(taskId);
        },
      };
    }
    const approval = approvals.fromCard(asPressed(card, action, pressedLabel), action.id);
    if (typeof approval === 'string') throw new CardChoiceUnavailableError(cardMergeWaits());
    return {
      alongside: () => {
        approvals.take(taskId, approval);
        keepWhatWasSeen(host, task, card, effect);
      },
      afterwards: async () => void (await kept.runMergeAuthorization(taskId)),
    };
  };
}

/** A change that went on since the card was drawn isn't merged on it, and the card says so from now on. */
function refuseOtherVersion(held: Pick<HeldMergeCards, 'showHeld'>, task: TaskRecord, card: Card): void {
  const version = versionPast(task, card);
  if (version === undefined) return;
  held.showHeld(card.id);
  throw new CardChoiceUnavailableError(cardMergeMoved({ version: version.slice(0, 7) }));
}

/** Where a change has a story, only what was recorded as offered is merged. */
function refuseWithoutOffer({ tasks }: Host, task: TaskRecord, card: Card): void {
  const hasStory = (tasks.delivery.changePresentation(task.id)?.revisions.length ?? 0) > 0;
  const offers = tasks.get(task.id)?.delivery?.completionOffers ?? [];
  if (hasStory && !offers.some(({ cardId }) => cardId === card.id)) {
    throw new CardChoiceUnavailableError(cardMergeWaits());
  }
}

/** The card may have been drawn again while the press was on its way, and the captain's yes is to what they saw. */
function refuseOtherOffer({ cards }: Host, { card, action, pressedOffer }: CardClick): void {
  const seen = pressedOffer === undefined ? undefined : cards.offered(card.id, pressedOffer);
  if (seen === undefined) return;
  if (card.headSha !== undefined && seen.headSha !== card.headSha) {
    throw new CardChoiceUnavailableError(cardMergeMoved({ version: card.headSha.slice(0, 7) }));
  }
  const pressed = seen.actions.find(({ id }) => id === action.id);
  if (pressed && mergeEffectOf(pressed)?.review !== mergeEffectOf(action)?.review) {
    throw new CardChoiceUnavailableError(cardChangedMeanwhile());
  }
}

/** What the card said of the time after the merge is what was agreed to. */
function keepWhatWasSeen(
  { tasks }: Host,
  { id: taskId, delivery }: TaskRecord,
  { id: cardId, offerId, headSha, requiredActions: actions = [] }: Card,
  { review }: MergeEffect,
): void {
  const reviewed = delivery?.mergeReviews?.find(({ id }) => id === review)?.headSha;
  if (offerId !== undefined && actions.length > 0) {
    const head = reviewed ?? headSha ?? delivery?.headSha ?? '';
    tasks.delivery.declareRequiredActions(taskId, { cardId, offerId, actions, head });
  } else if (delivery?.requiredActionOffer !== undefined) {
    tasks.delivery.recordPermissionRecords(taskId, { requiredActionOffer: undefined });
  }
  if (review === undefined && offerId !== undefined) tasks.delivery.recordMergeClick(taskId, cardId, offerId);
}

/** The button's words follow the checks, and only what the captain read on it counts. */
function asPressed(card: Card, { id, label }: CardAction, pressedLabel = label): Card {
  const actions = card.actions.map((action) =>
    action.id === id ? { ...action, label: pressedLabel } : action,
  );
  return { ...card, actions };
}
