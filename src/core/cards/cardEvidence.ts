import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { type CardAnswer, cardAnswersSchema } from '../../shared/cards/answers.ts';
import type { Card } from '../../shared/cards/card.ts';
import type { CardEnding } from '../../shared/cards/thread.ts';
import type { CardStore, ResolvedCard } from '../storage/cards/cardStore.ts';
import type { CardObservation, CardObservationActor } from '../storage/cards/observation.ts';
import type { DoneMutation } from './cardMutation.ts';
import { type CardVersion, cardVersionSchema, versionOf } from './cardVersion.ts';

/** Where something about a card was seen: by a window's stage, by a start, or by the app itself. */
export type CardObservationSource = 'stage' | 'restore' | 'host';

/** How a card left without a choice. */
export type CardExitReason =
  | 'author-withdrawal'
  | 'host-withdrawal'
  | 'task-retired'
  /** The captain closed it, or pressed a note's one button. */
  | 'closed'
  | 'done';

export interface CardExit {
  readonly reason: CardExitReason;
  /** The words given with it. */
  readonly note?: string | undefined;
}

/** What a choice carried beside itself. */
export interface ChoiceCarriedRecord {
  readonly answers?: readonly CardAnswer[];
  readonly notes?: readonly unknown[];
  readonly files?: readonly unknown[];
  readonly images?: readonly unknown[];
}

export interface CardChoiceRecord {
  readonly actionId: string;
  readonly value?: unknown;
  readonly carried?: ChoiceCarriedRecord | undefined;
  /** The window's own record of the press, as it came. */
  readonly submission?: unknown;
}

/** A version that the captain was offered. */
export interface Offer {
  readonly offerId: string;
  readonly version: CardVersion;
  /** The thread's line that tells of this revision. */
  readonly line?: number | undefined;
}

/** What a steerwright's sign-off leaves where a captain's choice would stand. */
export const SIGNED_OFF_ACTION_ID = 'signed-off';

const LEGACY = 'legacy-initial-snapshot';
const SCRIPT_CHOICE = 'script:';
const OPERATION = 'operation:';

const offerSchema = cardVersionSchema.extend({ line: z.int().optional() });
const choiceSchema = z.object({
  actionId: z.string(),
  carried: z.object({ answers: cardAnswersSchema.optional() }).optional(),
});
const operationSchema = z.object({
  mutation: z.discriminatedUnion('effect', [
    z.object({ effect: z.literal('reply-only'), messageId: z.number() }),
    z.object({ effect: z.literal('revised'), revision: z.string().optional() }),
  ]),
});
const exitSchema = z.object({ reason: z.string(), note: z.string().optional() });

/**
 * The one writer of what is recorded of cards: each version offered, each look, each choice and each exit. Every write
 * belongs into the store's transaction with the change of the card that it records.
 */
export class CardEvidence {
  readonly #store: CardStore;

  constructor(store: CardStore) {
    this.#store = store;
  }

  /** Records that the card's present version is offered, under the `offerId` that it carries. */
  noteOffer(card: Card, line?: number): void {
    this.#observe(card, 'offer', 'host', 'host', { basis: 'put', ...versionOf(card), line });
  }

  /** Records an open card from before there was any record of it, as it is found. */
  noteFound(card: Card): void {
    this.#observe(card, 'offer', 'host', 'restore', { basis: LEGACY, ...versionOf(card) });
    const found = { state: 'available', cause: 'restore', lifecycle: LEGACY };
    this.#observe(card, 'availability', 'host', 'restore', found);
  }

  /** Records that the captain looked at the offer that the card carries, once. */
  noteLook(card: Card): void {
    if (!this.isLookedAt(card)) this.#observe(card, 'seen', 'captain', 'stage', {});
  }

  noteChoice(card: Card, actor: CardObservationActor, choice: CardChoiceRecord): CardObservation {
    return this.#observe(card, 'action', actor, actor === 'captain' ? 'stage' : 'host', { ...choice });
  }

  /** Keeps what a write came to, under the identity that its caller gave it. */
  noteOperation(card: Card, actor: CardObservationActor, operationId: string, mutation: DoneMutation): void {
    this.#observe(card, 'effect_receipt', actor, 'host', { mutation }, OPERATION + operationId);
  }

  /** What the write of that identity came to, and on which card. */
  operation(operationId: string): { readonly cardId: string; readonly mutation: DoneMutation } | undefined {
    const kept = this.#store.observation(OPERATION + operationId);
    const read = operationSchema.safeParse(kept?.payload).data;
    return kept && read && { cardId: kept.cardId, mutation: read.mutation };
  }

  noteExit(card: Card, actor: CardObservationActor, source: CardObservationSource, exit: CardExit): void {
    this.#observe(card, 'exit', actor, source, { ...exit });
  }

  isRecorded(card: Card): boolean {
    return this.#store.observations(card.id).length > 0;
  }

  /** Every version of the card that was offered and can be read, the oldest first; all openings of it. */
  offers(cardId: string): readonly Offer[] {
    return this.#store.observations(cardId).flatMap((observed) => offerIn(observed) ?? []);
  }

  /** The version that is on the stage: the last one offered in this opening. */
  lastOffered(card: Card): CardVersion | undefined {
    return this.#inOpening(card).reduce<CardVersion | undefined>(
      (last, observed) => offerIn(observed)?.version ?? last,
      undefined,
    );
  }

  /** When the version that the card now shows was offered. */
  offeredAt(card: Card): number | undefined {
    return this.#inOpening(card).findLast(({ kind, offerId }) => kind === 'offer' && offerId === card.offerId)
      ?.recordedAt;
  }

  /** The version that the captain last looked at in this opening. */
  lastLookedAt(card: Card): CardVersion | undefined {
    const opening = this.#inOpening(card);
    const look = opening.findLast(({ kind }) => kind === 'seen');
    const offer = opening.find(({ kind, offerId }) => kind === 'offer' && offerId === look?.offerId);
    return offer && offerIn(offer)?.version;
  }

  /** How a card left the stack. Without a record of it, what its row keeps has to tell. */
  endingOf({ card, resolvedAt: at, chosen }: ResolvedCard): CardEnding {
    const last = this.#inOpening(card).findLast(({ kind }) => kind === 'action' || kind === 'exit');
    if (last?.kind === 'exit') {
      const { reason = 'closed', note } = exitSchema.safeParse(last.payload).data ?? {};
      const how = note === SIGNED_OFF_ACTION_ID ? SIGNED_OFF_ACTION_ID : reason;
      return { how, by: voiceOf(last.actor), at };
    }
    const choice = last && choiceSchema.safeParse(last.payload).data;
    const byScript = chosen?.startsWith(SCRIPT_CHOICE) ?? false;
    const actionId = choice?.actionId ?? (byScript ? chosen?.slice(SCRIPT_CHOICE.length) : chosen);
    if (!choice && !card.actions.some(({ id }) => id === actionId)) return { how: 'closed', by: 'host', at };
    const answers = choice?.carried?.answers;
    return {
      how: 'chose',
      by: byScript ? 'frame' : 'captain',
      at,
      ...(actionId !== undefined && { actionId }),
      ...(answers && answers.length > 0 && { answers }),
    };
  }

  /** The words that the card's author closed it with. */
  lastExitNote(card: Card): string | undefined {
    const exit = this.#inOpening(card).findLast(({ kind }) => kind === 'exit');
    return exit && exitSchema.safeParse(exit.payload).data?.note;
  }

  /** Whether the captain looked at the version that is offered now. */
  isLookedAt(card: Card): boolean {
    return this.#inOpening(card).some(({ kind, offerId }) => kind === 'seen' && offerId === card.offerId);
  }

  #inOpening({ id, lifecycleId }: Card): readonly CardObservation[] {
    return this.#store.observations(id).filter((observed) => observed.lifecycleId === lifecycleId);
  }

  #observe(
    { id: cardId, taskId, lifecycleId, offerId }: Card,
    kind: Parameters<CardStore['observe']>[0]['kind'],
    actor: CardObservationActor,
    source: CardObservationSource,
    payload: Readonly<Record<string, unknown>>,
    id?: string,
  ): CardObservation {
    return this.#store.observe({
      ...(id !== undefined && { id }),
      cardId,
      ...(taskId !== undefined && { taskId }),
      ...(lifecycleId !== undefined && { lifecycleId }),
      ...(offerId !== undefined && { offerId }),
      kind,
      actor,
      source,
      payload,
    });
  }
}

/** What a card's row keeps of a choice. */
export function chosenBy(actionId: string, by: 'captain' | 'frame'): string {
  return by === 'frame' ? SCRIPT_CHOICE + actionId : actionId;
}

export function newOfferId(): string {
  return `offer-${randomUUID()}`;
}

function offerIn({ kind, offerId, payload }: CardObservation): Offer | undefined {
  if (kind !== 'offer' || offerId === undefined) return undefined;
  const read = offerSchema.safeParse(payload).data;
  if (read === undefined) return undefined;
  const { line, ...version } = read;
  return { offerId, version, line };
}

function voiceOf(actor: string): CardEnding['by'] {
  return actor === 'captain' || actor === 'steerwright' || actor === 'crewmate' ? actor : 'host';
}
