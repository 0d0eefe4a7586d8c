/*
 * Builds the card that offers a correction to the captain, with its text and its two buttons. It
 * only puts together what it is given: who handles a press is decided by the caller, and
 * `offerCard` joins the body and the actions.
 */
import { DECLINE_ACTION_ID } from '../../../shared/cards/actions.ts';
import { escapeCardText } from '../../../shared/cards/text.ts';
import { said, saidMark } from '../../../shared/i18n/said.ts';
import { CORRECTION_OFFER_WORDS } from '../../../shared/words/correctionWords.ts';
import type { ClickOwner } from '../../cards/cardClick.ts';
import type { HostCard } from '../../cards/hostCard.ts';
import type { CorrectionOffer } from './correctionInput.ts';

/**
 * The keys are those of the saved `CorrectionOffer`, which keeps these ids with the offer. Other
 * values would no longer match the offers already saved.
 */
export const OFFER_ACTION_IDS = { keepActionId: 'keep', declineActionId: DECLINE_ACTION_ID } as const;

export interface OfferedWords extends Pick<CorrectionOffer, 'text'> {
  readonly project: string;
  /** The words of the direction that this would take the place of. */
  readonly replaces?: string | undefined;
  /** It was chosen before, and could not be saved. */
  readonly isUnsaved?: boolean;
}

export interface OfferPresses {
  readonly keep: ClickOwner;
  readonly decline: ClickOwner;
}

/** Offers to keep a correction for all later work on its project. */
export function offerCard(id: string, offered: OfferedWords, presses: OfferPresses): HostCard {
  return {
    id,
    title: CORRECTION_OFFER_WORDS.title,
    meta: '',
    body: offerBody(offered),
    actions: offerActions(presses),
  };
}

/**
 * Needs no words of the offer, so the buttons can be built again from the presses alone.
 */
export function offerActions({ keep, decline }: OfferPresses): HostCard['actions'] {
  const { keepActionId, declineActionId } = OFFER_ACTION_IDS;
  return [
    { id: keepActionId, label: CORRECTION_OFFER_WORDS.keep, default: true, press: keep },
    { id: declineActionId, label: CORRECTION_OFFER_WORDS.decline, declines: true, press: decline },
  ];
}

/**
 * The notice of a failed save comes first, then the new words, then those they would replace. Both
 * texts are escaped because they land in markup: `"sign in"` becomes `&quot;sign in&quot;`.
 */
function offerBody({ project, text, replaces, isUnsaved }: OfferedWords): string {
  return [
    ...(isUnsaved ? [saidMark(said('correctionNotSaved'), 'p')] : []),
    saidMark(said('correctionOffer', { project }), 'p'),
    `<blockquote><strong>${escapeCardText(text)}</strong></blockquote>`,
    ...(replaces === undefined
      ? []
      : [saidMark(said('correctionReplaces'), 'p'), `<blockquote>${escapeCardText(replaces)}</blockquote>`]),
  ].join('');
}
