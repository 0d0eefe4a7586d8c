import { type CardAction, DECLINE_ACTION_ID, mergeEffectOf } from '../../shared/cards/actions.ts';
import type { Card } from '../../shared/cards/card.ts';
import { cardPresentation } from '../../shared/cards/stack.ts';
import { mergeClosesLine } from '../../shared/cards/text.ts';
import { keptLabel } from '../../shared/cards/words.ts';
import { said } from '../../shared/i18n/said.ts';

/**
 * The card as it is drawn: its buttons in footer order, with the app's Decline on a decision, and on a merge card what
 * the merge does to its task. Neither is saved, so both follow the language and the task's other cards.
 */
export function drawnCard(card: Card, othersAsk: (card: Card) => boolean): Card {
  const actions = footerActions(card);
  const closes =
    card.author === 'crewmate' && card.actions.some((each) => mergeEffectOf(each)?.after === 'close');
  // An empty body stands for a saved story, which the window draws whole.
  if (!closes || card.body === '') return { ...card, actions };
  return { ...card, actions, body: card.body + mergeClosesLine(!othersAsk(card)) };
}

/** The choices, then the default one, then the app's own way to say no where the author gave none. */
export function footerActions(card: Card): CardAction[] {
  const choices = card.actions.map((action) => ({ ...action, variant: action.variant ?? variantOf(action) }));
  const ordered = [...choices.filter((each) => !each.default), ...choices.filter((each) => each.default)];
  const declinable = cardPresentation(card) === 'decision' && !choices.some(({ declines }) => declines);
  return declinable ? [...ordered, appDecline()] : ordered;
}

function variantOf(action: CardAction): CardAction['variant'] {
  if (action.danger) return 'danger';
  return action.default ? 'primary' : 'secondary';
}

function appDecline(): CardAction {
  return { id: DECLINE_ACTION_ID, ...keptLabel(said('cardDecline')), variant: 'ghost', declines: true };
}
