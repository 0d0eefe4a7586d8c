/*
 * Turns the turns and usage counts of a session into the short texts that the panel draws. Both
 * usage turns and the lines for each model end in usageLine, so counts read alike everywhere.
 */
import {
  formatNumber,
  observePanelHistorical,
  observePanelLive,
  observePanelModelUnrecorded,
  observePanelReported,
  observePanelRequested,
  observePanelUnattributed,
  type ReadResult,
} from '@ambrovex/contracts';

type Detail = ReadResult<'observe.session'>;
export type Turn = Detail['turns'][number];
type ModelUsage = Detail['usage'][number];
type Usage = NonNullable<Turn['usage']>;

/** The labels are those that the conversations' own files and the app's developers use. */
const LABELS: Readonly<Partial<Record<Turn['kind'], string>>> = {
  user: 'you',
  op: 'op',
  context: 'context',
  compaction: 'compact',
  usage: 'usage',
  error: 'error',
};

/**
 * A kind without an entry in LABELS reads as 'assistant'.
 */
export function turnLabel({ kind, toolName }: Turn): string {
  return kind === 'tool' ? (toolName ?? 'tool') : (LABELS[kind] ?? 'assistant');
}

/**
 * A usage turn is told by its counts alone; without counts it is an empty string.
 */
export function turnText({ kind, text, usage }: Turn): string {
  return kind === 'usage' ? usageLine(usage ?? {}) : text;
}

/**
 * Detail draws the text still being written as a turn without a time, which gets the live label
 * here.
 */
export function clockOf({ at }: Turn): string {
  return at === undefined ? observePanelLive() : new Date(at).toLocaleTimeString();
}

/** Counts that nobody told are left out. */
export function usageLine({ input, output, cacheRead, cacheWrite, cost }: Usage): string {
  // A zero for input, output or cost is shown, but a zero for the cache is dropped by the filter.
  // Input 12, output 0, cacheRead 0 and cost 0.5 give "12 in · 0 out · $0.5000".
  return [
    input !== undefined && `${formatNumber(input)} in`,
    output !== undefined && `${formatNumber(output)} out`,
    cacheRead && `${formatNumber(cacheRead)} cache`,
    cacheWrite && `${formatNumber(cacheWrite)} cache write`,
    cost !== undefined && `$${cost.toFixed(4)}`,
  ]
    .filter((part) => typeof part === 'string')
    .join(' · ');
}

export function modelLine({ provider, model, attribution, ...usage }: ModelUsage): string {
  // Without a model the provider isn't named either, and the attribution is passed over.
  const name = model === null ? observePanelModelUnrecorded() : [provider, model].filter(Boolean).join('/');
  const by =
    model === null
      ? observePanelUnattributed()
      : attribution === 'served'
        ? observePanelReported()
        : attribution === 'requested'
          ? observePanelRequested()
          : observePanelHistorical();
  return `${name} [${by}] · ${usageLine(usage)}`;
}
