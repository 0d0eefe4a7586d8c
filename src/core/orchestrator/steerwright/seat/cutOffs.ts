import { isAuthFailureMessage } from '../../../../shared/authFailure.ts';
import { formatList } from '../../../../shared/i18n/language.ts';
import { said, saidMark } from '../../../../shared/i18n/said.ts';
import { PROVIDER_CATALOG, providerOf } from '../../../../shared/providers.ts';
import type { AccountReader } from '../../../accounts/accountReader.ts';
import type { ModelRef } from '../../../session/contract.ts';
import type { TurnFailure } from '../turn.ts';
import { NO_SIGNED_IN_MODEL } from './flagship.ts';

const SIGN_IN_CARD_ID = 'card-zw-auth';
/** Stands on the sign-in card where another has its provider's name. */
const SIGN_IN_CARD_LABEL = 'steerwright';

export interface CutOffOptions {
  readonly accounts: Pick<AccountReader<unknown>, 'noteCutOff'>;
  readonly cards: {
    addAuthDecisionCard(id: string, providerName: string, body: string): void;
    clearAuthDecisionCard(id: string): void;
  };
  readonly seat: {
    boundAccount(): string | undefined;
    modelRef(): ModelRef | null;
  };
}

/** What becomes of the seat when its account stops serving. The agent asks it alone. */
export class SeatCutOffs {
  readonly #options: CutOffOptions;

  constructor(options: CutOffOptions) {
    this.#options = options;
  }

  /** Why no turn can start on the seat, in the captain's words; nothing while it serves. */
  paused(): string | undefined {
    return undefined;
  }

  /** A turn failed. Answers whether the seat has told the captain what to do, so that no failure card says it again. */
  failed({ error, cutOff }: TurnFailure): boolean {
    const { accounts, cards, seat } = this.#options;
    if (isAuthFailureMessage(error) || error.includes(NO_SIGNED_IN_MODEL)) {
      cards.addAuthDecisionCard(SIGN_IN_CARD_ID, SIGN_IN_CARD_LABEL, signInWords(seat.modelRef()));
      return true;
    }
    const accountId = seat.boundAccount();
    if (cutOff && accountId !== undefined) accounts.noteCutOff(accountId, cutOff);
    return false;
  }

  /** The seat answered. */
  served(): void {
    this.#options.cards.clearAuthDecisionCard(SIGN_IN_CARD_ID);
  }
}

/** Never the provider's own words: they can hold the key that it refused. */
function signInWords(model: ModelRef | null): string {
  const provider = model === null ? undefined : providerOf(model.provider)?.name;
  const able = PROVIDER_CATALOG.filter(({ roles }) => roles.includes('steerwright')).map(({ name }) => name);
  const words =
    provider === undefined
      ? said('steerwrightProviderUnknown', { providers: formatList(able) })
      : said('steerwrightNeedsSignIn', { provider });
  return `<p>${saidMark(words)}</p>`;
}
