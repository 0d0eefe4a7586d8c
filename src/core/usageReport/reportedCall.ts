import type { ObservedTurn } from '../../shared/records/observe.ts';
import type { ZwModelUsage, ZwUsage } from '../../shared/records/usage.ts';
import { redactSecretWords } from '../common/secretWords.ts';
import type { RecordedUsage } from '../storage/usage/usageStore.ts';

/** One model's part in a call or turn. */
export interface ReportedCall {
  readonly taskId: string;
  readonly provider: string | undefined;
  readonly model: string;
  readonly at: number;
  readonly usage: Omit<ZwModelUsage, 'model'>;
}

/** What was said in the turn, where somebody wants it. */
export interface TurnWords {
  readonly prompt: string;
  readonly reply: string;
}

/** The parts that a collector is told apart. */
export function callsIn({ taskId, model, at, usage }: RecordedUsage): readonly ReportedCall[] {
  const shares: readonly (ZwUsage | ZwModelUsage)[] = usage.models?.length ? usage.models : [usage];
  return shares.map((share) => ({
    taskId,
    provider: model?.provider,
    model: ('model' in share ? share.model : model?.id) ?? 'unknown',
    at,
    usage: share,
  }));
}

/**
 * The words of turns that are shown on this computer, as they may leave it: whatever could be a key is taken out, ids that
 * look like one too.
 */
export function wordsIn(turns: readonly ObservedTurn[]): TurnWords {
  const textOf = (...kinds: readonly ObservedTurn['kind'][]) =>
    redactSecretWords(turns.flatMap(({ kind, text }) => (kinds.includes(kind) ? text : [])).join('\n\n'));
  return { prompt: textOf('user', 'op', 'context'), reply: textOf('assistant') };
}
