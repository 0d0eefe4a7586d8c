import { z } from 'zod';

/** An absent field and one that a client fills otherwise read alike: its formats grow with each version. */
const text = z.string().optional().catch(undefined);
const number = z.number().optional().catch(undefined);
const flag = z.boolean().optional().catch(undefined);
const texts = z.array(z.string()).optional().catch(undefined);
const scope = {
  /** The tool call that started the subagent whose message this is; nothing for the main conversation. */
  parent_tool_use_id: z.string().nullish().catch(undefined),
};

const usageSchema = z.object({
  input_tokens: number,
  output_tokens: number,
  cache_read_input_tokens: number,
  cache_creation_input_tokens: number,
  /** One entry for each model that worked in the request, when another than its own did. */
  iterations: z
    .array(z.object({ model: text }))
    .nullish()
    .catch(undefined),
});

const contentBlockSchema = z.union([
  z.object({ type: z.literal('text'), text: z.string() }),
  z.object({ type: z.literal('thinking'), thinking: z.string() }),
  z.object({ type: z.literal('tool_use'), id: z.string(), name: z.string() }),
  z.object({ type: z.literal('tool_result'), tool_use_id: z.string(), is_error: flag }),
  z.object({ type: z.string() }).transform(() => ({ type: 'other' as const })),
]);
const contentSchema = z.union([z.array(contentBlockSchema), z.string().transform(() => [])]).catch([]);

const streamedSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('message_start'), message: z.object({ id: text, model: text }) }),
  z.object({ type: z.literal('message_delta'), usage: usageSchema.optional().catch(undefined) }),
  z.object({ type: z.literal('message_stop') }),
]);

const modelTotalsSchema = z.object({
  inputTokens: z.number().catch(0),
  outputTokens: z.number().catch(0),
  cacheReadInputTokens: z.number().catch(0),
  cacheCreationInputTokens: z.number().catch(0),
  costUSD: z.number().catch(0),
});

const systemSchema = z.discriminatedUnion('subtype', [
  z.object({ type: z.literal('system'), subtype: z.literal('init'), model: text }),
  z.object({ type: z.literal('system'), subtype: z.literal('compact_boundary') }),
  z.object({
    type: z.literal('system'),
    subtype: z.literal('status'),
    status: z.string().nullish().catch(undefined),
    compact_result: text,
  }),
  z.object({
    type: z.literal('system'),
    subtype: z.literal('background_tasks_changed'),
    tasks: z.array(z.object({ task_id: z.string(), description: z.string().catch(''), ambient: flag })),
  }),
  z.object({ type: z.literal('system'), subtype: z.literal('session_state_changed'), state: z.string() }),
  z.object({
    type: z.literal('system'),
    subtype: z.literal('model_refusal_fallback'),
    /** "local" when only a subagent moved to the other model. */
    scope: text,
    original_model: z.string(),
    fallback_model: z.string(),
    api_refusal_category: z.string().nullish().catch(undefined),
  }),
]);

const clientMessageSchema = z.discriminatedUnion('type', [
  z.object({
    type: z.literal('stream_event'),
    event: streamedSchema,
    user_message_uuids: texts,
    ...scope,
  }),
  z.object({
    type: z.literal('assistant'),
    message: z.object({ id: text, model: text, content: contentSchema }),
    error: text,
    /** Of the entry that the client writes for it. */
    uuid: text,
    request_id: text,
    user_message_uuids: texts,
    ...scope,
  }),
  z.object({
    type: z.literal('user'),
    message: z.object({ content: contentSchema }),
    uuid: text,
    /** The client took in a message that was pushed to it. */
    isReplay: flag,
    ...scope,
  }),
  z.object({
    type: z.literal('result'),
    subtype: z.string().catch('error_during_execution'),
    is_error: flag,
    result: text,
    errors: texts,
    terminal_reason: text,
    api_error_status: z.number().nullish().catch(undefined),
    total_cost_usd: number,
    usage: usageSchema.optional().catch(undefined),
    modelUsage: z.record(z.string(), modelTotalsSchema).optional().catch(undefined),
    user_message_uuids: texts,
  }),
  z.object({
    type: z.literal('rate_limit_event'),
    rate_limit_info: z.object({
      status: z.enum(['allowed', 'allowed_warning', 'rejected']),
      utilization: number,
      /** In seconds. */
      resetsAt: number,
      rateLimitType: text,
      overageStatus: text,
      isUsingOverage: flag,
    }),
  }),
  systemSchema,
]);

/** What the app reads of the messages that the Claude Code client streams. */
export type ClientMessage = z.output<typeof clientMessageSchema>;
export type ClientMessageOf<Type extends ClientMessage['type']> = Extract<ClientMessage, { type: Type }>;

/** A message of the client's stream, or nothing for the many kinds that the app has no use for. */
export function readClientMessage(message: unknown): ClientMessage | undefined {
  const read = clientMessageSchema.safeParse(message);
  return read.success ? read.data : undefined;
}
