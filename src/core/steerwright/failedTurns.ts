import type { Card } from '../../shared/cards/card.ts';
import { escapeCardText } from '../../shared/cards/text.ts';
import { type Said, said, saidMark } from '../../shared/i18n/said.ts';
import { isRunawayProviderError, plainProblemFact } from '../../shared/words/plainProblem.ts';
import { STEERWRIGHT_FAILURE_CARD_ID } from '../cards/hostCards.ts';
import { redactSecretWords } from '../common/secretWords.ts';
import type { SeatCutOffs } from './seat/cutOffs.ts';
import { problemOf, type TurnFailure } from './turn.ts';

/** After this many turns in a row that ran on until they were cut, the next would only do it again. */
const RUNAWAYS_MAX = 2;
const STOPPED_TRYING = saidMark(said('steerwrightStoppedTrying'));

export interface FailureCards {
  addSteerwrightFailureCard(body: string): void;
  withdrawHostCard(cardId: string, reason: string): void;
}

/** What failed turns come to: the card that tells the captain, and whether another turn may start by itself. */
export class FailedTurns {
  readonly #cards: FailureCards;
  /** Hears each failure first: what it has told the captain itself needs no card here. */
  readonly #cutOffs: Pick<SeatCutOffs, 'failed' | 'served'>;
  #runaways = 0;
  #inARow = 0;

  constructor(cards: FailureCards, cutOffs: Pick<SeatCutOffs, 'failed' | 'served'>) {
    this.#cards = cards;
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

  /** Offers what the app's end cut off. */
  tellAppClosed(): void {
    this.#raise(saidMark(said('steerwrightAppClosed')));
  }

  /** A turn ended well. Its card goes once nothing waits for another try. */
  answered(all: boolean): void {
    this.retried();
    this.#cutOffs.served();
    if (all) this.#cards.withdrawHostCard(STEERWRIGHT_FAILURE_CARD_ID, 'answered');
  }

  retried(): void {
    this.#runaways = 0;
    this.#inARow = 0;
  }

  #raise(words: string): void {
    const sentences = this.stopped ? [words, STOPPED_TRYING] : [words];
    this.#cards.addSteerwrightFailureCard(`<p>${sentences.join(' ')}</p>`);
  }
}

const UNKNOWN: Said = plainProblemFact(undefined);

/** The plain words for a known problem, else the session's own sentence; a provider's words are never shown. */
function problemWords(failure: TurnFailure): string {
  const known = plainProblemFact(problemOf(failure));
  const isOwn = failure.thrown && known.m === UNKNOWN.m;
  return isOwn ? escapeCardText(redactSecretWords(failure.error)) : saidMark(known);
}
