/*
 * Writes reported calls and tool runs under OpenTelemetry's names for generative AI. Metrics are
 * built straight from calls, whereas spans are made one at a time by `chatSpan` and `toolSpan` and
 * then wrapped together by `standardTraces`. The caller chooses the trace and span ids, and with
 * them how the spans nest.
 */
import {
  attributes,
  metricsBody,
  nanos,
  type Origin,
  type Reading,
  SPAN_KIND_CLIENT,
  SPAN_KIND_INTERNAL,
  type Span,
  STATUS_CODE_ERROR,
  sumPoints,
  tracesBody,
} from '../otlp.ts';
import type { ReportedCall, TurnWords } from '../reportedCall.ts';

/** Where a span belongs: in which trace, and under which other span. */
export interface SpanPlace {
  readonly traceId: string;
  readonly spanId: string;
  /**
   * Without it the span is the root of its trace.
   */
  readonly parentSpanId?: string | undefined;
}

/** A tool that an agent used. */
export interface ToolRun {
  readonly name: string;
  readonly taskId: string;
  /**
   * Milliseconds since the epoch, like `to`; `spanOf` turns both into nanoseconds.
   */
  readonly from: number;
  readonly to: number;
  readonly failed: boolean;
}

/** The names that OpenTelemetry gives to generative AI. */
export function standardOrigin(version: string): Origin {
  return {
    resource: attributes({ 'service.name': 'ambrovex', 'service.version': version }),
    scope: { name: 'ambrovex', version },
  };
}

/**
 * The points carry no task, so calls from different tasks merge when provider and model are the
 * same: inputs of 100 and 40 become one point of 140.
 */
export function standardMetrics(origin: Origin, calls: readonly ReportedCall[], since: number): object {
  const costs = calls.flatMap((call): Reading | readonly [] =>
    call.usage.cost === undefined
      ? []
      : { value: call.usage.cost, at: call.at, attributes: attributes(modelOf(call)) },
  );
  const tokens = calls.flatMap((call) => {
    // Cache figures are left out of this metric; `chatSpan` carries them.
    const { input, output } = call.usage;
    return Object.entries({ input, output }).flatMap(([type, value]): Reading | readonly [] => {
      const named = { ...modelOf(call), 'gen_ai.token.type': type };
      return value === undefined ? [] : { value, at: call.at, attributes: attributes(named) };
    });
  });
  return metricsBody(origin, [
    { name: 'gen_ai.client.token.usage', unit: '{token}', points: sumPoints(tokens, since, 'asInt') },
    { name: 'ambrovex.cost.usage', unit: 'USD', points: sumPoints(costs, since, 'asDouble') },
  ]);
}

/**
 * `call.at` is the span's end, so the caller has to supply the start. The span is never marked as
 * failed.
 */
export function chatSpan(call: ReportedCall, place: SpanPlace, from: number, words?: TurnWords): Span {
  const { usage, taskId } = call;
  return spanOf(`chat ${call.model}`, SPAN_KIND_CLIENT, place, from, call.at, false, {
    ...modelOf(call),
    'gen_ai.conversation.id': taskId,
    'gen_ai.usage.input_tokens': usage.input,
    'gen_ai.usage.output_tokens': usage.output,
    'gen_ai.usage.cache_read.input_tokens': usage.cacheRead,
    'gen_ai.usage.cache_creation.input_tokens': usage.cacheWrite,
    'gen_ai.input.messages': words && messageOf('user', words.prompt),
    'gen_ai.output.messages': words && messageOf('assistant', words.reply),
  });
}

/** A message in the form in which such attributes hold them. */
function messageOf(role: string, content: string): string {
  // Attributes hold only strings and numbers here, so the nested list goes as JSON text: "Hi" from
  // a user becomes `[{"role":"user","parts":[{"type":"text","content":"Hi"}]}]`.
  return JSON.stringify([{ role, parts: [{ type: 'text', content }] }]);
}

export function toolSpan({ name, taskId, from, to, failed }: ToolRun, place: SpanPlace): Span {
  return spanOf(`execute_tool ${name}`, SPAN_KIND_INTERNAL, place, from, to, failed, {
    'gen_ai.operation.name': 'execute_tool',
    'gen_ai.tool.name': name,
    'gen_ai.conversation.id': taskId,
  });
}

export function standardTraces(origin: Origin, spans: readonly Span[]): object {
  return tracesBody(origin, spans);
}

/**
 * Shared by metrics and chat spans, so both name a model alike. An undefined provider leaves its
 * attribute out.
 */
function modelOf({ provider, model }: ReportedCall) {
  return {
    'gen_ai.operation.name': 'chat',
    'gen_ai.provider.name': provider,
    'gen_ai.request.model': model,
  };
}

function spanOf(
  name: string,
  kind: number,
  { traceId, spanId, parentSpanId }: SpanPlace,
  from: number,
  to: number,
  failed: boolean,
  fields: Parameters<typeof attributes>[0],
): Span {
  // The end is never before the start: from 2000 to 1500 gives a span of no length at 2000. A span
  // without a parent lacks the `parentSpanId` key altogether, because spreading `false` adds
  // nothing.
  return {
    traceId,
    spanId,
    ...(parentSpanId !== undefined && { parentSpanId }),
    name,
    kind,
    startTimeUnixNano: nanos(from),
    endTimeUnixNano: nanos(Math.max(from, to)),
    attributes: attributes(fields),
    // An unset status says that nothing failed.
    status: failed ? { code: STATUS_CODE_ERROR } : {},
  };
}
