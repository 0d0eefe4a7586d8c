import { offeringKey, servedModelKey, servedModelOf, servedProviderOf } from '../../shared/modelNames.ts';
import type { Slot } from '../../shared/records/modelSlotsView.ts';
import type { CatalogModelView, ModelsCatalogView, QuotaProviderView } from '../../shared/records/quota.ts';
import type { WorkShape } from '../../shared/records/workShape.ts';
import type { ModelRef } from '../session/contract.ts';
import type { DecisionStore } from '../storage/decisionStore.ts';
import type { SettingsStore } from '../storage/settings/settingsStore.ts';
import type { TurnCapabilityLookup } from './capabilityMiss.ts';
import { compareNames } from './narrowing.ts';
import { NO_PLACED_WORK, type PlacedWork, type PlacedWorkScores } from './placedWorkScores.ts';
import { DEFAULT_LEVEL, NOT_IN_A_SLOT, type RouteDecision, route } from './route.ts';
import type { PreparedRouteOptions, RouteOptions, RoutePreview, RouteResult, TaskRouter } from './routing.ts';
import { tierFor } from './tierTable.ts';

/** A model, and whether it reads pictures where that is known. */
interface ServedModel extends ModelRef {
  readonly readsPictures?: boolean;
}

/** An account that can't serve now, with the models that it would. */
export interface WithheldModels {
  readonly provider: string;
  readonly reason: string;
  readonly models: readonly ModelRef[];
}

export interface RouterOptions {
  readonly decisions: Pick<DecisionStore, 'recordRouting' | 'chosenModel'>;
  readonly settings: Pick<SettingsStore, 'getRoutingSettings'>;
  readonly quota: { latestModels(): ModelsCatalogView | undefined };
  /** What is known of each account that serves now; an account without a reading has a row without windows. */
  readonly readings?: () => readonly QuotaProviderView[];
  /** The models that this computer serves now. */
  readonly availableModels: () => readonly ServedModel[];
  /** Without it every model stands at the default level. */
  readonly slots?: { levels(): (model: ModelRef) => readonly Slot[] };
  /** Whether every account here has said what it serves. */
  readonly poolRead?: () => boolean;
  readonly placedWork?: Pick<PlacedWorkScores, 'data' | 'catalog'>;
  /** Answers the account that a task on a model would get; nothing where there is no choice. */
  readonly accountsFor?: (placed: PlacedWork) => (model: ModelRef) => string | undefined;
  readonly withheld?: () => readonly WithheldModels[];
  readonly now: () => number;
}

/** More models in no level than this are only counted in a decision's record; some providers list hundreds. */
const MOST_UNPLACED = 10;
/** Apart from one another, whatever the bands: a model of the asked level comes before any of another. */
const RANKS_OF_A_LEVEL = 10;

interface Computed {
  readonly result: RouteResult;
  readonly decision: RouteDecision;
  readonly isNamed: boolean;
}

/** Says which model a task runs on. It keeps nothing: each answer is worked out afresh and written down. */
export class Router implements TaskRouter {
  readonly #options: RouterOptions;

  constructor(options: RouterOptions) {
    this.#options = options;
  }

  async prepare(options: RouteOptions = {}): Promise<PreparedRouteOptions> {
    return { ...options, placed: await this.readPlaced() };
  }

  /** Work is routed without these facts when they can't be read in time. */
  async readPlaced(): Promise<PlacedWork> {
    const { placedWork, now } = this.#options;
    try {
      return (await placedWork?.data(now())) ?? NO_PLACED_WORK;
    } catch (error) {
      console.error('[routing] The work that is placed already could not be read:', error);
      return NO_PLACED_WORK;
    }
  }

  decide(taskId: string, _prompt: string, shape: WorkShape, options: PreparedRouteOptions): RouteResult {
    const { result, decision, isNamed } = this.#compute(shape, options);
    const { unplaced, rest } = Object.groupBy(decision.candidates, ({ status }) =>
      status.endsWith(NOT_IN_A_SLOT) ? 'unplaced' : 'rest',
    );
    this.#options.decisions.recordRouting({
      taskId,
      choice: result.choice,
      bucket: result.bucket,
      served: result.servedBucket,
      rule: result.rule,
      reasons: withoutLongTail(result.reasons),
      candidates: [...(rest ?? []), ...(unplaced ?? []).slice(0, MOST_UNPLACED)],
      ...(isNamed && { named: true }),
    });
    return result;
  }

  preview(_prompt: string, shape: WorkShape, options: PreparedRouteOptions): RoutePreview {
    const { result, decision, isNamed } = this.#compute(shape, options);
    const { override_model_id: model } = shape;
    const { choice, bucket, servedBucket, rule, reasons } = result;
    const isElsewhere = servedBucket !== bucket;
    return {
      result,
      reasons,
      preferenceRank:
        decision.band === undefined
          ? Number.POSITIVE_INFINITY
          : decision.band + (isElsewhere ? RANKS_OF_A_LEVEL : 0),
      requiresReasoningWait: rule === 'R1a' && choice !== undefined && isElsewhere,
      ...(model && { named: { model, served: isNamed } }),
    };
  }

  holdsAtALevel(model: ModelRef, available = this.#options.availableModels()): boolean | undefined {
    const { poolRead = () => true, slots } = this.#options;
    if (!poolRead()) return undefined;
    const key = offeringKey(model);
    if (!available.some((one) => offeringKey(one) === key)) return false;
    return slots === undefined || slots.levels()(model).length > 0;
  }

  servedChoice(taskId: string): (ModelRef & { readonly named: boolean }) | undefined {
    const chosen = this.#options.decisions.chosenModel(taskId);
    return chosen && { ...chosen.choice, named: chosen.named === true };
  }

  #compute(shape: WorkShape, options: PreparedRouteOptions): Computed {
    const { rule, bucket, pin } = tierFor(shape);
    const available = this.#available(options);
    const named = pin === undefined ? [] : modelsNamed(pin, available);
    const note = options.pool?.note;
    const decision = named.length > 0 ? this.#named(named, options) : this.#route(available, bucket, options);
    const isNamed = named.length > 0;
    const isShort = decision.choice === undefined || decision.servedBucket !== decision.bucket;
    const withheld = isShort && !options.pool ? this.#withheldAt(decision.bucket) : undefined;
    const reasons = [
      ...(note ? [note] : []),
      ...(pin && !isNamed ? [`the named model ${pin} is not served here`] : []),
      ...decision.reasons,
      ...(withheld ? [`${withheld.provider} is held back: ${withheld.reason}`] : []),
    ];
    return {
      decision,
      isNamed,
      result: {
        ...(decision.choice && { choice: decision.choice }),
        bucket: decision.bucket,
        servedBucket: decision.servedBucket,
        rule,
        ...(withheld && { withheld }),
        reasons,
      },
    };
  }

  /** The captain's word holds whatever level the model stands at; what is left only chooses among its providers. */
  #named(models: readonly ServedModel[], options: PreparedRouteOptions): RouteDecision {
    const everywhere = () => [DEFAULT_LEVEL];
    const ranked = models.length > 1 ? this.#routeOver(models, undefined, options, everywhere) : undefined;
    const [first] = models.toSorted((one, other) => compareNames(one.provider, other.provider));
    const choice = ranked?.choice ?? first;
    return {
      bucket: DEFAULT_LEVEL,
      servedBucket: DEFAULT_LEVEL,
      ...(choice && { choice: { provider: choice.provider, id: choice.id } }),
      reasons: choice ? [`picked ${offeringKey(choice)}: named for the work`] : [],
      candidates: ranked?.candidates ?? [],
    };
  }

  /** Another provider's model serves wherever there is one; the avoided one's serves rather than none. */
  #route(
    available: readonly ServedModel[],
    bucket: Slot | undefined,
    options: PreparedRouteOptions,
  ): RouteDecision {
    const { avoidProvider } = options;
    const others = available.filter(({ provider }) => provider !== avoidProvider);
    const decision = this.#routeOver(others, bucket, options);
    const isAvoiding = others.length < available.length;
    return isAvoiding && decision.choice === undefined
      ? this.#routeOver(available, bucket, options)
      : decision;
  }

  #routeOver(
    available: readonly ServedModel[],
    bucket: Slot | undefined,
    options: PreparedRouteOptions,
    levelsOf = this.#options.slots?.levels(),
  ): RouteDecision {
    const { settings } = this.#options;
    const placements = available.flatMap(({ provider, id }) =>
      (levelsOf?.({ provider, id }) ?? [DEFAULT_LEVEL]).map((slot) => ({ provider, id, slot })),
    );
    const catalog = this.#catalog(options, new Set(placements.map(offeringKey)));
    const read = new Set(catalog.map(({ provider }) => servedProviderOf(provider)));
    return route({
      catalog,
      available,
      slotted: placements,
      unowned: options.pool?.unowned ?? available.filter(({ provider }) => !read.has(provider)),
      pins: settings.getRoutingSettings().pins,
      bucket,
      ...(options.images && { needs: { pictures: true }, capabilityFor: picturesOf(available) }),
    });
  }

  #available({ pool, only, withoutProvider }: RouteOptions): readonly ServedModel[] {
    const allowed = only && new Set(only.map(offeringKey));
    return (pool?.available ?? this.#options.availableModels()).filter(
      (model) => model.provider !== withoutProvider && (!allowed || allowed.has(offeringKey(model))),
    );
  }

  /** What is left for each model, and for one that can be chosen by the very account that would serve it. */
  #catalog(
    { pool, placed }: PreparedRouteOptions,
    choosable: ReadonlySet<string>,
  ): readonly CatalogModelView[] {
    const { quota, readings, placedWork, accountsFor, now } = this.#options;
    if (pool) return pool.catalog;
    const models = quota.latestModels()?.models ?? [];
    if (placedWork === undefined || readings === undefined) return models;
    const accountOf = accountsFor?.(placed);
    const boundTo = (model: ModelRef) =>
      choosable.has(servedModelKey(model)) ? accountOf?.(servedModelOf(model)) : undefined;
    return placedWork.catalog(models, readings(), now(), boundTo, placed);
  }

  #withheldAt(level: Slot): RouteResult['withheld'] {
    const { withheld = () => [], slots } = this.#options;
    const levelsOf = slots?.levels() ?? (() => [DEFAULT_LEVEL]);
    const held = withheld().filter(({ models }) => models.some((model) => levelsOf(model).includes(level)));
    // A sign-in is what the captain can mend.
    const first = held.find(({ reason }) => reason === 'signed_out') ?? held[0];
    return first && { provider: first.provider, reason: first.reason };
  }
}

/** A name with its provider stands for that one's model alone; a bare one for that of any provider. */
function modelsNamed(name: string, available: readonly ServedModel[]): readonly ServedModel[] {
  const exact = available.filter((model) => offeringKey(model) === name);
  return exact.length > 0 ? exact : available.filter(({ id }) => id === name);
}

function withoutLongTail(reasons: readonly string[]): readonly string[] {
  const unplaced = reasons.filter((line) => line.endsWith(`: ${NOT_IN_A_SLOT}`));
  if (unplaced.length <= MOST_UNPLACED) return reasons;
  const dropped = new Set(unplaced.slice(MOST_UNPLACED));
  return [
    ...reasons.filter((line) => !dropped.has(line)),
    `skipped ${dropped.size} more models: ${NOT_IN_A_SLOT}`,
  ];
}

function picturesOf(models: readonly ServedModel[]): TurnCapabilityLookup {
  const known = new Map(models.map((model) => [offeringKey(model), model.readsPictures]));
  return (model) => {
    const pictures = known.get(offeringKey(model));
    return pictures === undefined ? undefined : { pictures };
  };
}
