/*
 * Puts an account's allowance into a few words. providerScopes turns the measured windows into
 * signals, for all models together and for scopes of their own; verdictFor picks the signals that
 * matter and runwayVerdict words them. Paused and stale accounts are answered before any window is
 * looked at. The time is passed in by the caller, so one call judges everything by the same
 * moment.
 */
import { scopeSignals } from '../../../../shared/allowance/signals.ts';
import { classifyProviderWindows } from '../../../../shared/allowance/windows.ts';
import { formatDurationShort } from '../../../../shared/common/duration.ts';
import {
  settingsSubscriptionsAgeDays,
  settingsSubscriptionsAgeHours,
  settingsSubscriptionsAgeMinutes,
  settingsSubscriptionsAgeNow,
  settingsSubscriptionsEmptyIn,
  settingsSubscriptionsEmptyNotYet,
  settingsSubscriptionsEmptyNow,
  settingsSubscriptionsEmptySignIn,
  settingsSubscriptionsEmptySlow,
  settingsSubscriptionsEmptyUnread,
  settingsSubscriptionsOnPace,
  settingsSubscriptionsOnPaceAll,
  settingsSubscriptionsPaused,
  settingsSubscriptionsStale,
} from '../../../../shared/i18n/messages.ts';
import type { QuotaProviderView, QuotaSignals } from '../../../../shared/records/quota.ts';
import type { RowKind } from './accountRow.ts';

export interface Verdict {
  readonly text: string;
  readonly tone: 'danger' | 'neutral' | 'ok' | 'warn';
}

/** How the allowance of an account stands, over all its models and for each that has windows of its own. */
export interface ProviderScopes {
  /** One allowance serves every model. */
  readonly combined: boolean;
  readonly allModels?: QuotaSignals;
  readonly scopes: readonly QuotaSignals[];
}

type Row = QuotaProviderView;

export function providerScopes({ provider, status, stale, windows }: Row, nowMs: number): ProviderScopes {
  // Windows that are old or were not read properly give no signals at all, so no forecast is built
  // on them.
  if (status !== 'ok' || stale) return { combined: false, scopes: [] };
  // The bounding windows limit every model, so they are also put in front of each scope's own
  // below. With two bounding windows and one of its own, a scope is judged by three. Without
  // bounding windows, allModels is left out.
  const { combined, bounding, scoped } = classifyProviderWindows(provider, windows);
  return {
    combined,
    ...(bounding.length > 0 && {
      allModels: scopeSignals({ scope: 'all_models', windows: bounding, nowMs }),
    }),
    scopes: [...scoped].map(([scope, own]) => scopeSignals({ scope, windows: [...bounding, ...own], nowMs })),
  };
}

/** What is said of an account's allowance in a word or two; nothing where there is nothing to say. */
export function verdictFor(kind: RowKind, row: Row | undefined, now: number): Verdict | undefined {
  // Needs no row, unlike the other kinds, so it comes first.
  if (kind === 'paused') return { text: settingsSubscriptionsPaused(), tone: 'neutral' };
  // A stale account without a row falls through to the check below and gets no verdict.
  if (kind === 'stale' && row) {
    const { measuredAt } = row;
    const text = measuredAt === undefined ? settingsSubscriptionsStale() : measuredAgeText(measuredAt, now);
    return { text, tone: 'warn' };
  }
  if (kind !== 'ok' || !row) return undefined;
  const { allModels, scopes } = providerScopes(row, now);
  // A verdict over all models settles the matter, even when it is undefined. The scopes are asked
  // only where no window bounds them all.
  if (allModels) return runwayVerdict(allModels.runway, now, true);
  // With no scopes this is undefined, and so is the verdict.
  const lowest = lowestOf(scopes);
  return lowest && runwayVerdict(lowest.runway, now, false);
}

/**
 * The flag only changes the wording for an allowance that lasts until its reset; the other
 * verdicts read the same for one scope as for all.
 */
export function runwayVerdict(
  { status, projectedExhaustedAtMs: end }: QuotaSignals['runway'],
  now: number,
  allModels: boolean,
): Verdict | undefined {
  switch (status) {
    case 'through_reset':
      return {
        text: allModels ? settingsSubscriptionsOnPaceAll() : settingsSubscriptionsOnPace(),
        tone: 'ok',
      };
    case 'projected_exhaustion':
      // Without an end time there is no duration to tell, so nothing is said.
      if (end === undefined) return undefined;
      return {
        text: settingsSubscriptionsEmptyIn({ duration: formatDurationShort(end - now) }),
        tone: 'danger',
      };
    case 'exhausted_now':
      return { text: settingsSubscriptionsEmptyNow(), tone: 'danger' };
    // Any other status gives no forecast and so no words.
    default:
      return undefined;
  }
}

/** Why an account shows no meters. */
export function emptyQuotaText(status: string): string {
  // The table holds functions, not finished text, so the words are made at each call. A status
  // that is not in the table gets the sentence for not yet.
  return (EMPTY_QUOTA_TEXT[status] ?? settingsSubscriptionsEmptyNotYet)();
}

const EMPTY_QUOTA_TEXT: Readonly<Record<string, () => string>> = {
  auth_required: settingsSubscriptionsEmptySignIn,
  rate_limited: settingsSubscriptionsEmptySlow,
  unavailable: settingsSubscriptionsEmptyUnread,
  error: settingsSubscriptionsEmptyUnread,
};

const MINUTE_MS = 60_000;

export function measuredAgeText(measuredAt: number, now: number): string {
  // Each unit is rounded down: 59 seconds is now, 150 minutes is 2 hours and 47 hours is 1 day. A
  // measuring time later than now gives a negative number and also reads as now.
  const minutes = Math.floor((now - measuredAt) / MINUTE_MS);
  if (minutes < 1) return settingsSubscriptionsAgeNow();
  if (minutes < 60) return settingsSubscriptionsAgeMinutes({ minutes: String(minutes) });
  const hours = Math.floor(minutes / 60);
  if (hours < 24) return settingsSubscriptionsAgeHours({ hours: String(hours) });
  return settingsSubscriptionsAgeDays({ days: String(Math.floor(hours / 24)) });
}

/** The scope with the least left; one that can't be measured counts as less than any. */
function lowestOf(scopes: readonly QuotaSignals[]): QuotaSignals | undefined {
  // Of 40, 15 and 15 percent, the first 15 is kept, since only a smaller number replaces what is
  // held.
  return scopes.reduce<QuotaSignals | undefined>((held, scope) => {
    if (held === undefined) return scope;
    const [left, heldLeft] = [scope.effectivePercentRemaining, held.effectivePercentRemaining];
    // Once a scope without a figure is held, no later one replaces it.
    if (heldLeft === undefined) return held;
    return left === undefined || left < heldLeft ? scope : held;
  }, undefined);
}
