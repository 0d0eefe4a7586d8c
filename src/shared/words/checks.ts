import type { ForgeCheckState } from '../forge/forgeKinds.ts';
import { taskChecksFailed, taskChecksNone, taskChecksPassed, taskChecksRunning } from '../i18n/messages.ts';

/** A reading of the checks of one version of a change. */
export interface CheckReading {
  readonly headSha?: string | undefined;
  readonly items: readonly { readonly name: string; readonly state: ForgeCheckState }[];
}

/** What a version's checks come to together. */
export type ChecksOutcome = 'failed' | 'running' | 'passed' | 'none';

const SENTENCES: Readonly<Record<ChecksOutcome, () => string>> = {
  failed: taskChecksFailed,
  running: taskChecksRunning,
  passed: taskChecksPassed,
  none: taskChecksNone,
};

export function checksSentence(reading: Pick<CheckReading, 'items'>): string {
  return SENTENCES[checksOutcome(reading)]();
}

/** One that was cancelled said nothing about the change, but let nothing pass. */
export function checksOutcome({ items }: Pick<CheckReading, 'items'>): ChecksOutcome {
  const states = new Set(items.map(({ state }) => state));
  if (states.has('failure') || states.has('cancelled')) return 'failed';
  if (states.has('pending')) return 'running';
  return states.size > 0 ? 'passed' : 'none';
}
