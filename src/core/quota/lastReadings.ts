import type { QuotaProviderView, QuotaSnapshotView } from '../../shared/records/quota.ts';

/** How long a vendor is left alone that asked for it and named no time. */
const SLOW_DOWN_MS = 5 * 60_000;
/** No vendor keeps a reading back for longer. */
const SLOW_DOWN_MAX_MS = 24 * 60 * 60_000;

/** The row with the last reading in the place of one that failed, each window until it resets. */
export function carriedOver(
  row: QuotaProviderView,
  last: QuotaSnapshotView | undefined,
  readAt: number,
): QuotaProviderView {
  const hasFailed = row.status === 'unavailable' || row.status === 'rate_limited';
  const before = last?.providers.find(({ accountId }) => accountId === row.accountId);
  if (!hasFailed || last === undefined || before === undefined) return row;
  const windows = before.windows.filter(({ resetsAtMs = Number.POSITIVE_INFINITY }) => resetsAtMs > readAt);
  if (windows.length === 0) return row;
  const { plan, credits, savedResets, measuredAt = last.fetchedAt } = before;
  return {
    ...row,
    stale: true,
    measuredAt,
    windows,
    ...(plan !== undefined && { plan }),
    ...(credits && { credits }),
    ...(savedResets && { savedResets }),
  };
}

/** The accounts whose vendor asked to be read less often, each until it may be asked again. */
export class SlowedReads {
  readonly #until = new Map<string, number>();

  note({ accountId, status, retryAfter }: QuotaProviderView, readAt: number): void {
    if (accountId === undefined) return;
    if (status === 'rate_limited') this.#until.set(accountId, retryTime(retryAfter, readAt));
    else this.#until.delete(accountId);
  }

  isWaiting(accountId: string, now: number): boolean {
    return (this.#until.get(accountId) ?? 0) > now;
  }
}

/** A vendor names seconds or a date. */
function retryTime(retryAfter: string | undefined, now: number): number {
  const seconds = Number(retryAfter?.trim() || Number.NaN);
  const asked = Number.isNaN(seconds) ? Date.parse(retryAfter ?? '') : now + seconds * 1000;
  if (Number.isNaN(asked)) return now + SLOW_DOWN_MS;
  return Math.min(asked, now + SLOW_DOWN_MAX_MS);
}
