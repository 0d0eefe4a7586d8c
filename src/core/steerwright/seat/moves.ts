import { STEERWRIGHT_CARD_META } from '../../../shared/cards/card.ts';
import { steerwrightMoveGone } from '../../../shared/i18n/messages.ts';
import { type SaidPart, said } from '../../../shared/i18n/said.ts';
import type { AccountReader } from '../../accounts/accountReader.ts';
import type { ClickOutcome } from '../../cards/cardClick.ts';
import { type HostCards, MOVE_SEAT_ACTION_ID, STEERWRIGHT_MOVE_BACK_CARD_ID } from '../../cards/hostCards.ts';
import { CardChoiceUnavailableError } from '../../cards/press.ts';
import type { ModelRef } from '../../session/contract.ts';
import type { SettingsStore } from '../../storage/settings/settingsStore.ts';
import { defaultModel, type ModelChoice } from './defaultModel.ts';
import { type Flagship, providerNameOf } from './flagship.ts';
import type { SeatDecision } from './seat.ts';
import { cardParagraph } from './seatWords.ts';

/** Offers the seat another provider. */
export const MOVE_CARD_ID = 'card-zw-flagship-move';

export interface SeatMovesOptions {
  readonly flagship: Pick<Flagship<unknown>, 'accountOf' | 'isEligible' | 'otherProviderOption' | 'pause'>;
  readonly accounts: Pick<AccountReader<unknown>, 'get'>;
  readonly settings: Pick<
    SettingsStore,
    'getSteerwrightModel' | 'setSteerwrightBinding' | 'getSteerwrightMovedFrom' | 'setSteerwrightMovedFrom'
  >;
  readonly models: () => ModelChoice;
  readonly cards: Pick<HostCards, 'raiseHostCard' | 'addSteerwrightMoveBackCard' | 'withdrawHostCard'>;
  readonly recordDecision?: ((decision: SeatDecision) => void) | undefined;
}

/**
 * The seat's moves to another provider, and back. Each is offered on a card and made on the captain's word alone: saved
 * with the click, and opened by the next turn.
 */
export class SeatMoves {
  readonly #options: SeatMovesOptions;
  /** The provider that the card names. */
  #offered: string | undefined;

  constructor(options: SeatMovesOptions) {
    this.#options = options;
  }

  /** Offers another provider in place of one that can't serve; false when there is none. */
  offerInsteadOf(providerId: string, why: SaidPart): boolean {
    const { flagship, cards } = this.#options;
    const option = flagship.otherProviderOption(providerId);
    this.#offered = option?.providerId;
    if (option === undefined) return false;
    const { providerName } = option;
    const body = cardParagraph(why, said('steerwrightCanMove', { provider: providerName }));
    cards.raiseHostCard({
      id: MOVE_CARD_ID,
      title: said('steerwrightCanMoveTitle', { provider: providerName }),
      meta: STEERWRIGHT_CARD_META,
      body,
      actions: [
        {
          id: MOVE_SEAT_ACTION_ID,
          label: said('steerwrightMoveTo', { provider: providerName }),
          default: true,
        },
      ],
    });
    return true;
  }

  /** The captain takes the offer. What the seat leaves is kept in mind, for the way back. */
  leave(): ClickOutcome {
    const { flagship, settings, cards } = this.#options;
    const model = settings.getSteerwrightModel();
    const account = flagship.accountOf(model?.provider);
    const left = account?.providerId ?? model?.provider ?? '';
    const seat = this.#seatOn(this.#offered ?? flagship.otherProviderOption(left)?.providerId);
    const pause = account && flagship.pause(account.id);
    const movedFrom = pause && {
      providerId: account.providerId,
      accountId: account.id,
      class: pause.class,
      offered: false,
      ...(model && { modelId: model.id }),
    };
    return {
      alongside: () => {
        settings.setSteerwrightBinding(seat.model, seat.accountId);
        settings.setSteerwrightMovedFrom(movedFrom ?? null);
      },
      afterwards: () => cards.withdrawHostCard(STEERWRIGHT_MOVE_BACK_CARD_ID, 'moved on'),
    };
  }

  /** Offers the way back as soon as the account that the seat left can serve again, and for as long as it can. */
  reviewWayBack(): void {
    const { flagship, accounts, settings, cards, recordDecision } = this.#options;
    const from = settings.getSteerwrightMovedFrom();
    if (from === null) return;
    const account = accounts.get(from.accountId);
    if (account === undefined) {
      this.forgetWayBack();
      return;
    }
    const serves = flagship.isEligible(account.id);
    if (serves === from.offered) return;
    if (!serves) {
      settings.setSteerwrightMovedFrom({ ...from, offered: false });
      cards.withdrawHostCard(STEERWRIGHT_MOVE_BACK_CARD_ID, 'cut off again');
      return;
    }
    const provider = providerNameOf(account);
    const body = cardParagraph(said('steerwrightCanServeAgain', { provider }));
    // The card comes first: an offer on record is not made again.
    cards.addSteerwrightMoveBackCard({ providerName: provider, body });
    settings.setSteerwrightMovedFrom({ ...from, offered: true });
    const reasons = ['seat move-back-offered', `${account.label} can serve again`];
    recordDecision?.({ accountId: account.id, reasons });
  }

  /** The captain takes the way back. */
  goBack(): ClickOutcome {
    const { settings } = this.#options;
    const from = settings.getSteerwrightMovedFrom();
    const seat = this.#seatOn(from?.providerId, from?.modelId);
    return {
      alongside: () => {
        settings.setSteerwrightBinding(seat.model, from?.accountId ?? seat.accountId);
        settings.setSteerwrightMovedFrom(null);
      },
    };
  }

  /** The captain chose where the seat is. */
  forgetWayBack(): void {
    const { settings, cards } = this.#options;
    if (settings.getSteerwrightMovedFrom() !== null) settings.setSteerwrightMovedFrom(null);
    cards.withdrawHostCard(STEERWRIGHT_MOVE_BACK_CARD_ID, 'chosen otherwise');
  }

  /** A seat on the provider, on the wanted model where that is still served. */
  #seatOn(
    providerId: string | undefined,
    modelId?: string,
  ): { readonly model: ModelRef; readonly accountId: string } {
    const { flagship, models } = this.#options;
    const choice = models();
    const own = choice.models.filter(({ provider }) => provider === providerId);
    const wanted = own.filter(({ id }) => id === modelId);
    const model = defaultModel({ ...choice, models: wanted.length > 0 ? wanted : own });
    const account = model && flagship.accountOf(model.provider);
    if (!model || !account) throw new CardChoiceUnavailableError(steerwrightMoveGone());
    return { model, accountId: account.id };
  }
}
