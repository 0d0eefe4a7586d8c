/*
 * Writes reported calls as OTLP metrics and logs under Claude Code's names. Both builders take the
 * origin from their caller and keep no state. Metrics add up calls that share their attributes,
 * while logs keep one record for each call.
 */
import { attributes, logsBody, metricsBody, nanos, type Origin, type Reading, sumPoints } from '../otlp.ts';
import type { ReportedCall, TurnWords } from '../reportedCall.ts';

const EVENT = 'api_request';

/** The names under which Claude Code's own client reports itself, so that a company's dashboards show other models too. */
export function claudeCodeOrigin(version: string, more: Readonly<Record<string, string>> = {}): Origin {
  return {
    resource: attributes({ 'service.name': 'claude-code', 'service.version': version, ...more }),
    scope: { name: 'com.anthropic.claude_code', version },
  };
}

export function claudeCodeMetrics(origin: Origin, calls: readonly ReportedCall[], since: number): object {
  // A call without a cost gives no reading, so it isn't told as free. Costs of 0.25 and 0.5 for
  // the same model and task become one point of 0.75.
  const costs = calls.flatMap(({ model, at, taskId, usage: { cost } }): Reading | readonly [] =>
    cost === undefined ? [] : { value: cost, at, attributes: attributes({ model, 'session.id': taskId }) },
  );
  return metricsBody(origin, [
    { name: 'claude_code.cost.usage', unit: 'USD', points: sumPoints(costs, since, 'asDouble') },
    {
      name: 'claude_code.token.usage',
      unit: 'tokens',
      points: sumPoints(calls.flatMap(tokenReadings), since, 'asInt'),
    },
  ]);
}

function tokenReadings({ model, at, taskId, usage }: ReportedCall): readonly Reading[] {
  const { input, output, cacheRead, cacheWrite: cacheCreation } = usage;
  // The keys become the `type` attribute, hence the new name for `cacheWrite`. Input 100, output 0
  // and no cache figures give two readings: a zero is told, an undefined is not.
  return Object.entries({ input, output, cacheRead, cacheCreation }).flatMap(([type, value]) =>
    value === undefined ? [] : { value, at, attributes: attributes({ model, type, 'session.id': taskId }) },
  );
}

/**
 * The same words go on each record, so two calls passed together repeat them. Without `words` both
 * fields drop out.
 */
export function claudeCodeLogs(origin: Origin, calls: readonly ReportedCall[], words?: TurnWords): object {
  return logsBody(
    origin,
    calls.map(({ taskId, model, at, usage }) => ({
      timeUnixNano: nanos(at),
      observedTimeUnixNano: nanos(at),
      body: { stringValue: `claude_code.${EVENT}` },
      attributes: attributes({
        'event.name': EVENT,
        'event.timestamp': new Date(at).toISOString(),
        'session.id': taskId,
        model,
        input_tokens: usage.input,
        output_tokens: usage.output,
        cache_read_tokens: usage.cacheRead,
        cache_creation_tokens: usage.cacheWrite,
        cost_usd: usage.cost,
        prompt: words?.prompt,
        response: words?.reply,
      }),
    })),
  );
}
