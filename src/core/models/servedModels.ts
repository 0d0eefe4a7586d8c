import { errorWords } from '../../shared/common/errorWords.ts';
import type { OfferedModel } from '../accounts/accountReader.ts';
import type { KeptLists } from '../accounts/keptLists.ts';
import { redactSecretWords } from '../common/secretWords.ts';
import { singleFlight } from '../common/singleFlight.ts';

/** How long a list is gone by before its provider is asked again. */
const LIST_MAX_AGE_MS = 24 * 60 * 60_000;

/**
 * Reads what a provider itself says that an account may use, and rejects when it says nothing usable. Nothing means that
 * it can't be asked just now.
 */
export type CatalogReader = (accountId: string) => Promise<readonly OfferedModel[] | undefined>;

export interface ServedModelsOptions {
  /** By the provider's id; an account of any other provider has no such list. */
  readonly readers: Readonly<Record<string, CatalogReader>>;
  readonly accounts: () => readonly { readonly id: string; readonly providerId: string }[];
  readonly lists: KeptLists;
  /** What the app knows of a provider's models by itself, for an account without a list. */
  readonly shipped?: Readonly<Record<string, readonly OfferedModel[]>>;
  readonly log: (line: string) => void;
  /** Called each time a read has settled, whatever came of it. */
  readonly onSettled: (accountId: string) => void;
  readonly now: () => number;
}

/** The list that each account's own provider gives of its models, kept from the last read that succeeded. */
export class ServedModels {
  readonly #options: ServedModelsOptions;
  readonly #readers: ReadonlyMap<string, CatalogReader>;
  readonly #askedAt = new Map<string, number>();
  readonly #read = singleFlight((accountId: string) => this.#readList(accountId));

  constructor(options: ServedModelsOptions) {
    this.#options = options;
    this.#readers = new Map(Object.entries(options.readers));
  }

  /** Nothing while there is no list in hand: then the whole catalog serves. */
  of(accountId: string): readonly OfferedModel[] | undefined {
    const { lists, shipped = {} } = this.#options;
    const assumed = () => shipped[this.#providerOf(accountId)];
    return (
      lists.get(accountId)?.models ?? assumed()?.map((model) => ({ ...model, isAssumed: true as const }))
    );
  }

  /** Reads an account's list in the background; whoever asks need not wait. */
  refresh(accountId: string): Promise<void> {
    return this.#read(accountId);
  }

  /** Reads the lists again that are older than a day. */
  async refreshOld(): Promise<void> {
    const { accounts, lists, now } = this.#options;
    const isOld = (accountId: string) => {
      const asked = Math.max(this.#askedAt.get(accountId) ?? 0, lists.get(accountId)?.at ?? 0);
      return asked + LIST_MAX_AGE_MS <= now();
    };
    await Promise.all(accounts().map(({ id }) => (isOld(id) ? this.refresh(id) : undefined)));
  }

  async #readList(accountId: string): Promise<void> {
    const { lists, log, onSettled, now } = this.#options;
    const providerId = this.#providerOf(accountId);
    const reader = this.#readers.get(providerId);
    if (reader === undefined) return;
    try {
      const models = await reader(accountId);
      if (models === undefined) return;
      this.#askedAt.set(accountId, now());
      lists.take(accountId, { at: now(), models });
    } catch (error) {
      this.#askedAt.set(accountId, now());
      const reason = errorWords(error);
      log(`${providerId} model list unavailable: ${redactSecretWords(reason)}`);
    }
    onSettled(accountId);
  }

  #providerOf(accountId: string): string {
    return this.#options.accounts().find(({ id }) => id === accountId)?.providerId ?? '';
  }
}
