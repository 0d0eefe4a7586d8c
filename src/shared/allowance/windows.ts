import type { QuotaWindowView } from '../records/quota.ts';

/** The allowance windows of one account, by what they bound. */
export interface ProviderWindows {
  /** One allowance serves every model, so that a single figure tells it all. */
  readonly combined: boolean;
  /** The windows that bound every model. */
  readonly bounding: readonly QuotaWindowView[];
  /** The further windows of a model, or of a family of models, under its name. */
  readonly scoped: ReadonlyMap<string, readonly QuotaWindowView[]>;
}

/** The provider is named as allowance readings name it. */
export function classifyProviderWindows(
  provider: string,
  windows: readonly QuotaWindowView[],
): ProviderWindows {
  const scoped = Map.groupBy(windows, ({ id }) => scopeOf(provider, id));
  const bounding = scoped.get(undefined) ?? [];
  const named = [...scoped].flatMap(([scope, own]) => (scope === undefined ? [] : [[scope, own] as const]));
  return { combined: bounding.length > 0 && named.length === 0, bounding, scoped: new Map(named) };
}

/** Every window that bounds one model. */
export function windowsOfModel(
  modelId: string,
  { bounding, scoped }: ProviderWindows,
): readonly QuotaWindowView[] {
  const own = [...scoped].flatMap(([scope, windows]) => (isOfScope(modelId, scope) ? windows : []));
  return [...bounding, ...own];
}

/** Claude bounds a whole family in windows such as "seven_day_opus"; the others name one model. */
function scopeOf(provider: string, windowId: string): string | undefined {
  const model = /^model:(.+):[^:]*$/.exec(windowId)?.[1];
  if (model !== undefined || provider !== 'claude') return model;
  return /^(?:five_hour|seven_day)_([a-z]+)$/.exec(windowId)?.[1];
}

function isOfScope(modelId: string, scope: string): boolean {
  return modelId.includes(scope) && (modelId === scope || modelId.split('-').includes(scope));
}
