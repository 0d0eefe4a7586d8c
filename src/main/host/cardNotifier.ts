import type { HostNotice } from '../../core/host.ts';
import type { Card } from '../../shared/cards/card.ts';
import { firstProse } from '../../shared/cards/prose.ts';
import { type CardKind, cardPresentation } from '../../shared/cards/stack.ts';
import { titleOf } from '../../shared/cards/words.ts';
import { excerpt } from '../../shared/common/cutText.ts';
import {
  cardViewAttention,
  cardViewDecision,
  cardViewNote,
  noticeReply,
} from '../../shared/i18n/messages.ts';
import { wordSaidBody } from '../../shared/i18n/said.ts';

/** One card's words for a notice. */
export interface NoticeFacts {
  readonly kind: string;
  readonly title: string;
  readonly prose: string | undefined;
}

export interface CardNotifierOptions {
  /** Whether the person wants notices. */
  readonly enabled: () => boolean;
  /** Whether the app's window has the focus. */
  readonly focused: () => boolean;
  readonly show: (notice: HostNotice) => void;
  readonly facts?: (card: Card) => NoticeFacts;
}

type Snapshot = readonly Card[];

const PROSE_MAX = 300;
const KIND_WORDS: Readonly<Record<CardKind, () => string>> = {
  attention: cardViewAttention,
  decision: cardViewDecision,
  note: cardViewNote,
};

/** Tells a person who isn't looking of each card once: as it comes up, and as it comes back with an answer. */
export class CardNotifier {
  readonly #options: CardNotifierOptions;
  #seededBy: 'push' | 'read' | undefined;
  /** The ready cards of the last snapshot, and whether each waited for somebody else. */
  #known: ReadonlyMap<string, { readonly waited: boolean }> = new Map();

  constructor(options: CardNotifierOptions) {
    this.#options = options;
  }

  /** Compares a pushed stack with the one before. */
  observe(cards: Snapshot): void {
    const isFirst = this.#seededBy === undefined;
    const before = this.#known;
    this.#keep(cards);
    this.#seededBy = 'push';
    // What was there before anybody heard is no news.
    if (isFirst) return;
    for (const card of cards) {
      if (card.status !== 'ready' || card.awaiting !== undefined) continue;
      const known = before.get(card.id);
      if (known === undefined) this.#show('card', card);
      else if (known.waited) this.#show('reply', card);
    }
  }

  /** A stack that was read. It is no newer than what a push has told. */
  seed(cards: Snapshot): void {
    if (this.#seededBy === 'push') return;
    this.#keep(cards);
    this.#seededBy = 'read';
  }

  /** Starts over: the next stack is no news. */
  forget(): void {
    this.#seededBy = undefined;
    this.#known = new Map();
  }

  #keep(cards: Snapshot): void {
    const ready = cards.filter(({ status }) => status === 'ready');
    this.#known = new Map(ready.map(({ id, awaiting }) => [id, { waited: awaiting !== undefined }]));
  }

  #show(kind: HostNotice['kind'], card: Card): void {
    const { enabled, focused, show, facts = factsOf } = this.#options;
    if (!enabled() || focused()) return;
    const { kind: word, title, prose } = facts(card);
    show({
      kind,
      title: kind === 'reply' ? noticeReply() : word,
      body: prose === undefined ? title : `${title}\n${excerpt(prose, PROSE_MAX)}`,
      cardId: card.id,
    });
  }
}

function factsOf(card: Card): NoticeFacts {
  return {
    kind: KIND_WORDS[cardPresentation(card)](),
    title: titleOf(card),
    prose: firstProse(wordSaidBody(card.body).body),
  };
}
