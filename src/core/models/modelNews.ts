import { vanishedFamilies } from '../../shared/modelListing.ts';
import { offeringKey } from '../../shared/modelNames.ts';
import { providerOf } from '../../shared/providers.ts';
import { modelAddedNote, modelGoneNote } from '../../shared/words/modelNews.ts';
import { isBeingFoundOut, type ListedAccount, type ModelSlots } from './modelSlots.ts';

type ListedModel = ListedAccount['models'][number];

export interface ModelNewsOptions {
  readonly slots: Pick<ModelSlots, 'reconcile' | 'slotsOf'>;
  readonly accounts: () => readonly ListedAccount[];
  /** Hears each line for the person. */
  readonly tell: (note: string) => void;
  readonly now?: () => number;
}

/** Tells the person what their providers serve anew and no longer, and has new models placed. */
export class ModelNews {
  readonly #options: ModelNewsOptions;
  #listed: ReadonlyMap<string, ListedAccount> = new Map();

  constructor(options: ModelNewsOptions) {
    this.#options = options;
  }

  /** Called whenever an account's list may have changed. */
  follow(): void {
    const { slots, accounts, tell } = this.#options;
    const listed = new Map(accounts().map((account) => [account.accountId, account]));
    for (const { providerId, id, slots: placed } of slots.reconcile()) {
      tell(modelAddedNote(nameOf(providerId), id, placed));
    }
    for (const { provider, id, name = id } of this.#gone(listed)) {
      tell(modelGoneNote(nameOf(provider), name, slots.slotsOf({ provider, id })));
    }
    this.#listed = listed;
  }

  /** What an account listed before and none does now, if it had a place or was the last of its family. */
  #gone(listed: ReadonlyMap<string, ListedAccount>): Iterable<ListedModel> {
    const { slots, now = Date.now } = this.#options;
    const served = new Set([...listed.values()].flatMap(({ models }) => models.map(offeringKey)));
    const gone = new Map<string, ListedModel>();
    for (const [accountId, before] of this.#listed) {
      const account = listed.get(accountId);
      // An account that is gone, or lists nothing at all, says nothing of its provider.
      if (!account?.models.length || isBeingFoundOut(account, now())) continue;
      const families = new Set(vanishedFamilies(before.models, account.models));
      for (const model of before.models) {
        const key = offeringKey(model);
        const counts = families.has(model) || slots.slotsOf(model).length > 0;
        if (counts && !served.has(key)) gone.set(key, model);
      }
    }
    return gone.values();
  }
}

function nameOf(providerId: string): string {
  return providerOf(providerId)?.name ?? providerId;
}
