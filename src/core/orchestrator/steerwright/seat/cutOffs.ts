import { isAuthFailureMessage } from '../../../../shared/authFailure.ts';
import { formatList } from '../../../../shared/i18n/language.ts';
import {
  steerwrightAllowanceUnread,
  steerwrightAnswersAgain,
  steerwrightMovedOnGone,
  steerwrightMovedOnPaused,
} from '../../../../shared/i18n/messages.ts';
import { type Said, type SaidPart, said, saidPart } from '../../../../shared/i18n/said.ts';
import { PROVIDER_CATALOG, providerOf, providerServesRole } from '../../../../shared/providers.ts';
import type { AccountReader } from '../../../accounts/accountReader.ts';
import type { ModelRef } from '../../../session/contract.ts';
import type { ClickOutcome } from '../../cards/cardClick.ts';
import {
  type HostCards,
  STEERWRIGHT_MOVE_BACK_CARD_ID,
  STEERWRIGHT_MOVE_CARD_ID,
  type SteerwrightPauseClass,
  steerwrightPauseCardId,
} from '../../cards/hostCards.ts';
import { CardChoiceUnavailableError } from '../../cards/press.ts';
import type { TurnFailure } from '../turn.ts';
import { type Flagship, NO_SIGNED_IN_MODEL, providerNameOf, type SeatPause } from './flagship.ts';
import { SeatMoves, type SeatMovesOptions } from './moves.ts';
import { cardParagraph } from './seatWords.ts';

const SIGN_IN_CARD_ID = 'card-zw-auth';
/** Stands on the sign-in card where another has its provider's name. */
const SIGN_IN_CARD_LABEL = 'steerwright';

const PAUSE_CLASSES: readonly SteerwrightPauseClass[] = ['no_headroom', 'signed_out', 'refused', 'client'];
/** The cards that say why the seat can't serve. */
const PAUSE_CARDS: readonly string[] = [
  SIGN_IN_CARD_ID,
  STEERWRIGHT_MOVE_CARD_ID,
  ...PAUSE_CLASSES.map(steerwrightPauseCardId),
];

/** Whether the card is about where the seat stands, so that its buttons are for the seat. */
export function isSeatCard(cardId: string): boolean {
  return cardId === STEERWRIGHT_MOVE_BACK_CARD_ID || PAUSE_CARDS.includes(cardId);
}

export interface CutOffOptions extends SeatMovesOptions {
  readonly flagship: SeatMovesOptions['flagship'] &
    Pick<Flagship<unknown>, 'sibling' | 'ineligibilityReason' | 'accessOf'>;
  readonly accounts: Pick<AccountReader<unknown>, 'get' | 'noteCutOff' | 'cutOff'>;
  readonly cards: SeatMovesOptions['cards'] &
    Pick<HostCards, 'addAuthDecisionCard' | 'addSteerwrightPauseCard'>;
  readonly seat: {
    boundAccount(): string | undefined;
    modelRef(): ModelRef | null;
    /** Something that stands on no account. */
    localOrchestrator(): unknown;
  };
  /** A line for the captain. */
  readonly tell: (note: string) => void;
  /** What waits for another try is due now. */
  readonly endWait: () => void;
  /** Reads what is left of an account's allowance anew. */
  readonly readAllowance?: ((accountId: string) => Promise<void>) | undefined;
  /** Weighs a saved reset for an account whose allowance is spent. */
  readonly savedResetsSpent?: ((accountId: string) => void) | undefined;
}

/** What the seat stands on can't serve. */
interface Stop {
  readonly providerId: string;
  /** None when the account is gone. */
  readonly accountId?: string;
  readonly pause?: SeatPause | undefined;
  /** A sentence for the captain. */
  readonly why: SaidPart;
}

/**
 * What becomes of the seat when its account stops serving: it goes on on another account of the provider, or waits and
 * tells the captain what can be done. Whether it has to wait is read from the accounts each time, so that a restart
 * finds it as it was.
 */
export class SeatCutOffs {
  readonly #options: CutOffOptions;
  readonly #moves: SeatMoves;
  /** What the captain was last told of, so that they are told once. */
  #told: string | undefined;
  /** There was no account that the seat could ever stand on. */
  #hadNone: boolean;

  constructor(options: CutOffOptions) {
    this.#options = options;
    this.#moves = new SeatMoves(options);
    this.#hadNone = options.flagship.accountOf() === undefined;
  }

  /** Why no turn can start on the seat, in the captain's words; nothing while it serves. */
  paused(): SaidPart | undefined {
    return this.#stop()?.why;
  }

  /** Looks at the seat before a turn. `isAwaited` says whether anything waits for one: nobody else has to hear. */
  look(isAwaited: boolean): void {
    if (isAwaited) this.#goOnBeside();
    const stop = this.#stop();
    if (stop === undefined) {
      if (this.#told !== undefined) this.#goOn(isAwaited);
    } else if (isAwaited) this.#tellOnce(stop);
  }

  /** An account changed, or its allowance was read, or time went by. */
  reviewWayBack(): void {
    this.#moves.reviewWayBack();
  }

  /** What the captain connects when there was nothing to stand on is where the seat goes. */
  accountsChanged(): void {
    const { flagship, settings } = this.#options;
    const hadNone = this.#hadNone;
    this.#hadNone = flagship.accountOf() === undefined;
    if (!hadNone || this.#hadNone) return;
    const stop = this.#stop();
    if (stop && stop.accountId === undefined) settings.setSteerwrightBinding(null, null);
  }

  /** A turn failed. Answers whether the seat has told the captain what to do, so that no failure card says it again. */
  failed({ error, cutOff, thrown }: TurnFailure): boolean {
    const { accounts, seat } = this.#options;
    const isSignIn = isAuthFailureMessage(error) || error.includes(NO_SIGNED_IN_MODEL);
    const accountId = thrown ? undefined : seat.boundAccount();
    const seen = cutOff ?? (isSignIn ? ({ class: 'signed_out' } as const) : undefined);
    if (accountId !== undefined && seen) {
      accounts.noteCutOff(accountId, seen);
      if (accounts.cutOff(accountId)) {
        this.look(true);
        return true;
      }
    }
    if (isSignIn) this.#askToSignIn(seat.modelRef());
    return isSignIn;
  }

  /** The seat answered. */
  served(): void {
    this.#told = undefined;
    this.#withdraw(PAUSE_CARDS);
  }

  /** The captain picked the model that the seat answers with. */
  modelPicked(): void {
    this.#moves.forgetWayBack();
  }

  /** What a press on a card about the seat sets off. */
  pressed(cardId: string): ClickOutcome {
    if (cardId === STEERWRIGHT_MOVE_CARD_ID) return this.#moves.leave();
    if (cardId === STEERWRIGHT_MOVE_BACK_CARD_ID) return this.#moves.goBack();
    return this.#recheck();
  }

  #recheck(): ClickOutcome {
    const { readAllowance } = this.#options;
    if (readAllowance === undefined) throw new CardChoiceUnavailableError(steerwrightAllowanceUnread());
    const accountId = this.#stop()?.accountId;
    return {
      afterwards: async () => {
        if (accountId !== undefined) await readAllowance(accountId);
        // The press took the card down: what still holds is told again.
        this.#told &&= '';
      },
    };
  }

  /** What keeps the seat from serving, where it has no other account of its provider to go on with. */
  #stop(): Stop | undefined {
    const { flagship, seat, settings } = this.#options;
    if (seat.localOrchestrator()) return undefined;
    const providerId = this.#providerId();
    const account = flagship.accountOf(providerId);
    if (account === undefined) {
      if (providerId === undefined || !this.#isGone(settings.getSteerwrightAccount())) return undefined;
      const hasOther = flagship.otherProviderOption(providerId) !== undefined;
      return {
        providerId,
        why: saidPart(said(hasOther ? 'steerwrightAccountDisconnected' : 'steerwrightNoAccount')),
      };
    }
    const { id: accountId } = account;
    const why = flagship.ineligibilityReason(accountId);
    if (why === undefined || flagship.sibling(accountId)) return undefined;
    return { providerId: account.providerId, accountId, pause: flagship.pause(accountId), why };
  }

  /** The provider of the chosen model; a leftover of one that serves nothing is no choice. */
  #providerId(): string | undefined {
    const provider = this.#options.settings.getSteerwrightModel()?.provider;
    return provider !== undefined && providerServesRole(provider, 'steerwright') ? provider : undefined;
  }

  #isGone(accountId: string | null): accountId is string {
    return accountId !== null && this.#options.accounts.get(accountId)?.enabled !== true;
  }

  /** Leaves an account that is gone or can't serve for another of its provider, where there is one. */
  #goOnBeside(): void {
    const { flagship, seat, settings } = this.#options;
    const left = settings.getSteerwrightAccount();
    const providerId = this.#providerId();
    if (left === null || providerId === undefined || seat.localOrchestrator()) return;
    const account = flagship.accountOf(providerId);
    if (account === undefined) return;
    if (this.#isGone(left)) {
      if (!flagship.isEligible(account.id)) return;
      const picked = `picked ${account.label}: an account of the same provider that can serve`;
      this.#moveTo(account, ['seat rebound', `${left}: unavailable`, picked], steerwrightMovedOnGone);
    } else if (account.id === left) {
      const sibling = flagship.isEligible(left) ? undefined : flagship.sibling(left);
      if (sibling === undefined) return;
      const picked = `picked ${sibling.label}: an account of the same provider with allowance left`;
      const why = `${left}: ${flagship.pause(left)?.class}`;
      this.#moveTo(sibling, ['seat rebound', why, picked], steerwrightMovedOnPaused);
    }
  }

  #moveTo(
    { id: accountId, label: account }: { readonly id: string; readonly label: string },
    reasons: readonly string[],
    note: (fills: { readonly account: string }) => string,
  ): void {
    const { settings, recordDecision, tell, endWait } = this.#options;
    settings.setSteerwrightAccount(accountId);
    recordDecision?.({ accountId, reasons });
    this.#told = undefined;
    tell(note({ account }));
    endWait();
  }

  #goOn(isAwaited: boolean): void {
    const { flagship, tell, endWait } = this.#options;
    this.#told = undefined;
    const account = flagship.accountOf(this.#providerId());
    if (account) tell(steerwrightAnswersAgain({ provider: providerNameOf(account) }));
    endWait();
    // Otherwise the turn that answers takes them down.
    if (!isAwaited) this.#withdraw(PAUSE_CARDS);
  }

  #tellOnce(stop: Stop): void {
    const { flagship, savedResetsSpent } = this.#options;
    const option = flagship.otherProviderOption(stop.providerId);
    const situation = JSON.stringify([stop, option]);
    if (situation === this.#told) return;
    this.#told = situation;
    const raised = this.#raiseCards(stop);
    this.#withdraw(PAUSE_CARDS.filter((id) => !raised.includes(id)));
    if (stop.pause?.class === 'no_headroom' && stop.accountId) savedResetsSpent?.(stop.accountId);
  }

  /** The cards that say why and what can be done; answers their ids. */
  #raiseCards({ providerId, accountId, pause, why }: Stop): readonly string[] {
    const { accounts, cards, settings } = this.#options;
    const account = accounts.get(accountId ?? '');
    const isSignedOut = pause?.class === 'signed_out';
    if (isSignedOut) this.#askToSignIn(settings.getSteerwrightModel(), accountId);
    const signIn = isSignedOut ? [SIGN_IN_CARD_ID] : [];
    if (this.#moves.offerInsteadOf(providerId, why)) return [...signIn, STEERWRIGHT_MOVE_CARD_ID];
    if (isSignedOut) return signIn;
    const body =
      pause?.class === 'no_headroom' ? cardParagraph(why, said('steerwrightGoesOn')) : cardParagraph(why);
    const { class: pauseClass = 'no_headroom' } = pause ?? {};
    const providerName = account ? providerNameOf(account) : (providerOf(providerId)?.name ?? providerId);
    cards.addSteerwrightPauseCard({ pause: pauseClass, body, providerName, accountId });
    return [steerwrightPauseCardId(pauseClass)];
  }

  #askToSignIn(model: ModelRef | null, accountId = this.#options.seat.boundAccount()): void {
    const { accounts, cards, flagship } = this.#options;
    const account = accounts.get(accountId ?? '');
    const access = account && flagship.accessOf(account);
    const words = access === undefined ? signInWords(model) : said('steerwrightClaudeAccess');
    cards.addAuthDecisionCard(SIGN_IN_CARD_ID, SIGN_IN_CARD_LABEL, cardParagraph(words), { access });
  }

  #withdraw(cardIds: readonly string[]): void {
    for (const id of cardIds) this.#options.cards.withdrawHostCard(id, 'recovered');
  }
}

/** Never the provider's own words: they can hold the key that it refused. */
function signInWords(model: ModelRef | null): Said {
  const provider = model === null ? undefined : providerOf(model.provider)?.name;
  if (provider !== undefined) return said('steerwrightNeedsSignIn', { provider });
  const able = PROVIDER_CATALOG.filter(({ roles }) => roles.includes('steerwright')).map(({ name }) => name);
  return said('steerwrightProviderUnknown', { providers: formatList(able) });
}
