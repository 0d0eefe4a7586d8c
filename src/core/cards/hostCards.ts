import type { CardAction } from '../../shared/cards/actions.ts';
import {
  DECISION_CARD_PRIORITY,
  HOST_CARD_PRIORITY,
  NOTE_CARD_PRIORITY,
  STEERWRIGHT_CARD_META,
} from '../../shared/cards/card.ts';
import { STEERWRIGHT_CARD_PREFIX } from '../../shared/cards/ids.ts';
import { keptLabel, keptTitle } from '../../shared/cards/words.ts';
import { type Said, said } from '../../shared/i18n/said.ts';
import type { CutOffClass } from '../../shared/records/event.ts';
import type { CardExits } from './cardExits.ts';
import type { CardServiceHost } from './cardHost.ts';
import type { CardStack, WrittenCard } from './cardStack.ts';
import { hostCardWidth } from './cardWidth.ts';
import type { HostCard } from './hostCard.ts';

export const STEERWRIGHT_MOVE_BACK_CARD_ID = 'card-zw-move-back';
export const STEERWRIGHT_PICTURES_CARD_ID = 'card-zw-pictures';

/** What a click on the cards about the steerwright's seat names. */
export const MOVE_SEAT_ACTION_ID = 'move-flagship';
export const RECHECK_ALLOWANCE_ACTION_ID = 'recheck-allowance';
export const USE_SAVED_RESET_ACTION_ID = 'use-saved-reset';
export const USE_SAVED_RESETS_ACTION_ID = 'use-saved-resets';
export const OPEN_SETTINGS_ACTION_ID = 'open-settings';

/** What a pause of the steerwright's seat stands for: a cut-off of its account, or a client that is missing. */
export type SteerwrightPauseClass = CutOffClass | 'client';

/** Why the steerwright's seat cannot serve. */
export interface SteerwrightPause {
  readonly pause: SteerwrightPauseClass;
  readonly body: string;
  readonly providerName: string;
  /** The one account that is paused; none when there is no account to serve. */
  readonly accountId?: string | undefined;
  /** The account has a saved reset that would let it serve again. */
  readonly hasSavedReset?: boolean;
  /** The account could use its saved resets by itself, and doesn't yet. */
  readonly offersSavedResets?: boolean;
}

/** A way back for the seat. */
export interface SteerwrightMoveBack {
  readonly providerName: string;
  readonly body: string;
}

export interface AuthDecisionOptions {
  /** Where the refused access of a Claude login comes from, such as "claude-settings". */
  readonly access?: string | undefined;
  /** The account that signing in restores. */
  readonly restoreAccountId?: string | undefined;
}

export function steerwrightPauseCardId(pause: SteerwrightPauseClass): string {
  return `${STEERWRIGHT_CARD_PREFIX}${pause.replaceAll('_', '-')}`;
}

/**
 * The app's own cards, each under a fixed id: a raiser may repeat itself, and only what shows something else makes a new
 * offer. Bodies are markup: the raiser words them with `saidMark`, and escapes what others wrote.
 */
export class HostCards {
  readonly #host: CardServiceHost;
  readonly #stack: CardStack;
  readonly #exits: CardExits;

  constructor(host: CardServiceHost, stack: CardStack, exits: CardExits) {
    this.#host = host;
    this.#stack = stack;
    this.#exits = exits;
  }

  addSteerwrightPauseCard({
    pause,
    body,
    accountId,
    hasSavedReset,
    offersSavedResets,
  }: SteerwrightPause): void {
    const title = accountId === undefined ? 'cardSteerwrightNeedsAccount' : 'cardSteerwrightPaused';
    const recheck = { id: RECHECK_ALLOWANCE_ACTION_ID, ...keptLabel(said('cardRecheckAllowance')) };
    const reset = { id: USE_SAVED_RESET_ACTION_ID, ...keptLabel(said('cardUseSavedReset')) };
    const resets = { id: USE_SAVED_RESETS_ACTION_ID, ...keptLabel(said('cardUseSavedResets')) };
    this.put({
      ...aboutSteerwright(steerwrightPauseCardId(pause), said(title), body),
      actions: [
        ...(hasSavedReset ? [reset] : []),
        ...(offersSavedResets ? [resets] : []),
        ...(accountId === undefined ? [] : [recheck]),
        openSettings(),
      ],
    });
  }

  /** Offers the way back to an account that the steerwright's seat had to leave. */
  addSteerwrightMoveBackCard(offer: SteerwrightMoveBack): void {
    const provider = offer.providerName;
    const title = said('cardSteerwrightMoveBack', { provider });
    this.#putFirst({
      ...aboutSteerwright(STEERWRIGHT_MOVE_BACK_CARD_ID, title, offer.body),
      actions: [
        { id: MOVE_SEAT_ACTION_ID, ...keptLabel(said('cardMoveBackTo', { provider })), default: true },
      ],
    });
  }

  /** A sign-in that an account, a task or the steerwright needs. `providerName` stands as the card's author line. */
  addAuthDecisionCard(
    id: string,
    providerName: string,
    body: string,
    { access, restoreAccountId, taskId }: AuthDecisionOptions & { readonly taskId?: string } = {},
  ): void {
    const signIn: CardAction = {
      id: 'sign-in',
      ...keptLabel(said('cardSignInTo', { provider: providerName })),
      default: true,
      effect: { kind: 'host', op: 'restore-account', ...(restoreAccountId && { arg: restoreAccountId }) },
    };
    this.#putFirst({
      id,
      ...(taskId !== undefined && { taskId }),
      author: 'host',
      priority: HOST_CARD_PRIORITY,
      ...keptTitle(said(access === undefined ? 'cardProviderSignIn' : 'cardClaudeAccessRefused')),
      meta: providerName,
      body,
      actions: [restoreAccountId === undefined ? openSettings() : signIn],
    });
  }

  /** The sign-in works again. */
  clearAuthDecisionCard(id: string): void {
    this.withdrawHostCard(id, 'recovered');
  }

  /**
   * Raises a declared card. A decision without a task stands as a row of its own in the task graph until it is made; what
   * is about the steerwright itself comes before every decision, and is none. Whatever `also` writes is kept with the card
   * or not at all. Throws where a button would do nothing.
   */
  raiseHostCard({ title, actions, ...card }: HostCard, also?: () => void): void {
    const { id, taskId } = card;
    const { capture } = this.#host.tasks;
    if (actions.some(({ effect, until }) => !effect && !until) && !this.#host.isServed(id)) {
      throw new Error(
        `Nobody serves the buttons of ${id}: its area's start….ts names it to cardActions.serves`,
      );
    }
    const isDecision = actions.length > 0 && !id.startsWith(STEERWRIGHT_CARD_PREFIX);
    const file = isDecision && taskId === undefined && capture.openCardTaskFor(id) === undefined;
    const written = {
      ...card,
      ...keptTitle(title),
      author: 'host',
      priority: isDecision
        ? DECISION_CARD_PRIORITY
        : actions.length > 0
          ? HOST_CARD_PRIORITY
          : NOTE_CARD_PRIORITY,
      actions: actions.map(({ label, press: _, ...action }) => ({ ...action, ...keptLabel(label) })),
    } as const;
    const record = () => {
      if (file) capture.fileCardOperation({ cardId: id, title: written.title });
      also?.();
    };
    this.put(written, file || also ? record : undefined);
  }

  withdrawHostCard(id: string, reason: string): void {
    const card = this.#stack.cards.get(id);
    if (card) this.#exits.withdraw(card, 'host', 'host-withdrawal', reason);
  }

  /** Raises a whole card of the app's, or revises it where it shows something else now. */
  put(card: WrittenCard, also?: () => unknown): void {
    const { width: _, ...rest } = card;
    const width = hostCardWidth(card);
    this.#stack.put({ ...rest, ...(width && { width }) }, { also });
  }

  /** Raises a card whose first words stand, however often its raiser repeats itself. */
  #putFirst(card: WrittenCard): void {
    if (!this.#stack.cards.has(card.id)) this.put(card);
  }
}

function aboutSteerwright(id: string, title: Said, body: string): WrittenCard {
  return {
    id,
    author: 'host',
    priority: HOST_CARD_PRIORITY,
    ...keptTitle(title),
    meta: STEERWRIGHT_CARD_META,
    body,
    actions: [],
  };
}

function openSettings(): CardAction {
  return {
    id: OPEN_SETTINGS_ACTION_ID,
    ...keptLabel(said('cardOpenSettings')),
    default: true,
    effect: { kind: 'open', target: 'subscriptions' },
  };
}
