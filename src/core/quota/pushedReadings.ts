import type { QuotaProviderView, QuotaWindowView } from '../../shared/records/quota.ts';
import type { ClaudeRateLimit } from '../claude/events/normaliser.ts';
import { remainingFromUsedPercent } from './fields.ts';
import { claudeWindow } from './vendors/claude.ts';
import { withWords } from './windowWords.ts';

interface PushedReading extends ClaudeRateLimit {
  readonly at: number;
  /** Of a refusal: the least that the vendor said was left since. */
  readonly leftPercent?: number;
}

/**
 * What Claude sessions are told of their account's allowance while they work. A refusal counts for more than the
 * vendor's own reading, which lags behind it, until one shows more than was left.
 */
export class PushedReadings {
  readonly #accounts = new Map<string, Map<string, PushedReading>>();
  readonly #now: () => number;

  constructor(now: () => number) {
    this.#now = now;
  }

  record(accountId: string, reading: ClaudeRateLimit): void {
    if (reading.windowId === undefined) return;
    const windows = this.#accounts.get(accountId) ?? new Map<string, PushedReading>();
    this.#accounts.set(accountId, windows.set(reading.windowId, { ...reading, at: this.#now() }));
  }

  forget(accountId: string): void {
    this.#accounts.delete(accountId);
  }

  /** The account's allowance came back: it is refused no longer, whatever was said when it was. */
  endRefused(accountId: string): void {
    const windows = this.#accounts.get(accountId);
    for (const [id, reading] of windows ?? []) {
      if (reading.status === 'rejected') windows?.set(id, this.#ended(reading));
    }
  }

  /** Weighs refusals against what the vendor says is left. */
  accepted(accountId: string, vendorWindows: readonly QuotaWindowView[]): void {
    const windows = this.#accounts.get(accountId);
    for (const [id, reading] of windows ?? []) {
      const left = vendorWindows.find((window) => window.id === id)?.percentRemaining;
      if (reading.status !== 'rejected' || left === undefined) continue;
      const { leftPercent = left } = reading;
      const isBack = left > leftPercent;
      windows?.set(id, isBack ? this.#ended(reading) : { ...reading, leftPercent: left });
    }
  }

  /** The row with what its sessions know better. */
  laidOver(row: QuotaProviderView, readAt: number): QuotaProviderView {
    const measuredAt = row.status === 'ok' ? readAt : (row.measuredAt ?? 0);
    const better = [...(this.#accounts.get(row.accountId ?? '')?.values() ?? [])].filter(
      ({ at, status, resetsAt = 0, utilization }) =>
        resetsAt > readAt && (status === 'rejected' || (at > measuredAt && utilization !== undefined)),
    );
    const windows = better.flatMap((reading) => windowOf(reading, readAt));
    if (row.status === 'auth_required' || windows.length === 0) return row;
    const ids = new Set(windows.map(({ id }) => id));
    const isOnCredits = better.some(({ status, usingOverage }) => status === 'rejected' && usingOverage);
    return {
      ...row,
      ...(row.status !== 'ok' && {
        stale: true,
        measuredAt: row.measuredAt ?? Math.min(...better.map(({ at }) => at)),
      }),
      windows: [...windows, ...row.windows.filter(({ id }) => !ids.has(id))],
      ...(isOnCredits && { credits: { state: 'in_use' } }),
    };
  }

  #ended({ windowId, resetsAt }: PushedReading): PushedReading {
    return {
      status: 'allowed',
      at: this.#now(),
      ...(windowId !== undefined && { windowId }),
      ...(resetsAt !== undefined && { resetsAt }),
    };
  }
}

function windowOf(
  { windowId, status, utilization = 1, resetsAt = 0 }: PushedReading,
  now: number,
): readonly QuotaWindowView[] {
  const window = claudeWindow(windowId);
  if (window === undefined) return [];
  const percentRemaining = status === 'rejected' ? 0 : remainingFromUsedPercent(utilization * 100);
  return [withWords({ ...window, percentRemaining, resetsAtMs: resetsAt }, now)];
}
