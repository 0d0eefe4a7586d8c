import type { CustomCompaction } from '../../shared/records/customApi.ts';

/** By provider and then by model; only what states something. The runtime's own model record has no place for it. */
const stated = new Map<string, ReadonlyMap<string, CustomCompaction>>();

/** Takes the place of what was stated for the provider's models. */
export function setCustomCompaction(
  providerId: string,
  models: Iterable<readonly [modelId: string, CustomCompaction]>,
): void {
  const stating = [...models].filter(
    ([, { keepRecentTokens, reserveTokens }]) => keepRecentTokens ?? reserveTokens,
  );
  if (stating.length > 0) stated.set(providerId, new Map(stating));
  else stated.delete(providerId);
}

export function customCompaction(providerId: string, modelId: string): CustomCompaction | undefined {
  return stated.get(providerId)?.get(modelId);
}
