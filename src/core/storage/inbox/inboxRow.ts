import { z } from 'zod';
import { SERVED_ORIGINS, type ServedOrigin } from '../../../shared/records/servedOrigin.ts';
import type { PlainWords, SavedWake, WakeBody } from '../../wakes/wake.ts';
import { numberColumn, optionalNumber, optionalText, parseJson, type Row, textColumn } from '../columns.ts';

/** One queued wake or steer: its words, or the facts that a turn words. */
export type InboxRow = RowState & (SavedWake | PlainWords);

interface RowState {
  readonly id: number;
  readonly recipient: string;
  readonly origin: ServedOrigin;
  /** What the row is about, as a rule a task's id. */
  readonly ref: string | undefined;
  readonly createdAt: number;
  /** When the attempt under way began; a turn holds the row as long as this is set. */
  readonly deliveredAt: number | undefined;
  readonly attempts: number;
  /** Attempts that a restart of the app cut short. */
  readonly cuts: number;
  /** Failures of the provider since it last answered, and when the first of them was. */
  readonly failures: number;
  readonly failingSince: number | undefined;
  /** Not due before this moment. */
  readonly nextAttemptAt: number | undefined;
  /** The words in which the provider last refused the row, and how many times in a row it did. */
  readonly refusal: string | undefined;
  readonly refusals: number;
  /** When the row was set aside. */
  readonly escalatedAt: number | undefined;
}

/** The payload of a row. Saved data: a later form gets another `v`. */
const envelopeSchema = z.union([
  z.object({
    v: z.literal(1),
    text: z.string().optional(),
    facts: z.looseObject({ kind: z.string() }),
    ways: z
      .array(z.object({ label: z.string(), tool: z.string(), args: z.record(z.string(), z.unknown()) }))
      .readonly()
      .optional(),
  }),
  z.object({ v: z.literal(1), text: z.string() }),
]);
export type WakeEnvelope = z.infer<typeof envelopeSchema>;

export function envelopeOf(body: WakeBody): WakeEnvelope {
  if (typeof body === 'string') return { v: 1, text: body };
  const { text, facts, ways } = body;
  return { v: 1, text, facts, ways: ways?.length ? ways : undefined };
}

export function readInboxRow(row: Row): InboxRow {
  return {
    ...readPayload(textColumn(row, 'payload')),
    id: numberColumn(row, 'id'),
    recipient: textColumn(row, 'recipient'),
    origin: readOrigin(row),
    ref: optionalText(row, 'ref'),
    createdAt: numberColumn(row, 'created_at'),
    deliveredAt: optionalNumber(row, 'delivered_at'),
    attempts: numberColumn(row, 'attempts'),
    cuts: numberColumn(row, 'cuts'),
    failures: numberColumn(row, 'failures'),
    failingSince: optionalNumber(row, 'failing_since'),
    nextAttemptAt: optionalNumber(row, 'next_attempt_at'),
    refusal: optionalText(row, 'refusal'),
    refusals: optionalNumber(row, 'refusals') ?? 0,
    escalatedAt: optionalNumber(row, 'escalated_at'),
  };
}

/** What is no envelope is plain words of a time before there were any. */
function readPayload(payload: string): SavedWake | PlainWords {
  const envelope = parseJson(payload, envelopeSchema);
  if (envelope === undefined) return { text: payload };
  const { v: _, ...body } = envelope;
  return body;
}

/** Words without a known origin are the app's own, never the captain's. */
function readOrigin(row: Row): ServedOrigin {
  return SERVED_ORIGINS.find((origin) => origin === row.origin) ?? 'agent';
}
