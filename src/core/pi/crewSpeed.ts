import type { ModelRuntime } from '@earendil-works/pi-coding-agent';
import { CODEX_PROVIDER_ID } from '../../shared/providers.ts';
import type { CrewSpeed } from '../../shared/records/crewChoices.ts';
import { withStream } from './modelCalls.ts';

/** The runtime with every request of a Codex model asking for the faster service, when that was chosen. */
export function atSpeed(runtime: ModelRuntime, speed: CrewSpeed | undefined): ModelRuntime {
  if (speed !== 'fast') return runtime;
  return withStream(runtime, (model, context, options) =>
    runtime.streamSimple(model, context, {
      ...options,
      onPayload: async (payload, asked) => {
        const body = (await options?.onPayload?.(payload, asked)) ?? payload;
        const isCodex = model.provider === CODEX_PROVIDER_ID && typeof body === 'object';
        return isCodex ? { ...body, service_tier: 'priority' } : body;
      },
    }),
  );
}
