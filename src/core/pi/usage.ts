import type { AssistantMessage, AssistantMessageDiagnostic } from '@earendil-works/pi-ai';
import { BEDROCK_PROVIDER_ID, isCustomApiProvider } from '../../shared/providers.ts';
import type { ZwUsage } from '../../shared/records/usage.ts';

type CountedMessage = Pick<AssistantMessage, 'provider' | 'stopReason' | 'usage' | 'diagnostics'>;

/**
 * What a finished answer used. An empty record is a request whose counts nobody told; nothing at all is a
 * request that was never charged.
 */
export function usageFromMessage(message: CountedMessage): ZwUsage | undefined {
  const { provider, usage } = message;
  const { input, output, cacheRead, cacheWrite, reasoning } = usage;
  const cost = usage.cost?.total;
  const counted = isNumber(input) && isNumber(output);
  if (isCustomApiProvider(provider)) {
    if (!counted || (input === 0 && output === 0 && !isNumber(cost))) return {};
  } else if (!counted || refusedByBedrock(message)) return undefined;
  return {
    input,
    output,
    ...(isNumber(cacheRead) ? { cacheRead } : {}),
    ...(isNumber(cacheWrite) ? { cacheWrite } : {}),
    ...(isNumber(reasoning) ? { reasoning } : {}),
    // Bedrock's spend is estimated from the account's month.
    ...(isNumber(cost) && provider !== BEDROCK_PROVIDER_ID ? { cost } : {}),
  };
}

function isNumber(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value);
}

/** A refusal is no inference without a price. */
function refusedByBedrock({ provider, stopReason, usage, diagnostics = [] }: CountedMessage): boolean {
  if (provider !== BEDROCK_PROVIDER_ID || stopReason !== 'error') return false;
  const counts = [usage.input, usage.output, usage.cacheRead, usage.cacheWrite];
  return counts.every((count) => !count) && diagnostics.some(tellsRefusal);
}

function tellsRefusal({ type, details }: AssistantMessageDiagnostic): boolean {
  return (
    type === 'bedrock_response_failure' && (details?.status !== undefined || details?.errorCode !== undefined)
  );
}
