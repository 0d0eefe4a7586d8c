import type {
  ClassifierApi,
  ClassifierContext,
  ClassifierModel,
  ClassifierResult,
  FetchFunction,
} from '@earendil-works/pi-ai';
import { OPENCODE_GO_PROVIDER_ID, OPENROUTER_PROVIDER_ID } from '../../../shared/providers.ts';
import type { ModelRuntime } from '../modelRuntime.ts';

/** The providers whose accounts offer decision models. */
export const DECISION_PROVIDERS: readonly string[] = [OPENROUTER_PROVIDER_ID, OPENCODE_GO_PROVIDER_ID];

export type DecisionRuntime = Pick<ModelRuntime, 'getModelsOfType' | 'classify'>;

export interface ProviderDecision extends ClassifierResult {
  /** What the endpoint itself answered with; nothing when it was never reached. */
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
): Promise<ProviderDecision | undefined> {
  const model = decisionModelsOf(runtime, providerId).find(({ id }) => id === modelId);
  if (model === undefined) return undefined;
  const options = { signal, timeoutMs, maxRetries: 0 };
  return classifyAt(model.baseUrl, (fetch) => runtime.classify(model, context, { ...options, fetch }));
}

/**
 * Notes what the endpoint below an address answers while a classification runs; a proxy's answer is not its own. The
 * person's consent is for that endpoint, so nothing follows it elsewhere.
 */
export async function classifyAt(
  baseUrl: string,
  classify: (fetch: FetchFunction) => Promise<ClassifierResult>,
): Promise<ProviderDecision> {
  const endpoint = `${baseUrl.replace(/\/+$/, '')}/systemone`;
  let status: number | undefined;
  const result = await classify(async (target, init) => {
    const response = await fetch(target, { ...init, redirect: 'error' });
    const address = target instanceof Request ? target.url : String(target);
    if (address === endpoint) status = response.status;
    return response;
  });
  return { ...result, ...(status !== undefined && { endpointStatus: status }) };
}
