import { STEERWRIGHT_CARD_META } from '../../../shared/cards/card.ts';
import { keptLabel } from '../../../shared/cards/words.ts';
import { steerwrightMoveGone } from '../../../shared/i18n/messages.ts';
import { said } from '../../../shared/i18n/said.ts';
import { offeringKey } from '../../../shared/modelNames.ts';
import type { OfferedModel } from '../../accounts/accountReader.ts';
import type { HostCard } from '../../cards/hostCard.ts';
import {
  type HostCards,
  MOVE_SEAT_ACTION_ID,
  OPEN_SETTINGS_ACTION_ID,
  STEERWRIGHT_PICTURES_CARD_ID,
} from '../../cards/hostCards.ts';
import { CardChoiceUnavailableError } from '../../cards/press.ts';
import type { ModelRef } from '../../session/contract.ts';
import { defaultModel, type ModelChoice } from './defaultModel.ts';
import { cardParagraph } from './seatWords.ts';

export interface UnreadPicturesOptions {
  readonly models: () => ModelChoice;
  readonly cards: Pick<HostCards, 'raiseHostCard' | 'withdrawHostCard'>;
  /** The model that the next turn is served on; none where no account's model is. */
  readonly modelAhead: () => ModelRef | undefined;
  readonly moveTo: (model: ModelRef) => Promise<void>;
}

/** The messages with pictures that wait since the steerwright's model reads words only, and the card that says so. */
export class UnreadPictures {
  readonly #options: UnreadPicturesOptions;
  #isUp = true;

  constructor(options: UnreadPicturesOptions) {
    this.#options = options;
  }

  /** Whether a model reads pictures; one that nothing is known of counts as reading them. */
  areReadBy(model: ModelRef | null | undefined): boolean {
    return !model || this.#known(model)?.readsPictures !== false;
  }

  /** Shows the card for as long as a message waits, and for the model of now. */
  tell(isWaiting: boolean): void {
    const { cards } = this.#options;
    if (isWaiting) cards.raiseHostCard(this.card());
    else if (this.#isUp) cards.withdrawHostCard(STEERWRIGHT_PICTURES_CARD_ID, 'answered');
    this.#isUp = isWaiting;
  }

  card(): HostCard {
    const { modelAhead, moveTo } = this.#options;
    const model = modelAhead();
    const name = (model && this.#known(model)?.name) ?? model?.id ?? '';
    const reader = this.#reader();
    const move = said('cardPicturesUnreadMove', { model: reader?.name ?? '' });
    return {
      id: STEERWRIGHT_PICTURES_CARD_ID,
      title: said('cardPicturesUnreadTitle'),
      meta: STEERWRIGHT_CARD_META,
      body:
        cardParagraph(said('cardPicturesUnread', { model: name })) +
        cardParagraph(...(reader ? [] : [said('cardPicturesUnreadNone')]), said('cardPicturesUnreadWaits')),
      actions: reader
        ? [
            {
              id: MOVE_SEAT_ACTION_ID,
              label: move,
              default: true,
              press: ({ action }) => {
                // The button names a model, and the seat goes to no other.
                if (action.label !== keptLabel(move).label) {
                  throw new CardChoiceUnavailableError(steerwrightMoveGone());
                }
                return { afterwards: () => moveTo({ provider: reader.provider, id: reader.id }) };
              },
            },
          ]
        : [
            {
              id: OPEN_SETTINGS_ACTION_ID,
              label: said('cardPicturesUnreadSettings'),
              default: true,
              effect: { kind: 'open', target: 'subscriptions' },
            },
          ],
    };
  }

  #known(model: ModelRef): OfferedModel | undefined {
    const key = offeringKey(model);
    return this.#options.models().models.find((one) => offeringKey(one) === key);
  }

  #reader(): OfferedModel | undefined {
    const choice = this.#options.models();
    const best = defaultModel({
      ...choice,
      models: choice.models.filter(({ readsPictures }) => readsPictures),
    });
    return best && this.#known(best);
  }
}
