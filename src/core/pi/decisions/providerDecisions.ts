// Waits for the service that puts the app's closed questions to models.

import type {
  ClassifierApi,
  ClassifierContext,
  ClassifierModel,
  ClassifierResult,
} from '@earendil-works/pi-ai';
import { OPENCODE_GO_PROVIDER_ID } from '../../../shared/providers.ts';
import type { ModelRuntime } from '../modelRuntime.ts';

/** The providers whose accounts offer decision models. */
export const DECISION_PROVIDERS: readonly string[] = [OPENCODE_GO_PROVIDER_ID];

type DecisionRuntime = Pick<ModelRuntime, 'getModelsOfType' | 'classify'>;

export interface ProviderDecision extends ClassifierResult {
  /** What the endpoint itself answered with; nothing when it was never reached, or nobody named its address. */
  readonly endpointStatus?: number;
}

export function decisionModelsOf(
  runtime: Pick<DecisionRuntime, 'getModelsOfType'>,
  providerId: string,
): readonly ClassifierModel<ClassifierApi>[] {
  return DECISION_PROVIDERS.includes(providerId) ? runtime.getModelsOfType('classifier', providerId) : [];
}

/** One classification, never tried again. Nothing is answered, and nothing sent, for what is no decision model there. */
export async function classifyWithProvider(
  runtime: DecisionRuntime,
  providerId: string,
  modelId: string,
  context: ClassifierContext,
  signal: AbortSignal,
  timeoutMs: number,
  baseUrl?: string,
): Promise<ProviderDecision | undefined> {
  const model = decisionModelsOf(runtime, providerId).find(({ id }) => id === modelId);
  if (model === undefined) return undefined;
  const endpoint = baseUrl && `${baseUrl.replace(/\/+$/, '')}/systemone`;
  let status: number | undefined;
  const observed: typeof fetch = async (target, init) => {
    const response = await fetch(target, init);
    const address = target instanceof Request ? target.url : String(target);
    if (address === endpoint) status = response.status;
    return response;
  };
  const options = { signal, timeoutMs, maxRetries: 0, fetch: observed };
  const result = await runtime.classify(model, context, options);
  return { ...result, ...(status !== undefined && { endpointStatus: status }) };
}
