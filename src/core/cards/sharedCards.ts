import type { Card } from '../../shared/cards/card.ts';
import { type CardMutation, type DoneMutation, refused } from './cardMutation.ts';
import type { CardStack } from './cardStack.ts';
import type { CardThreads, WrittenLine } from './cardThreads.ts';
import { authorKey, authorOf, type CardWriter, contributorOf } from './cardWriter.ts';
import { heldMergeOf } from './heldMerge.ts';
import { identityOfAnotherCard, notYoursToRevise, staleRevision, unknownCard } from './writerWords.ts';

/** What a writer changes on a card of another. */
export type Contribution = Pick<Card, 'id' | 'title' | 'body' | 'actions' | 'width' | 'pictures'>;

export interface WriteOptions {
  /** The revision that the writer read: the write goes ahead only where the card still is at it. */
  readonly expectedRevision?: string | undefined;
  /** Names one write of the caller's, so that sending it again does nothing more. */
  readonly operationId?: string | undefined;
  /** Called within the write, and not where nothing is written. */
  readonly alongside?: (() => void) | undefined;
}

/** What a card id names for a writer. */
export type CardTarget =
  | { readonly kind: 'own' | 'other'; readonly card: Card }
  /** A write would raise a card of the writer's. */
  | { readonly kind: 'new' };

/** Keeps what a write came to, in the transaction of the write. */
type KeepResult = (card: Card, mutation: DoneMutation) => void;

/** Cards on which somebody else than their author writes. */
export class SharedCards {
  readonly #stack: CardStack;
  readonly #threads: CardThreads;

  constructor(stack: CardStack, threads: CardThreads) {
    this.#stack = stack;
    this.#threads = threads;
  }

  targetOf(writer: CardWriter, cardId: string): CardTarget {
    const card = this.#stack.cards.get(cardId);
    if (card === undefined) return { kind: 'new' };
    return { kind: authorOf(card) === authorKey(writer) ? 'own' : 'other', card };
  }

  /** Revises a note of another writer, at once for the steerwright and at the turn's end for a crewmate. */
  contribute(writer: CardWriter, { id, ...change }: Contribution, options: WriteOptions = {}): CardMutation {
    return this.#once(writer, id, options.operationId, (keep) => {
      const card = this.#stack.cards.get(id);
      if (card === undefined) return refused(unknownCard(id));
      const { expectedRevision, alongside } = options;
      if (expectedRevision !== undefined && expectedRevision !== card.offerId) {
        return refused(staleRevision(id, card.offerId), card.offerId);
      }
      const by = contributorOf(card, writer);
      if (by && (card.actions.length > 0 || heldMergeOf(card))) return refused(notYoursToRevise(id));
      const revision = (revised: Card) => ({ effect: 'revised', revision: revised.offerId }) as const;
      const record = (revised: Card) => {
        keep?.(revised, revision(revised));
        alongside?.();
      };
      const also = (keep ?? alongside) && record;
      const held = writer.actor === 'crewmate';
      const { width: _w, pictures: _p, ...kept } = card;
      return revision(this.#stack.put({ ...kept, ...change }, { by, held, also }));
    });
  }

  /** An agent's line under a card, once for its identity. */
  replyAs(writer: CardWriter, line: WrittenLine & Pick<WriteOptions, 'operationId'>): CardMutation {
    return this.#once(writer, line.cardId, line.operationId, (keep) =>
      this.#threads.replyAs(writer, line, keep),
    );
  }

  #once(
    { actor }: CardWriter,
    cardId: string,
    operationId: string | undefined,
    write: (keep?: KeepResult) => CardMutation,
  ): CardMutation {
    if (operationId === undefined) return write();
    const { evidence } = this.#stack;
    const before = evidence.operation(operationId);
    if (before === undefined) {
      return write((card, mutation) => evidence.noteOperation(card, actor, operationId, mutation));
    }
    if (before.cardId !== cardId) return refused(identityOfAnotherCard(before.cardId));
    return { ...before.mutation, repeated: true };
  }
}
