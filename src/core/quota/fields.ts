import { isRecord } from '../../shared/common/isRecord.ts';

/*
 * Readers of single fields. A vendor changes its answers without a word, and what one field lost must not cost the
 * others.
 */

/** An object, which a list is not; else nothing. */
export function asRecord(value: unknown): Readonly<Record<string, unknown>> | undefined {
  return isRecord(value) ? value : undefined;
}

export function asNumber(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined;
}

export function asString(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined;
}

/** A time written as ISO 8601, in milliseconds. */
export function asTime(value: unknown): number | undefined {
  return asNumber(Date.parse(asString(value) ?? ''));
}

export function clampPercent(percent: number): number {
  return Math.min(100, Math.max(0, percent));
}

/** From whole percents used: 1 is one percent, and never all of it. */
export function remainingFromUsedPercent(used: number): number {
  return clampPercent(100 - used);
}
