import { randomUUID } from 'node:crypto';
import type { SQLInputValue } from 'node:sqlite';
import { z } from 'zod';
import { jsonColumn, numberColumn, optionalText, type Row, textColumn } from '../columns.ts';

/** What can be recorded of a card: what it offered, whether it was there and looked at, and what came of it. */
export type CardObservationKind = 'offer' | 'availability' | 'seen' | 'action' | 'effect_receipt' | 'exit';
export type CardObservationActor = 'captain' | 'host' | 'steerwright' | 'crewmate';

export interface CardObservation {
  readonly id: string;
  readonly cardId: string;
  readonly taskId?: string;
  readonly lifecycleId?: string;
  readonly offerId?: string;
  /** Open as it is read: a later build's kinds stay in the record. */
  readonly kind: string;
  readonly actor: string;
  /** Where it was seen, such as "stage" or "restore". */
  readonly source: string;
  readonly recordedAt: number;
  readonly payload: Readonly<Record<string, unknown>>;
}

export interface NewCardObservation
  extends Omit<CardObservation, 'id' | 'kind' | 'actor' | 'recordedAt' | 'payload'> {
  /** Its own, where it is read by it later. */
  readonly id?: string;
  readonly kind: CardObservationKind;
  readonly actor: CardObservationActor;
  readonly payload?: Readonly<Record<string, unknown>>;
}

export function observationColumns(
  observed: NewCardObservation,
  now: number,
): Record<string, SQLInputValue> & { readonly id: string } {
  return {
    id: observed.id ?? randomUUID(),
    card_id: observed.cardId,
    task_id: observed.taskId ?? null,
    lifecycle_id: observed.lifecycleId ?? null,
    offer_id: observed.offerId ?? null,
    kind: observed.kind,
    recorded_at: now,
    actor: observed.actor,
    source: observed.source,
    payload_json: JSON.stringify(observed.payload ?? {}),
  };
}

const payloadSchema = z.record(z.string(), z.unknown());

export function readObservationRow(row: Row): CardObservation {
  const taskId = optionalText(row, 'task_id');
  const lifecycleId = optionalText(row, 'lifecycle_id');
  const offerId = optionalText(row, 'offer_id');
  return {
    id: textColumn(row, 'id'),
    cardId: textColumn(row, 'card_id'),
    ...(taskId !== undefined && { taskId }),
    ...(lifecycleId !== undefined && { lifecycleId }),
    ...(offerId !== undefined && { offerId }),
    kind: textColumn(row, 'kind'),
    actor: textColumn(row, 'actor'),
    source: textColumn(row, 'source'),
    recordedAt: numberColumn(row, 'recorded_at'),
    payload: jsonColumn(row, 'payload_json', payloadSchema) ?? {},
  };
}
