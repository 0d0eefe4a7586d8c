import { PROVIDER_CATALOG, providerOf } from './providers.ts';

/** A model as sessions and accounts name it: "openai-codex" and the model's id. */
export interface ServedModel {
  readonly provider: string;
  readonly id: string;
  /** Never set: it keeps the two namings apart for the compiler. */
  readonly naming?: 'served';
}

/** The same model as allowance readings, the model catalog and saved pins name it: "codex" and its id. */
export interface QuotaModel {
  readonly provider: string;
  readonly id: string;
  readonly naming?: 'quota';
}

/** Each allowance name that differs from the provider's own id, with that id. */
export const QUOTA_TO_PI_PROVIDER: Readonly<Record<string, string>> = Object.fromEntries(
  PROVIDER_CATALOG.flatMap(({ id, quotaId }) => (quotaId ? [[quotaId, id]] : [])),
);

/** The provider's id from its allowance name; any other name is its own id. */
export function servedProviderOf(quotaId: string): string {
  return Object.hasOwn(QUOTA_TO_PI_PROVIDER, quotaId) ? (QUOTA_TO_PI_PROVIDER[quotaId] ?? quotaId) : quotaId;
}

/** The allowance entry of a provider whose allowance is read, or nothing. */
export function quotaEntryForPiProvider(providerId: string): { readonly quotaId: string } | undefined {
  return providerOf(providerId)?.sensed ? { quotaId: quotaProviderOf(providerId) } : undefined;
}

export function quotaProviderOf(providerId: string): string {
  return providerOf(providerId)?.quotaId ?? providerId;
}

export function servedModelOf(model: QuotaModel): ServedModel {
  return { provider: servedProviderOf(model.provider), id: model.id };
}

export function quotaModelOf(model: ServedModel): QuotaModel {
  return { provider: quotaProviderOf(model.provider), id: model.id };
}

/** The one text that names a model, such as "anthropic-claude/claude-sonnet-5-5". */
export function offeringKey(model: ServedModel): string {
  return `${model.provider}/${model.id}`;
}

/** Each model once, whichever accounts list it. */
export function modelsOfAll<Model extends ServedModel>(
  accounts: readonly { readonly models: readonly Model[] }[],
): readonly Model[] {
  const models = accounts.flatMap((account) => account.models);
  return [...new Map(models.map((model) => [offeringKey(model), model])).values()];
}

/** The same key from either naming: a row of the model catalog finds its model under it. */
export function servedModelKey(model: QuotaModel | ServedModel): string {
  return `${servedProviderOf(model.provider)}/${model.id}`;
}

/** The model that a key names; a model's own id may hold slashes. Nothing for a text without one. */
export function modelOfKey(key: string): ServedModel | undefined {
  const end = key.indexOf('/');
  return end <= 0 || end === key.length - 1
    ? undefined
    : { provider: key.slice(0, end), id: key.slice(end + 1) };
}
