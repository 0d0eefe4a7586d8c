import { offeringKey } from '../../shared/modelNames.ts';
import type { ModelRef } from '../session/contract.ts';

/** What one turn asks of whichever model serves it. */
export interface TurnNeeds {
  readonly pictures?: boolean;
}

/** What a model can take; nothing for one that nobody knows. */
export type TurnCapabilityLookup = (model: ModelRef) => { readonly pictures: boolean } | undefined;

export interface CapabilityCheck {
  readonly ref: ModelRef;
  readonly needs?: TurnNeeds | undefined;
  readonly capabilityFor?: TurnCapabilityLookup | undefined;
}

/** One sentence on what the model can't take of the turn; nothing when it can, or when nobody knows. */
export function capabilityMiss({ ref, needs, capabilityFor }: CapabilityCheck): string | undefined {
  const isBlind = needs?.pictures === true && capabilityFor?.(ref)?.pictures === false;
  return isBlind ? `${offeringKey(ref)} cannot read pictures.` : undefined;
}
