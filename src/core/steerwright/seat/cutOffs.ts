import { errorWords } from '../../../shared/common/errorWords.ts';
import {
  steerwrightAnswersAgain,
  steerwrightMovedOnGone,
  steerwrightMovedOnPaused,
} from '../../../shared/i18n/messages.ts';
import { type SaidPart, said, saidPart } from '../../../shared/i18n/said.ts';
import { providerServesRole } from '../../../shared/providers.ts';
import type { AccountReader } from '../../accounts/accountReader.ts';
import { cutOffBehind, noteFailedTurn } from '../../accounts/failedTurn.ts';
import type { ClickOutcome } from '../../cards/cardClick.ts';
import {
  STEERWRIGHT_MOVE_BACK_CARD_ID,
  USE_SAVED_RESET_ACTION_ID,
  USE_SAVED_RESETS_ACTION_ID,
} from '../../cards/hostCards.ts';
import type { ModelRef } from '../../session/contract.ts';
import type { SettingsStore } from '../../storage/settings/settingsStore.ts';
import type { TurnFailure } from '../turn.ts';
import { type Flagship, NO_SIGNED_IN_MODEL, providerNameOf } from './flagship.ts';
import { MOVE_CARD_ID, SeatMoves, type SeatMovesOptions } from './moves.ts';
import { PauseCards, type PauseCardsOptions, type SeatStop } from './pauseCards.ts';

export interface CutOffOptions extends SeatMovesOptions, PauseCardsOptions {
  readonly flagship: SeatMovesOptions['flagship'] &
    PauseCardsOptions['flagship'] &
    Pick<Flagship<unknown>, 'sibling' | 'ineligibilityReason'>;
  readonly accounts: Pick<AccountReader<unknown>, 'list' | 'get' | 'noteCutOff' | 'cutOff'>;
  readonly settings: SeatMovesOptions['settings'] &
    Pick<SettingsStore, 'getSteerwrightAccount' | 'setSteerwrightAccount'>;
  readonly cards: SeatMovesOptions['cards'] & PauseCardsOptions['cards'];
  readonly seat: {
    boundAccount(): string | undefined;
    modelRef(): ModelRef | null;
    preflightModel(): ModelRef | undefined;
    /** Something that stands on no account. */
    localOrchestrator(): unknown;
  };
  /** A line for the captain. */
  readonly tell: (note: string) => void;
  /** What waits for another try is due now. */
  readonly endWait: () => void;
  /** Reads anew how an account's sign-in and its client stand. */
  readonly readSignIn: (accountId: string) => Promise<unknown>;
  /** Reads what is left of an account's allowance anew. */
  readonly readAllowance: (accountId: string) => Promise<void>;
  /** Uses a saved reset of an account; rejects with the captain's words when none was used. */
  readonly redeemSavedReset?: ((accountId: string) => Promise<unknown>) | undefined;
  /** From now on the app uses the account's saved resets by itself; rejects with the captain's words when it can't. */
  readonly useSavedResets?: ((accountId: string) => Promise<unknown>) | undefined;
  /** Weighs a saved reset for an account whose allowance is spent. */
  readonly savedResetsSpent?: ((accountId: string) => void) | undefined;
}

/**
 * What becomes of the seat when its account stops serving: it goes on on another account of the provider, or waits and
 * tells the captain what can be done. Whether it has to wait is read from the accounts each time, so that a restart
 * finds it as it was.
 */
export class SeatCutOffs {
  readonly #options: CutOffOptions;
  readonly #moves: SeatMoves;
  readonly #cards: PauseCards;
  /** What the captain was last told of, so that they are told once. */
  #told: string | undefined;
  /** There was no account that the seat could ever stand on. */
  #hadNone: boolean;

  constructor(options: CutOffOptions) {
    this.#options = options;
    this.#moves = new SeatMoves(options);
    this.#cards = new PauseCards(options, this.#moves);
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
  failed(failure: TurnFailure): boolean {
    const { accounts, seat } = this.#options;
    const accountId = failure.thrown ? undefined : seat.boundAccount();
    if (accountId !== undefined && noteFailedTurn(accounts, accountId, failure)) {
      this.look(true);
      // The next turn may stand elsewhere by now, and then nothing that this one read waits for the account.
      if (this.#stop() === undefined) this.#options.endWait();
      return true;
    }
    const model = seat.modelRef();
    const isSignIn =
      failure.error.includes(NO_SIGNED_IN_MODEL) ||
      cutOffBehind(failure, model?.provider ?? '')?.class === 'signed_out';
    if (isSignIn) this.#cards.askToSignIn(model, seat.boundAccount());
    return isSignIn;
  }

  /** The seat answered. */
  served(): void {
    this.#told = undefined;
    this.#cards.withdrawAll();
  }

  /** The captain picked the model that the seat answers with. */
  modelPicked(): void {
    this.#moves.forgetWayBack();
  }

  /** What a press on a card about the seat sets off. */
  pressed(cardId: string, actionId: string): ClickOutcome {
    if (cardId === MOVE_CARD_ID) return this.#moves.leave();
    if (cardId === STEERWRIGHT_MOVE_BACK_CARD_ID) return this.#moves.goBack();
    const { redeemSavedReset, useSavedResets } = this.#options;
    if (actionId === USE_SAVED_RESET_ACTION_ID) return this.#recheck(redeemSavedReset);
    return this.#recheck(actionId === USE_SAVED_RESETS_ACTION_ID ? useSavedResets : undefined);
  }

  /** Reads anew how the seat's account stands, after what the press asked for. */
  #recheck(first?: (accountId: string) => Promise<unknown>): ClickOutcome {
    const { readAllowance, readSignIn, tell } = this.#options;
    const { accountId, pause } = this.#stop() ?? {};
    const read = pause?.class === 'no_headroom' ? readAllowance : readSignIn;
    return {
      afterwards: async () => {
        if (accountId !== undefined) {
          await first?.(accountId).catch((error: unknown) => {
            tell(errorWords(error));
          });
          await read(accountId);
        }
        // The press took the card down: what still holds is told again.
        this.#told &&= '';
      },
    };
  }

  /** What keeps the seat from serving, where it has no other account of its provider to go on with. */
  #stop(): SeatStop | undefined {
    const { accounts, flagship, seat, settings } = this.#options;
    if (seat.localOrchestrator()) return undefined;
    const providerId = this.#providerId();
    const account = flagship.accountOf(providerId);
    if (account === undefined) {
      if (providerId === undefined) return undefined;
      const areOff = accounts.list(providerId).length > 0;
      if (!areOff && !this.#isGone(settings.getSteerwrightAccount())) return undefined;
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
    const account = flagship.accountOf(providerId);
    if (left === null || account === undefined || seat.localOrchestrator()) return;
    if (this.#isGone(left)) {
      if (providerId === undefined || !flagship.isEligible(account.id)) return;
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
    const { flagship, seat, tell, endWait } = this.#options;
    this.#told = undefined;
    const account = flagship.accountOf(seat.preflightModel()?.provider);
    if (account && !seat.localOrchestrator())
      tell(steerwrightAnswersAgain({ provider: providerNameOf(account) }));
    endWait();
    // Otherwise the turn that answers takes them down.
    if (!isAwaited) this.#cards.withdrawAll();
  }

  #tellOnce(stop: SeatStop): void {
    const { flagship, settings, savedResetsSpent } = this.#options;
    const option = flagship.otherProviderOption(stop.providerId);
    const situation = JSON.stringify([stop, option]);
    if (situation === this.#told) return;
    this.#told = situation;
    this.#cards.show(stop, settings.getSteerwrightModel());
    if (stop.pause?.class === 'no_headroom' && stop.accountId) savedResetsSpent?.(stop.accountId);
  }
}
