import { sameValue } from '../../shared/common/sameValue.ts';
import { headOfFamily, listedIds } from '../../shared/modelListing.ts';
import { modelOfKey, modelsOfAll, offeringKey, type ServedModel } from '../../shared/modelNames.ts';
import { isCustomApiProvider, providerOf } from '../../shared/providers.ts';
import type { ModelSlotsRecord } from '../../shared/records/modelSlots.ts';
import {
  type ModelSlotsView,
  SLOTS,
  type Slot,
  type SlotModelView,
} from '../../shared/records/modelSlotsView.ts';
import { STARTERS, starterSlotsOf } from '../../shared/starterSlots.ts';
import type { ModelRef } from '../session/contract.ts';

/** How long after an account was added its own lists may still be on their way. */
const FIRST_LISTS_MS = 5 * 60_000;

/** What one account lists. A model from the person's own models file can be of another provider than the account. */
export interface ListedAccount {
  readonly accountId: string;
  readonly providerId: string;
  /** The account's own name, by which a model server of the person's own is known. */
  readonly label?: string;
  readonly addedAt?: number;
  /** The person turned it off. */
  readonly isOff?: boolean;
  readonly models: readonly (ModelRef & { readonly name?: string })[];
}

/** Whether what an account lists is still settling, so that a change of it is no news. */
export function isBeingFoundOut({ addedAt }: ListedAccount, now: number): boolean {
  return addedAt !== undefined && now - addedAt < FIRST_LISTS_MS;
}

/**
 * A model that arrived at a provider which was in use before, or took over from one that its provider no longer serves,
 * and the levels that it was placed in.
 */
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
    const assignments = { ...placed, ...saved.assignments };
    const { followed, heirs } = this.#successions({ ...saved, assignments }, models);
    for (const [key, taken] of heirs) {
      const slots = SLOTS.filter((slot) => taken.includes(slot) || assignments[key]?.includes(slot));
      assignments[key] = slots;
      const { provider: providerId = '', id = '' } = modelOfKey(key) ?? {};
      if (!known.has(providerId) || this.#isNewProvider(providerId)) continue;
      const told = arrivals.findIndex((one) => one.providerId === providerId && one.id === id);
      arrivals.splice(told < 0 ? arrivals.length : told, 1, { providerId, id, slots });
    }
    if (seen.size > saved.seen.length || !sameValue(followed, saved.followed ?? [])) {
      this.#save({ ...saved, assignments, seen: [...seen], followed: [...followed] });
    }
    return arrivals;
  }

  /**
   * Who takes over the levels of the models that no account lists any more: the newest of their family, once. As long as
   * the old one is listed, a newcomer stays where it is.
   */
  #successions(
    { assignments, seen, followed: before = [] }: ModelSlotsRecord,
    models: readonly ListedAccount['models'][number][],
  ) {
    const listed = new Set(models.map(offeringKey));
    const filled = new Set(models.flatMap((model) => slotsIn({ assignments }, model)));
    const followed = before.filter((key) => !listed.has(key));
    const heirs = new Map<string, readonly Slot[]>();
    for (const key of new Set([...Object.keys(assignments), ...STARTERS.keys()])) {
      const model = modelOfKey(key);
      if (model === undefined || listed.has(key) || followed.includes(key)) continue;
      const wasThere = Object.hasOwn(assignments, key);
      const heir = wasThere ? headOfFamily(model, models) : successorOf(model, models);
      if (heir === undefined) continue;
      const heirKey = offeringKey(heir);
      // A model that was off before there were successors may be so by choice: it fills only what is empty.
      const isLate = !wasThere && seen.includes(heirKey);
      const slots = slotsOrStarters(assignments, model).filter((slot) => !isLate || !filled.has(slot));
      if (slots.length === 0) continue;
      followed.push(key);
      heirs.set(heirKey, [...(heirs.get(heirKey) ?? []), ...slots]);
    }
    return { followed, heirs };
  }

  /** The levels that a model was placed in; none when it is off. */
  slotsOf(model: ModelRef): readonly Slot[] {
    return slotsIn(this.#saved(), model);
  }

  /**
   * Answers the same for as many models as are asked, from one look at what is saved, with the recommended levels
   * standing in as long as no model is placed anywhere. As long as no account lists a model that stands at a level, the
   * person's own serve them all; an account that is only signed out or spent still lists its models.
   */
  levels(): (model: ModelRef) => readonly Slot[] {
    const saved = this.#saved();
    const accounts = this.#options.accounts().filter(({ isOff }) => !isOff);
    const isEmpty = Object.entries(saved.assignments).every(
      ([key, slots]) => slots.length === 0 || saved.followed?.includes(key),
    );
    const levelsOf = isEmpty ? startersAmong(accounts) : (model: ModelRef) => slotsIn(saved, model);
    const isServed = accounts.some(({ models }) => models.some((model) => levelsOf(model).length > 0));
    return isServed ? levelsOf : (model) => (isOwn(model) ? SLOTS : levelsOf(model));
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
    this.#save({ ...saved, assignments, followed: [] });
    this.reconcile();
  }

  /** Whether any account lists the model. */
  lists(key: string): boolean {
    return modelsOfAll(this.#options.accounts()).some((model) => offeringKey(model) === key);
  }

  /** One row for each family, and for whatever else stands at a level; the rest can be asked for by name. */
  view(): ModelSlotsView {
    const saved = this.#saved();
    const accounts = this.#options.accounts();
    const names = new Map(accounts.map(({ providerId, label }) => [providerId, label]));
    const models = modelsOfAll(accounts);
    const listed = listedIds(models);
    const rows = models.map((model) => {
      const key = offeringKey(model);
      const slots = [...slotsIn(saved, model)];
      return { row: this.#row(model, slots, names), hasRow: listed.has(key) || slots.length > 0 };
    });
    const those = (hasRow: boolean) => rows.flatMap((one) => (one.hasRow === hasRow ? one.row : []));
    return { models: those(true), byName: those(false) };
  }

  #row(
    { provider, id, name = id }: ListedAccount['models'][number],
    slots: Slot[],
    names: ReadonlyMap<string, string | undefined>,
  ): SlotModelView {
    return {
      provider,
      providerLabel: providerOf(provider)?.name ?? names.get(provider) ?? provider,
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

/** The recommended levels, each with the newest of its family where the recommended model itself is no longer listed. */
function startersAmong(accounts: readonly ListedAccount[]): (model: ModelRef) => readonly Slot[] {
  const models = modelsOfAll(accounts);
  const listed = new Set(models.map(offeringKey));
  const levels = new Map<string, readonly Slot[]>();
  for (const [key, slots] of STARTERS) {
    const model = modelOfKey(key);
    const heir = model && !listed.has(key) ? successorOf(model, models) : undefined;
    const holder = heir ? offeringKey(heir) : key;
    levels.set(holder, [...(levels.get(holder) ?? []), ...slots]);
  }
  return (model) => levels.get(offeringKey(model)) ?? [];
}

/** A later generation of a model that isn't listed. */
function successorOf(model: ServedModel, models: readonly ServedModel[]): ServedModel | undefined {
  const head = headOfFamily(model, [model, ...models]);
  return head === model ? undefined : head;
}

function slotsOrStarters(assignments: ModelSlotsRecord['assignments'], model: ModelRef): readonly Slot[] {
  return Object.hasOwn(assignments, offeringKey(model))
    ? slotsIn({ assignments }, model)
    : starterSlotsOf(model);
}

/** A server of the person's own, or one that the app's models file names. */
function isOwn({ provider }: ModelRef): boolean {
  return isCustomApiProvider(provider) || providerOf(provider) === undefined;
}

function slotsIn({ assignments }: Pick<ModelSlotsRecord, 'assignments'>, model: ModelRef): readonly Slot[] {
  const key = offeringKey(model);
  return Object.hasOwn(assignments, key) ? (assignments[key] ?? []) : [];
}
