import { listedIds } from '../../shared/modelListing.ts';
import { modelOfKey, modelsOfAll, offeringKey } from '../../shared/modelNames.ts';
import { providerOf } from '../../shared/providers.ts';
import type { ModelSlotsRecord } from '../../shared/records/modelSlots.ts';
import {
  type ModelSlotsView,
  SLOTS,
  type Slot,
  type SlotModelView,
} from '../../shared/records/modelSlotsView.ts';
import { starterSlotsOf } from '../../shared/starterSlots.ts';
import type { ModelRef } from '../session/contract.ts';

/** How long after an account was added its own lists may still be on their way. */
const FIRST_LISTS_MS = 5 * 60_000;

/** What one account lists. A model from the person's own models file can be of another provider than the account. */
export interface ListedAccount {
  readonly accountId: string;
  readonly providerId: string;
  readonly addedAt?: number;
  readonly models: readonly (ModelRef & { readonly name?: string })[];
}

/** Whether what an account lists is still settling, so that a change of it is no news. */
export function isBeingFoundOut({ addedAt }: ListedAccount, now: number): boolean {
  return addedAt !== undefined && now - addedAt < FIRST_LISTS_MS;
}

/** A model that arrived at a provider which was in use before, and the levels that it was placed in. */
export interface ModelArrival {
  readonly providerId: string;
  readonly id: string;
  readonly slots?: readonly Slot[];
}

export interface ModelSlotsOptions {
  readonly settings: {
    getModelSlots(): ModelSlotsRecord;
    setModelSlots(slots: ModelSlotsRecord): void;
  };
  /** Every account, whether or not it serves just now. */
  readonly accounts: () => readonly ListedAccount[];
  readonly now?: () => number;
}

/**
 * At which levels of work each model stands. The placements are the person's: a model is placed by the app only once,
 * when it is first seen, and never where they chose otherwise.
 */
export class ModelSlots {
  readonly #options: ModelSlotsOptions;
  /** The arrivals since the app started. */
  readonly #arrived = new Set<string>();

  constructor(options: ModelSlotsOptions) {
    this.#options = options;
  }

  /** Places what is seen for the first time, and answers what of it the person should hear of. */
  reconcile(): readonly ModelArrival[] {
    const saved = this.#saved();
    const models = modelsOfAll(this.#options.accounts());
    const seen = new Set(saved.seen);
    const known = new Set(saved.seen.map((key) => modelOfKey(key)?.provider));
    const listed = listedIds(models);
    const placed: Record<string, Slot[]> = {};
    const arrivals: ModelArrival[] = [];
    for (const model of models) {
      const key = offeringKey(model);
      if (seen.has(key)) continue;
      seen.add(key);
      const isNews = known.has(model.provider) && !this.#isNewProvider(model.provider);
      const slots = isNews && !listed.has(key) ? [] : starterSlotsOf(model);
      placed[key] = [...slots];
      if (!isNews || !listed.has(key)) continue;
      this.#arrived.add(key);
      arrivals.push({ providerId: model.provider, id: model.id, ...(slots.length > 0 && { slots }) });
    }
    if (seen.size > saved.seen.length) {
      this.#save({ ...saved, assignments: { ...placed, ...saved.assignments }, seen: [...seen] });
    }
    return arrivals;
  }

  /** The levels that a model was placed in; none when it is off. */
  slotsOf(model: ModelRef): readonly Slot[] {
    return slotsIn(this.#saved(), model);
  }

  /**
   * Answers the same for as many models as are asked, from one look at what is saved, with the recommended levels
   * standing in as long as no model is placed anywhere.
   */
  levels(): (model: ModelRef) => readonly Slot[] {
    const saved = this.#saved();
    const isEmpty = Object.values(saved.assignments).every((slots) => slots.length === 0);
    return isEmpty ? starterSlotsOf : (model) => slotsIn(saved, model);
  }

  setSlotMembership(key: string, slot: Slot, isIn: boolean): void {
    const saved = this.#saved();
    const before = saved.assignments[key] ?? [];
    const slots = SLOTS.filter((one) => (one === slot ? isIn : before.includes(one)));
    this.#arrived.delete(key);
    this.#save({
      ...saved,
      assignments: { ...saved.assignments, [key]: slots },
      seen: saved.seen.includes(key) ? saved.seen : [...saved.seen, key],
    });
  }

  /** Puts every model that was ever offered back at the levels that it started out in. */
  reset(): void {
    const saved = this.#saved();
    const models = saved.seen.flatMap((key) => modelOfKey(key) ?? []);
    const assignments = Object.fromEntries(
      models.map((model) => [offeringKey(model), [...starterSlotsOf(model)]]),
    );
    this.#arrived.clear();
    this.#save({ ...saved, assignments });
  }

  /** Whether any account lists the model. */
  lists(key: string): boolean {
    return modelsOfAll(this.#options.accounts()).some((model) => offeringKey(model) === key);
  }

  /** One row for each family, and for whatever else stands at a level; the rest can be asked for by name. */
  view(): ModelSlotsView {
    const saved = this.#saved();
    const models = modelsOfAll(this.#options.accounts());
    const listed = listedIds(models);
    const rows = models.map((model) => {
      const key = offeringKey(model);
      const slots = [...slotsIn(saved, model)];
      return { row: this.#row(model, slots), hasRow: listed.has(key) || slots.length > 0 };
    });
    const those = (hasRow: boolean) => rows.flatMap((one) => (one.hasRow === hasRow ? one.row : []));
    return { models: those(true), byName: those(false) };
  }

  #row({ provider, id, name = id }: ListedAccount['models'][number], slots: Slot[]): SlotModelView {
    return {
      provider,
      providerLabel: providerOf(provider)?.name ?? provider,
      id,
      label: name,
      slots,
      ...(this.#arrived.has(offeringKey({ provider, id })) && { isNew: true }),
    };
  }

  #isNewProvider(provider: string): boolean {
    const { accounts, now = Date.now } = this.#options;
    const listing = accounts().filter(({ models }) => models.some((model) => model.provider === provider));
    return listing.every((account) => isBeingFoundOut(account, now()));
  }

  #saved(): ModelSlotsRecord {
    return this.#options.settings.getModelSlots();
  }

  #save(record: ModelSlotsRecord): void {
    this.#options.settings.setModelSlots(record);
  }
}

function slotsIn({ assignments }: ModelSlotsRecord, model: ModelRef): readonly Slot[] {
  const key = offeringKey(model);
  return Object.hasOwn(assignments, key) ? (assignments[key] ?? []) : [];
}
