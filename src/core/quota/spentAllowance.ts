import { XAI_PROVIDER_ID } from '../../shared/providers.ts';
import type { AccountRecord } from '../../shared/records/account.ts';
import type { CutOff } from '../../shared/records/event.ts';
import type { QuotaProviderView, QuotaSnapshotView, QuotaWindowView } from '../../shared/records/quota.ts';
import type { AllowanceHold } from '../accounts/accountStandings.ts';

/** How long spent credits are held against nothing but the clock: they come back when somebody buys more. */
const CREDITS_HOLD_MS = 60 * 60_000;

export interface SpentAllowance {
  readonly cutOff: CutOff;
  readonly account: Pick<AccountRecord, 'id' | 'providerId'>;
  readonly latest: QuotaSnapshotView | undefined;
  readonly now: number;
}

/** What a refusal for a spent allowance is held against, by the latest reading. */
export function spentAllowanceHold(spent: SpentAllowance): AllowanceHold {
  const leftPercent = sensedLeftOf(spent.latest, spent.account.id);
  return { ...heldAgainst(spent), ...(leftPercent !== undefined && { leftPercent }) };
}

/**
 * When an allowance comes back whose refusal doesn't say it. Only xAI refuses so, for spent credits; where its reading
 * names no time either, the account is tried again after a while.
 */
export function heldAgainst({
  cutOff,
  account,
  latest,
  now,
}: SpentAllowance): { readonly resetsAt: number } | undefined {
  const isNamed = cutOff.class !== 'no_headroom' || cutOff.resetsAt !== undefined;
  if (isNamed || account.providerId !== XAI_PROVIDER_ID) return undefined;
  const resetsAt = limitingWindow(rowOf(latest, account.id)?.windows ?? [])?.resetsAtMs;
  return { resetsAt: resetsAt !== undefined && resetsAt > now ? resetsAt : now + CREDITS_HOLD_MS };
}

/** The least that the account's reading has left, in percent; nothing without a reading that the vendor gave. */
export function sensedLeftOf(latest: QuotaSnapshotView | undefined, accountId: string): number | undefined {
  const row = rowOf(latest, accountId);
  return row?.status === 'ok' ? limitingWindow(row.windows)?.percentRemaining : undefined;
}

/** The measured window with the least left, the first of equals. */
export function limitingWindow(windows: readonly QuotaWindowView[]): QuotaWindowView | undefined {
  const leftOf = ({ percentRemaining = Number.POSITIVE_INFINITY }: QuotaWindowView) => percentRemaining;
  return windows
    .filter(({ percentRemaining }) => percentRemaining !== undefined)
    .toSorted((one, other) => leftOf(one) - leftOf(other))[0];
}

function rowOf(latest: QuotaSnapshotView | undefined, accountId: string): QuotaProviderView | undefined {
  return latest?.providers.find((row) => row.accountId === accountId);
}
