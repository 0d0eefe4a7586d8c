/*
 * Puts a set of questions with fixed options to a classification model and turns its reply into
 * one set of answers plus the usage spent. Both models build the same context from the questions
 * and the state's facts, and differ in how they reach the endpoint: one through a callback that
 * picks the account, the other directly with a key. Their replies then meet in one shared step,
 * which maps failures to short reasons and can replace a weak choice with the question's
 * abstention.
 */
import type { ClassifierContext, Usage } from '@earendil-works/pi-ai';
import { offeringKey } from '../../shared/modelNames.ts';
import { classifyAt, type ProviderDecision } from '../pi/decisions/providerDecisions.ts';
import type { ModelRef } from '../session/contract.ts';
import {
  type Answerer,
  answersBy,
  type DecisionBurn,
  type DecisionCall,
  type DecisionModel,
  type ModelDecisions,
} from './decisionModel.ts';
import { givenFacts } from './renderQuestion.ts';

/** How long one request to an outside model may take. */
export const OUTSIDE_TIMEOUT_MS = 10_000;

export interface ProviderDecisionModelOptions {
  readonly model: ModelRef;
  /** Asks the provider on one of the person's accounts; nothing when it lists no such model. */
  readonly classify: (
    context: ClassifierContext,
    owner: string,
    signal: AbortSignal,
  ) => Promise<{ readonly accountId?: string; readonly decision?: ProviderDecision | undefined }>;
}

/** A decision model that a provider of the person's accounts lists. */
export class ProviderDecisionModel implements DecisionModel {
  readonly id: string;
  readonly native = false;
  readonly #options: ProviderDecisionModelOptions;

  constructor(options: ProviderDecisionModelOptions) {
    this.#options = options;
    this.id = offeringKey(options.model);
  }

  async decide({ owner, questions, state, signal }: DecisionCall): Promise<ModelDecisions> {
    const { model, classify } = this.#options;
    const context = contextOf({ questions, state });
    // Holds the questions only, without the state's facts.
    const by = { source: this.id, served: JSON.stringify(context.questions) };
    const { accountId, decision } = await classify(context, owner, signal);
    // No request is billed to an account here, so the usage stays empty and the reason tells this
    // apart from a failed call.
    if (decision === undefined)
      return { answers: answersBy(by, questions, nothing, 'not-listed'), usage: [] };
    const burn = { ...(accountId !== undefined && { accountId }), model };
    return decided(decision, by, questions, burn);
  }
}

/** A vendor's own classification model, as this build knows it. */
export interface NativeDecisionRow {
  readonly id: string;
  readonly name: string;
  readonly vendor: string;
  /** The model as its endpoint knows it. */
  readonly model: string;
  readonly address: string;
  /** An answer that the model is less sure of counts as none. */
  readonly abstainBelow: number;
}

/** The outside vendor's classification model, asked with the person's own key. */
export class JevDecisionModel implements DecisionModel {
  readonly id: string;
  readonly native = true;
  readonly #row: NativeDecisionRow;
  readonly #key: string;

  constructor(row: NativeDecisionRow, key: string) {
    this.id = row.id;
    this.#row = row;
    this.#key = key;
  }

  async decide({ questions, state, signal }: DecisionCall): Promise<ModelDecisions> {
    const { id, model, name, address, abstainBelow } = this.#row;
    const context = contextOf({ questions, state });
    // Loaded on the first decision, so a run that never asks this model doesn't load its client;
    // later calls get the cached module.
    const { classify } = await import('@earendil-works/pi-ai/api/typesafe-system-one');
    // Trailing slashes are cut first, so an address that ends in "//" still gets a single slash
    // before "v1".
    const baseUrl = `${address.replace(/\/+$/, '')}/v1`;
    const free = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 };
    const served = {
      ...({
        type: 'classifier',
        api: 'typesafe-system-one',
        provider: id,
        id: model,
        name,
        baseUrl,
      } as const),
      ...{ input: ['text'] as ['text'], cost: free, contextWindow: 0 },
    };
    // With no retries, the 10 seconds bound the whole call; the caller's signal can end it sooner.
    const options = { apiKey: this.#key, signal, timeoutMs: OUTSIDE_TIMEOUT_MS, maxRetries: 0 };
    const decision = await classifyAt(baseUrl, (fetch) => classify(served, context, { ...options, fetch }));
    const by = { source: `${id}/${model}`, served: '', version: model };
    return decided(decision, by, questions, { model: { provider: id, id: model } }, abstainBelow);
  }
}

const nothing = () => undefined;

function contextOf({ questions, state }: Pick<DecisionCall, 'questions' | 'state'>): ClassifierContext {
  const asked = Object.entries(questions).map(([name, { instruction, options }]) => {
    // The choice comes back as one of these keys, so two options with the same value would
    // collapse into one, with the later meaning.
    const criteria = Object.fromEntries(options.map(({ value, meaning }) => [value, meaning]));
    return [name, { type: 'choice' as const, instructions: instruction, criteria }];
  });
  return { state: Object.fromEntries(givenFacts(state.facts)), questions: Object.fromEntries(asked) };
}

function decided(
  decision: ProviderDecision,
  by: Answerer,
  questions: DecisionCall['questions'],
  burn: Omit<DecisionBurn, 'usage'>,
  abstainBelow = 0,
): ModelDecisions {
  // Worked out before the failure is looked at, so that tokens spent on a failed call are still
  // counted.
  const usage = decision.usage ? [{ ...burn, usage: spent(decision.usage) }] : [];
  const failure = failureOf(decision);
  if (failure) return { answers: answersBy(by, questions, nothing, failure), usage };
  const chosenFor = (name: string, { abstention }: { readonly abstention: string }) => {
    const answer = decision.answers[name];
    // A question that the reply skips, or answers in another form, stays without a choice and
    // falls under "unparsed".
    if (answer?.type !== 'choice') return undefined;
    // The limit itself passes: at 0.6, a confidence of 0.6 keeps the choice and 0.59 abstains. The
    // default of 0 turns no choice away.
    return answer.confidence < abstainBelow ? abstention : answer.choice;
  };
  return { answers: answersBy(by, questions, chosenFor, 'unparsed'), usage };
}

function spent({ input, output, cacheRead, cacheWrite, cost }: Usage): DecisionBurn['usage'] {
  // A total of 0 is left out, so the free prices set above don't show up as a known cost.
  return { input, output, cacheRead, cacheWrite, ...(cost.total > 0 && { cost: cost.total }) };
}

/** The provider's own words stay behind: they may hold anything. */
function failureOf({ stopReason, endpointStatus }: ProviderDecision): string | undefined {
  if (stopReason === 'stop') return undefined;
  // Tested before the status, so an aborted call reads as a timeout even if a 429 came with it.
  if (stopReason === 'aborted') return 'timeout';
  if (endpointStatus === 401) return 'key-rejected';
  return endpointStatus === 429 ? 'rate-limited' : 'provider';
}
