import type { ObservedTurn, ObservedUsage } from '../../shared/records/observe.ts';
import { redactObserveText } from '../common/redactObserveText.ts';
import { parseEntry, type SessionEntry } from '../session/records/sessionFile.ts';

/** What a conversation's file was read into. Reading on adds to it. */
export interface Transcript {
  sessionId?: string | undefined;
  turns: ObservedTurn[];
  /** The newest error text, those of tools too. */
  error: string | null;
  authFailure: boolean;
}

type NewTurn = Omit<ObservedTurn, 'id' | 'at'>;

/** One that goes on is mostly read for its end. */
const TURN_MAX_CHARS = 200_000;

export function newTranscript(): Transcript {
  return { turns: [], error: null, authFailure: false };
}

/** The entries of a text's whole lines. What doesn't parse, such as a torn last line, is skipped. */
export function entriesIn(text: string): readonly SessionEntry[] {
  return text
    .split('\n')
    .map(parseEntry)
    .filter((entry) => entry !== undefined);
}

/** Adds what an entry tells, without anything that must not be seen, and answers what was added. */
export function addTurns(
  transcript: Transcript,
  { id, uuid, timestamp }: SessionEntry,
  turns: readonly NewTurn[],
): readonly ObservedTurn[] {
  const name = String(id ?? uuid ?? transcript.turns.length);
  const at = typeof timestamp === 'string' ? Date.parse(timestamp) : Number.NaN;
  const shown = turns.map((turn, place): ObservedTurn => {
    const text = redactObserveText(turn.text);
    return {
      ...turn,
      id: place === 0 ? name : `${name}.${place}`,
      text: text.length > TURN_MAX_CHARS ? `${text.slice(0, TURN_MAX_CHARS)}…` : text,
      ...(Number.isFinite(at) && { at }),
    };
  });
  transcript.turns.push(...shown);
  return shown;
}

/** Usage as its runtime counts it, by the names of that runtime's fields. */
export function usageTurn(
  usage: SessionEntry | undefined,
  names: Readonly<Record<'input' | 'output' | 'cacheRead' | 'cacheWrite', string>>,
  cost?: unknown,
): readonly NewTurn[] {
  if (usage === undefined) return [];
  const counted: ObservedUsage = {
    ...numberIn('input', usage[names.input]),
    ...numberIn('output', usage[names.output]),
    ...numberIn('cacheRead', usage[names.cacheRead]),
    ...numberIn('cacheWrite', usage[names.cacheWrite]),
    ...numberIn('cost', cost),
  };
  return [{ kind: 'usage', text: '', usage: counted }];
}

function numberIn(name: keyof ObservedUsage, value: unknown): ObservedUsage {
  return typeof value === 'number' ? { [name]: value } : {};
}
