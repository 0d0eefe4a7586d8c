import { SAVED_RESETS_PAGE } from '../../../shared/allowance/savedResetsPage.ts';
import { formatList } from '../../../shared/i18n/language.ts';
import { cardUseSavedResets } from '../../../shared/i18n/messages.ts';
import { type Said, type SaidPart, said } from '../../../shared/i18n/said.ts';
import { quotaProviderOf } from '../../../shared/modelNames.ts';
import { PROVIDER_CATALOG, providerOf } from '../../../shared/providers.ts';
import type { AccountRecord } from '../../../shared/records/account.ts';
import type { AccountReader } from '../../accounts/accountReader.ts';
import {
  type HostCards,
  STEERWRIGHT_MOVE_BACK_CARD_ID,
  type SteerwrightPauseClass,
  steerwrightPauseCardId,
} from '../../cards/hostCards.ts';
import { savedResetsWords } from '../../cards/hostCardWords.ts';
import type { ModelRef } from '../../session/contract.ts';
import { type Flagship, providerNameOf, type SeatPause } from './flagship.ts';
import { MOVE_CARD_ID, type SeatMoves } from './moves.ts';
import { cardParagraph } from './seatWords.ts';

const SIGN_IN_CARD_ID = 'card-zw-auth';
/** Stands on the sign-in card where another has its provider's name. */
const SIGN_IN_CARD_LABEL = 'steerwright';

const PAUSE_CLASSES: readonly SteerwrightPauseClass[] = ['no_headroom', 'signed_out', 'refused', 'client'];
/** The cards that say why the seat can't serve. */
const PAUSE_CARDS: readonly string[] = [
  SIGN_IN_CARD_ID,
  MOVE_CARD_ID,
  ...PAUSE_CLASSES.map(steerwrightPauseCardId),
];

/** Whether the card is about where the seat stands, so that its buttons are for the seat. */
export function isSeatCard(cardId: string): boolean {
  return cardId === STEERWRIGHT_MOVE_BACK_CARD_ID || PAUSE_CARDS.includes(cardId);
}

/** What the seat stands on can't serve. */
export interface SeatStop {
  readonly providerId: string;
  /** None when the account is gone. */
  readonly accountId?: string;
  readonly pause?: SeatPause | undefined;
  /** A sentence for the captain. */
  readonly why: SaidPart;
}

export interface PauseCardsOptions {
  /** How many resets of its allowance the account has saved up, as last read. */
  readonly savedResetsOf?: ((accountId: string) => number) | undefined;
  /** Whether the account could use its saved resets by itself, and doesn't yet. */
  readonly offersSavedResets?: ((accountId: string) => boolean) | undefined;
  readonly flagship: Pick<Flagship<unknown>, 'accessOf'>;
  readonly accounts: Pick<AccountReader<unknown>, 'get'>;
  readonly cards: Pick<HostCards, 'addAuthDecisionCard' | 'addSteerwrightPauseCard' | 'withdrawHostCard'>;
}

/** The cards that tell the captain why the steerwright can't answer, and what they can do. */
export class PauseCards {
  readonly #options: PauseCardsOptions;
  readonly #moves: Pick<SeatMoves, 'offerInsteadOf'>;

  constructor(options: PauseCardsOptions, moves: Pick<SeatMoves, 'offerInsteadOf'>) {
    this.#options = options;
    this.#moves = moves;
  }

  /**
   * Shows what the stop needs, and takes down what an earlier one did. A sign-in is asked for whatever else there is,
   * since nothing but the captain mends it.
   */
  show(stop: SeatStop, model: ModelRef | null): void {
    const isSignedOut = stop.pause?.class === 'signed_out';
    if (isSignedOut) this.askToSignIn(model, stop.accountId);
    const isMoveOffered = this.#moves.offerInsteadOf(stop.providerId, stop.why);
    const pauseCard = isSignedOut || isMoveOffered ? undefined : this.#showPause(stop);
    const shown = [isSignedOut && SIGN_IN_CARD_ID, isMoveOffered && MOVE_CARD_ID, pauseCard];
    this.#withdraw(PAUSE_CARDS.filter((id) => !shown.includes(id)));
  }

  askToSignIn(model: ModelRef | null, accountId: string | undefined): void {
    const { accounts, cards, flagship } = this.#options;
    const account = accountId === undefined ? undefined : accounts.get(accountId);
    const access = account && flagship.accessOf(account);
    const words = access === undefined ? signInWords(model) : said('steerwrightClaudeAccess');
    cards.addAuthDecisionCard(SIGN_IN_CARD_ID, SIGN_IN_CARD_LABEL, cardParagraph(words), { access });
  }

  /** The seat serves again. */
  withdrawAll(): void {
    this.#withdraw(PAUSE_CARDS);
  }

  #showPause({ providerId, accountId, pause, why }: SeatStop): string {
    const { accounts, cards } = this.#options;
    const { class: pauseClass } = pause ?? { class: 'no_headroom' };
    const account = accountId === undefined ? undefined : accounts.get(accountId);
    const goesOn = pause?.resetsAt === undefined ? [] : [said('steerwrightGoesOn')];
    const resets = pauseClass === 'no_headroom' && account ? this.#savedResetsWords(account) : '';
    cards.addSteerwrightPauseCard({
      pause: pauseClass,
      body: cardParagraph(why, ...goesOn) + (resets && `<p>${resets}</p>`),
      hasSavedReset: resets !== '',
      offersSavedResets: resets !== '' && account !== undefined && this.#offersSavedResets(account),
      providerName: account ? providerNameOf(account) : (providerOf(providerId)?.name ?? providerId),
      accountId,
    });
    return steerwrightPauseCardId(pauseClass);
  }

  #offersSavedResets({ id }: AccountRecord): boolean {
    return this.#options.offersSavedResets?.(id) === true;
  }

  #savedResetsWords(account: AccountRecord): string {
    const { id, label, providerId } = account;
    const count = this.#options.savedResetsOf?.(id) ?? 0;
    return savedResetsWords(
      { account: label, count, usagePage: SAVED_RESETS_PAGE[quotaProviderOf(providerId)] },
      this.#offersSavedResets(account) ? [cardUseSavedResets()] : [],
    );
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
