import { type Card, STEERWRIGHT_CARD_META } from '../../shared/cards/card.ts';
import { escapeCardText } from '../../shared/cards/text.ts';
import { type Said, said, saidMark } from '../../shared/i18n/said.ts';
import type { ReplyLine } from '../../shared/records/conversation.ts';
import { isRunawayProviderError, plainProblem, plainProblemFact } from '../../shared/words/plainProblem.ts';
import type { HostCard } from '../cards/hostCard.ts';
import type { HostCards } from '../cards/hostCards.ts';
import { redactSecretWords } from '../common/secretWords.ts';
import type { SeatCutOffs } from './seat/cutOffs.ts';
import { problemOf, type TurnFailure } from './turn.ts';

/** After this many turns in a row that ran on until they were cut, the next would only do it again. */
const RUNAWAYS_MAX = 2;
const STOPPED_TRYING = saidMark(said('steerwrightStoppedTrying'));

export const FAILURE_CARD_ID = 'card-zw-turn-failure';

/** Says that a turn failed. Its Retry serves the captain's words again. */
export function failureCard(body: string, retry: () => void): HostCard {
  return {
    id: FAILURE_CARD_ID,
    title: said('cardSteerwrightProblem'),
    meta: STEERWRIGHT_CARD_META,
    body,
    actions: [
      {
        id: 'retry-steerwright',
        label: said('cardSteerwrightRetry'),
        default: true,
        effect: { kind: 'host', op: 'retry-steerwright' },
        press: () => ({ afterwards: retry }),
      },
    ],
  };
}

export type FailureCards = Pick<HostCards, 'raiseHostCard' | 'withdrawHostCard'>;

/** What failed turns come to: the card that tells the captain, and whether another turn may start by itself. */
export class FailedTurns {
  readonly #cards: FailureCards;
  /** Hears each failure first: what it has told the captain itself needs no card here. */
  readonly #cutOffs: Pick<SeatCutOffs, 'failed' | 'served'>;
  readonly #retry: () => void;
  #runaways = 0;
  #inARow = 0;

  constructor(cards: FailureCards, cutOffs: Pick<SeatCutOffs, 'failed' | 'served'>, retry: () => void) {
    this.#cards = cards;
    this.#retry = retry;
    this.#cutOffs = cutOffs;
  }

  /** No turn starts until the captain presses Retry. */
  get stopped(): boolean {
    return this.#runaways >= RUNAWAYS_MAX;
  }

  /** Takes up what the last run's card told the captain: that no turn starts until they press Retry. */
  resume(card: Pick<Card, 'body'> | undefined): void {
    if (card?.body.includes(STOPPED_TRYING)) this.#runaways = RUNAWAYS_MAX;
  }

  /** Counts a failure, and answers how many there were in a row. */
  count({ error }: TurnFailure): number {
    this.#runaways = isRunawayProviderError(error) ? this.#runaways + 1 : 0;
    this.#inARow += 1;
    return this.#inARow;
  }

  /** Tells the captain what went wrong. */
  tell(failure: TurnFailure): void {
    if (this.#cutOffs.failed(failure)) return;
    this.#raise(problemWords(failure));
  }

  /** A turn ended well. Its card goes once nothing waits for another try. */
  answered(all: boolean): void {
    this.retried();
    this.#cutOffs.served();
    if (all) this.#cards.withdrawHostCard(FAILURE_CARD_ID, 'answered');
  }

  retried(): void {
    this.#runaways = 0;
    this.#inARow = 0;
  }

  #raise(words: string): void {
    const sentences = this.stopped ? [words, STOPPED_TRYING] : [words];
    this.#cards.raiseHostCard(failureCard(`<p>${sentences.join(' ')}</p>`, this.#retry));
  }
}

const UNKNOWN: Said = plainProblemFact(undefined);

/** The plain words for a known problem, else the session's own sentence; a provider's words are never shown. */
function problemWords(failure: TurnFailure): string {
  const own = ownSentence(failure);
  return own === undefined ? saidMark(plainProblemFact(problemOf(failure))) : escapeCardText(own);
}

/** The same beside the message that waits. */
export function failureLine(failure: TurnFailure): ReplyLine {
  return { text: ownSentence(failure) ?? plainProblem(problemOf(failure)), problem: true };
}

function ownSentence(failure: TurnFailure): string | undefined {
  const isKnown = plainProblemFact(problemOf(failure)).m !== UNKNOWN.m;
  return failure.thrown && !isKnown ? redactSecretWords(failure.error) : undefined;
}
