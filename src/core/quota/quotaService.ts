import type { ModelsCatalogView, QuotaSnapshotView } from '../../shared/records/quota.ts';
import { Listeners } from '../common/listeners.ts';
import { markCredits, stampSnapshot } from './creditsSwitch.ts';
import type { Quota, RefreshReason } from './quota.ts';
import type { QuotaReading } from './quotaFetcher.ts';

export interface QuotaServiceOptions {
  readonly read: (reason: RefreshReason) => Promise<QuotaReading>;
  /** Where the last reading outlives the app. */
  readonly kept: { latest(): QuotaSnapshotView | undefined; record(snapshot: QuotaSnapshotView): void };
  /** Called for each new snapshot or catalog. */
  readonly broadcast: (snapshot: QuotaSnapshotView) => void;
  /** The catalog over a reading, from the models that can be served now. */
  readonly catalogFor?: (snapshot: QuotaSnapshotView) => ModelsCatalogView;
  /** Whether the account goes on with credits now once its allowance is spent. */
  readonly servesOnCredits?: (accountId: string) => boolean;
}

interface RunningRead {
  readonly reason: RefreshReason;
  readonly ended: Promise<QuotaSnapshotView | undefined>;
}

/** Keeps what the accounts have left. One read runs at a time, and a failed one changes nothing. */
export class QuotaService implements Quota {
  /** Told at the end of each refresh, also of one that failed, before whoever asked for it goes on. */
  readonly refreshed = new Listeners<[snapshot: QuotaSnapshotView | undefined]>();
  readonly #options: QuotaServiceOptions;
  #latest: QuotaSnapshotView | undefined;
  #models: ModelsCatalogView | undefined;
  #isClosed = false;
  #running: RunningRead | undefined;
  /** The read that begins once the running one has ended. */
  #next: { reason: RefreshReason; readonly ended: RunningRead['ended'] } | undefined;

  constructor(options: QuotaServiceOptions) {
    this.#options = options;
    const restored = options.kept.latest();
    this.#latest = restored;
    this.#models = restored && options.catalogFor?.(restored);
  }

  latest(): QuotaSnapshotView | undefined {
    return this.#latest;
  }

  latestModels(): ModelsCatalogView | undefined {
    return this.#models;
  }

  refresh(reason: RefreshReason): Promise<QuotaSnapshotView | undefined> {
    if (this.#running === undefined) return this.refreshAfter(reason);
    // What runs behind the person's back may have been read before they asked.
    const isOlder = reason === 'demand' && this.#running.reason !== 'demand';
    return isOlder ? this.refreshAfter(reason) : this.#running.ended;
  }

  /** Reads once more after a read that is under way, which may not know yet what has changed. */
  refreshAfter(reason: RefreshReason): Promise<QuotaSnapshotView | undefined> {
    if (this.#next) {
      // Only a read that the person asked for may ask them in turn.
      if (reason === 'demand') this.#next.reason = reason;
      return this.#next.ended;
    }
    if (this.#running === undefined) return this.#start(reason);
    const ended = this.#running.ended.then(() => {
      const { reason: asked = reason } = this.#next ?? {};
      this.#next = undefined;
      return this.#start(asked);
    });
    this.#next = { reason, ended };
    return ended;
  }

  /** Lists the models anew over the last reading, without asking any vendor. */
  recatalog(): void {
    const { catalogFor } = this.#options;
    if (this.#latest && catalogFor) this.#take(this.#latest, catalogFor(this.#latest));
  }

  /** Applies the accounts' switches for credits to the last reading. */
  restamp(): void {
    if (this.#latest) this.#take(this.#latest, this.#models);
  }

  /** The account has a new sign-in: that it needed one holds no longer, whether or not the next reading works. */
  noteSignedIn(accountId: string): void {
    if (!this.#latest) return;
    const providers = this.#latest.providers.map((row) =>
      row.accountId === accountId && row.status === 'auth_required'
        ? { ...row, status: 'error' as const }
        : row,
    );
    this.#take({ ...this.#latest, providers }, this.#models);
  }

  /** From now on nothing is taken in any more. */
  close(): void {
    this.#isClosed = true;
  }

  #start(reason: RefreshReason): Promise<QuotaSnapshotView | undefined> {
    const ended = this.#read(reason).finally(() => {
      this.#running = undefined;
    });
    this.#running = { reason, ended };
    return ended;
  }

  async #read(reason: RefreshReason): Promise<QuotaSnapshotView | undefined> {
    if (this.#isClosed) return this.#latest;
    try {
      const { snapshot, catalog } = await this.#options.read(reason);
      if (this.#isClosed) return this.#latest;
      this.#take(snapshot, catalog);
      this.#options.kept.record(this.#latest ?? snapshot);
    } catch (error) {
      console.error('[quota] What the accounts have left could not be read or kept:', error);
    }
    this.refreshed.tell(this.#latest);
    return this.#latest;
  }

  #take(snapshot: QuotaSnapshotView, catalog: ModelsCatalogView | undefined): void {
    const { servesOnCredits = () => false, broadcast } = this.#options;
    const stamped = stampSnapshot(snapshot, servesOnCredits);
    this.#latest = stamped;
    this.#models = catalog && markCredits(catalog, stamped.providers);
    broadcast(stamped);
  }
}
