import { type AllowanceLeft, bandOf, type SpendBand } from '../../shared/allowance/bands.ts';
import { classifyProviderWindows, windowsOfModel } from '../../shared/allowance/windows.ts';
import type {
  CatalogModelView,
  QuotaProviderView,
  QuotaSnapshotView,
  QuotaWindowView,
} from '../../shared/records/quota.ts';
import { allowanceOf } from '../quota/modelsCatalog.ts';
import type { ModelRef } from '../session/contract.ts';
import type { SettingsStore } from '../storage/settings/settingsStore.ts';
import type { PlacedWorkFacts } from '../storage/usage/placedWork.ts';

/** A smaller drop is too coarse to learn a price from: vendors tell whole points. */
const LEARNED_FROM_POINTS = 3;
/** How far back the usage of tasks is looked at. */
const SAMPLES_FROM_MS = 30 * 24 * 60 * 60_000;

/** The work that is placed already, and what it will take from each allowance. */
export interface PlacedWork extends PlacedWorkFacts {
  /** In percentage points, by allowance. */
  readonly charges: Readonly<Record<string, number>>;
}

export const NO_PLACED_WORK: PlacedWork = { work: [], samples: [], charges: {} };

/** The charge of placed work on one account, by window. */
export interface Charge {
  readonly windows: readonly { readonly id: string; readonly points: number }[];
}

export interface AllowanceScore {
  readonly charge: Charge;
  /** Whether the allowance lasts until its reset with the charge; absent when that can't be measured. */
  readonly lastsThroughReset?: boolean;
  /** That of the reading itself. */
  readonly band: SpendBand;
  readonly left: Omit<CatalogModelView, 'provider' | 'id' | 'label'>;
}

export interface PlacedWorkScoresOptions {
  readonly settings: Pick<SettingsStore, 'getAllowancePrices' | 'setAllowancePrices'>;
  readonly usage: { usedOn(accountId: string, after: number, until: number): number };
  /** Reads the record apart from the core's own thread. */
  readonly readPlaced: (query: { readonly since: number }) => Promise<PlacedWorkFacts>;
}

/** The reading that a price is being learned from, and the last one that was looked at since. */
interface Measurement {
  readonly from: number;
  readonly left: number;
  readonly resetsAt: number;
  readonly seenAt: number;
  readonly seenLeft: number;
}

/**
 * Knows what running tasks will take from an allowance that its reading doesn't show yet. Its prices are learned from
 * readings before and after work was done: how many points of a window a unit of usage costs.
 */
export class PlacedWorkScores {
  readonly #options: PlacedWorkScoresOptions;
  readonly #measurements = new Map<string, Measurement>();

  constructor(options: PlacedWorkScoresOptions) {
    this.#options = options;
  }

  /** Learns from what a computer read of its accounts. */
  observe(computer: string, { providers, fetchedAt }: QuotaSnapshotView): void {
    const prices = new Map(this.#options.settings.getAllowancePrices());
    let hasLearned = false;
    for (const { accountId, windows, stale, status, measuredAt = fetchedAt } of providers) {
      if (accountId === undefined || stale || status !== 'ok') continue;
      for (const window of windows) {
        const allowance = allowanceKey(accountId, window.id);
        const price = this.#measure(`${computer} ${allowance}`, accountId, window, measuredAt);
        if (price === undefined) continue;
        prices.set(allowance, price);
        hasLearned = true;
      }
    }
    if (hasLearned) this.#options.settings.setAllowancePrices(prices);
  }

  /** The work that is placed at a time. */
  async data(now: number): Promise<PlacedWork> {
    const facts = await this.#options.readPlaced({ since: now - SAMPLES_FROM_MS });
    const charges: Record<string, number> = {};
    const tasksOn = Map.groupBy(facts.work, ({ accountId }) => accountId);
    for (const [allowance, price] of this.#options.settings.getAllowancePrices()) {
      const accountId = accountOfKey(allowance);
      const tasks = tasksOn.get(accountId)?.length ?? 0;
      if (tasks > 0) charges[allowance] = tasks * price * expectedUsage(accountId, facts.samples);
    }
    return { ...facts, charges };
  }

  /** How an account stands with the work that is placed on it; for one model, by what bounds that. */
  score(
    row: QuotaProviderView,
    now: number,
    { charges }: Pick<PlacedWork, 'charges'> = NO_PLACED_WORK,
    modelId?: string,
  ): AllowanceScore {
    const pointsOf = ({ id }: QuotaWindowView) => charges[allowanceKey(row.accountId ?? '', id)] ?? 0;
    const left = allowanceOf(row, modelId, now);
    const isCharged = row.windows.some((window) => pointsOf(window) > 0);
    const runway = isCharged
      ? allowanceOf({ ...row, windows: row.windows.map(charged(pointsOf)) }, modelId, now).runway
      : left.runway;
    return {
      charge: { windows: row.windows.map((window) => ({ id: window.id, points: pointsOf(window) })) },
      ...(runway && { lastsThroughReset: runway.status === 'through_reset' }),
      band: bandOf(left),
      left: { ...left, ...(runway && { runway }) },
    };
  }

  /**
   * The models, each with what the account has left that will serve it. Where nobody knows which one will, it is the one
   * with the most left; an account without a reading comes before one that is spent.
   */
  catalog(
    models: readonly CatalogModelView[],
    rows: readonly QuotaProviderView[],
    now: number,
    boundTo: (model: ModelRef) => string | undefined = () => undefined,
    placed: Pick<PlacedWork, 'charges'> = NO_PLACED_WORK,
  ): readonly CatalogModelView[] {
    const readers = Map.groupBy(
      rows.map((row) => ({ row, read: this.#readerOf(row, now, placed) })),
      ({ row }) => row.provider,
    );
    return models.map(({ provider, id, label }) => {
      const bound = boundTo({ provider, id });
      const lefts = (readers.get(provider) ?? [])
        .filter(({ row }) => bound === undefined || row.accountId === bound)
        .map(({ read }) => read(id));
      const [first, ...others] = lefts;
      const best =
        first && others.reduce((held, one) => (usefulness(one) > usefulness(held) ? one : held), first);
      return { provider, id, label, ...best };
    });
  }

  /** Most models of an account are bounded by the same windows, and then they are scored once. */
  #readerOf(row: QuotaProviderView, now: number, placed: Pick<PlacedWork, 'charges'>) {
    const boundsOf = boundsOn(row);
    const known = new Map<string, AllowanceScore['left']>();
    return (modelId: string): AllowanceScore['left'] => {
      const bounds = boundsOf(modelId);
      const left = known.get(bounds) ?? this.score(row, now, placed, modelId).left;
      known.set(bounds, left);
      return left;
    };
  }

  /** Answers a price when the reading shows enough of a drop. */
  #measure(key: string, accountId: string, window: QuotaWindowView, at: number): number | undefined {
    const { percentRemaining: left, resetsAtMs = Number.POSITIVE_INFINITY } = window;
    const running = this.#measurements.get(key);
    if (left === undefined || (running && at <= running.seenAt)) return undefined;
    const begin = () =>
      this.#measurements.set(key, { from: at, left, resetsAt: resetsAtMs, seenAt: at, seenLeft: left });
    // Readings on two sides of a reset are of two windows.
    if (running === undefined || left > running.seenLeft || at >= running.resetsAt) {
      begin();
      return undefined;
    }
    const drop = running.left - left;
    if (drop < LEARNED_FROM_POINTS) {
      this.#measurements.set(key, { ...running, seenAt: at, seenLeft: left });
      return undefined;
    }
    begin();
    const used = this.#options.usage.usedOn(accountId, running.from, at);
    // Somebody used the account elsewhere, which says nothing of the work here.
    return used > 0 ? drop / used : undefined;
  }
}

/** Answers the same for models that the same windows of an account bound. */
export function boundsOn(row: QuotaProviderView): (modelId: string) => string {
  const windows = classifyProviderWindows(row.provider, row.windows);
  if (windows.scoped.size === 0) return () => '';
  return (modelId) =>
    windowsOfModel(modelId, windows)
      .map(({ id }) => id)
      .join();
}

/** The saved name of an account's window. */
function allowanceKey(accountId: string, windowId: string): string {
  return `${accountId}/${windowId}`;
}

function accountOfKey(allowance: string): string {
  return allowance.slice(0, allowance.indexOf('/'));
}

/** What a task uses as a rule: the middle of those on the account, or of all where it served none. */
function expectedUsage(accountId: string, samples: PlacedWorkFacts['samples']): number {
  const own = samples.filter((sample) => sample.accountId === accountId);
  const used = (own.length > 0 ? own : samples).map((sample) => sample.used).toSorted((a, b) => a - b);
  return used[Math.floor(used.length / 2)] ?? 0;
}

function charged(pointsOf: (window: QuotaWindowView) => number) {
  return (window: QuotaWindowView): QuotaWindowView =>
    window.percentRemaining === undefined
      ? window
      : { ...window, percentRemaining: Math.max(0, window.percentRemaining - pointsOf(window)) };
}

/** Above zero by what is left, just above it when that is unknown or only credits serve, and zero when nothing does. */
function usefulness({ effectivePercentRemaining: left, keepGoingOnCredits }: AllowanceLeft): number {
  if (left === undefined) return 0.02;
  return left === 0 && keepGoingOnCredits ? 0.01 : left;
}
