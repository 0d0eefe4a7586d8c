import type { ActionArrival, ActionOffer } from '../../shared/actions/actionLine.ts';
import { type CardEffect, DECLINE_ACTION_ID } from '../../shared/cards/actions.ts';
import type { Card } from '../../shared/cards/card.ts';
import { escapeHtmlText } from '../../shared/common/htmlEscape.ts';
import type { HostCard } from '../cards/hostCard.ts';

/** How the ids of these cards begin. */
export const OFFERED_CARD = 'app-';

/** A change that only the captain's own click may finish: the click leads to its place in Settings. */
export function offeredCard(offer: ActionOffer): HostCard {
  const { cardId, title, paragraphs, label, danger, decline, arrival } = offer;
  return {
    id: cardId,
    title,
    meta: '',
    body: paragraphs.map((words) => `<p>${escapeHtmlText(words)}</p>`).join(''),
    actions: [
      { id: 'open', label, effect: opens(arrival), ...(danger ? { danger: true } : { default: true }) },
      declineAction(decline),
    ],
  };
}

/** A saved card of these with what its Decline does; its other button says that itself. */
export function offeredCardAgain({ id, title, body }: Card): HostCard {
  return { id, title, meta: '', body, actions: [declineAction('')] };
}

function declineAction(label: string): HostCard['actions'][number] {
  return { id: DECLINE_ACTION_ID, label, press: () => ({}) };
}

function opens({ section, fromHome, addressForm, ...arrival }: ActionArrival): CardEffect {
  const target = section === 'projects' || section === 'devices' ? section : 'settings';
  return {
    ...{ kind: 'open', target, ...arrival },
    ...(target === 'settings' && section && { section }),
    ...(fromHome && { fromHome }),
    ...(addressForm && { addressForm }),
  };
}
