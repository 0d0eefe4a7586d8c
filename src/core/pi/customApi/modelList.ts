/*
 * Asks a server for its models and turns loosely shaped entries into records of id, limits and a
 * mark for models that don't chat. The answer's shape is checked first, then that no id is the
 * credential, and only then are entries read one by one. Each limit is looked up through a table
 * of field names, where the first usable value wins.
 */
import { z } from 'zod';
import { type CustomListedModel, customListedModelSchema } from '../../../shared/records/customApi.ts';
import { CustomApiError } from './customApiError.ts';
import type { CustomApiTransport } from './transport.ts';

type Facts = Readonly<Record<string, unknown>>;

interface LimitNames {
  /** In an entry itself, and in what it holds about its provider. */
  readonly names: readonly string[];
  /** In its record of limits. */
  readonly nested: readonly string[];
  /** Beside a bound of what is read, "max_tokens" is the one of what is written; elsewhere it can mean either. */
  readonly besideInput?: 'max_tokens';
}

/**
 * Order matters: an entry with `context_length` 8,000 and `max_input_tokens` 7,000 gets 8,000.
 */
const CONTEXT: LimitNames = {
  names: [
    ...['context_length', 'context_window', 'max_context_length', 'max_model_len', 'contextWindow'],
    ...['max_input_tokens', 'input_token_limit', 'n_ctx'],
  ],
  nested: ['context', 'context_window', 'input'],
};
const OUTPUT: LimitNames = {
  names: [
    'max_output_tokens',
    'max_completion_tokens',
    'output_token_limit',
    'max_output_length',
    'maxTokens',
  ],
  nested: ['output', 'max_output', 'completion'],
  besideInput: 'max_tokens',
};

/**
 * Loose objects keep unknown fields, which the limits are read from. One entry without a string id
 * makes the whole answer malformed.
 */
const answerSchema = z.looseObject({ data: z.array(z.looseObject({ id: z.string() })) });

/** The models that a server offers, with the limits that it states. */
export async function listCustomApiModels(
  transport: CustomApiTransport,
): Promise<readonly CustomListedModel[]> {
  const { data: answer } = answerSchema.safeParse(await (await transport.request('models')).json());
  if (answer === undefined) throw new CustomApiError('malformed');
  // A single match refuses the whole list, so the key can't come out as a model's id.
  if (answer.data.some(({ id }) => transport.isCredential(id))) throw new CustomApiError('incompatible');
  const listed = answer.data.flatMap((entry) => {
    const context = listedLimit(entry, CONTEXT);
    const output = listedLimit(entry, OUTPUT);
    const model = {
      id: entry.id,
      ...(context && { context }),
      ...(output && { output }),
      ...(isNotChat(entry) && { notChat: true }),
    };
    // An entry that the schema refuses, such as one with an empty id, is dropped alone.
    return customListedModelSchema.safeParse(model).data ?? [];
  });
  // For a repeated id the last entry wins, but in the place of the first.
  return [...new Map(listed.map((model) => [model.id, model])).values()];
}

/**
 * Tries every name in the entry, then in `top_provider`, then in `metadata`, and the `limit`
 * record last. A `context_length` of 0 is passed over, so a `max_model_len` of 4,000 in the
 * metadata is found.
 */
function listedLimit(entry: Facts, { names, nested, besideInput }: LimitNames): number | undefined {
  const sources = [entry, recordOf(entry.top_provider), recordOf(entry.metadata)];
  // The input bound must stand in the same source; otherwise this yields a value that `isLimit`
  // skips.
  const stated = sources.flatMap((source) => [
    ...names.map((name) => source[name]),
    besideInput && isLimit(source.max_input_tokens) && source[besideInput],
  ]);
  const limit = recordOf(entry.limit);
  return [...stated, ...nested.map((name) => limit[name])].find(isLimit);
}

/**
 * Anything but a plain record becomes an empty one, so callers read fields without checks.
 */
function recordOf(value: unknown): Facts {
  return typeof value === 'object' && value !== null && !Array.isArray(value) ? { ...value } : {};
}

/**
 * Refuses zero, negatives, fractions and numbers written as strings.
 */
function isLimit(value: unknown): value is number {
  return typeof value === 'number' && Number.isSafeInteger(value) && value > 0;
}

const OTHER_WORK = /embed|rerank|image|audio|speech|transcri|moderation|tts|whisper/i;

/** Only what the server says of the model counts, never its name. */
function isNotChat(entry: Facts): boolean {
  // One sign is enough, and silence counts as chat: `completion_chat` must be exactly false.
  const { completion_chat } = recordOf(entry.capabilities);
  const { output_modalities } = recordOf(entry.architecture);
  const kinds = [entry.type, entry.task, entry.mode, recordOf(entry.metadata).mode];
  return (
    completion_chat === false ||
    (Array.isArray(output_modalities) && !output_modalities.includes('text')) ||
    kinds.some((kind) => typeof kind === 'string' && OTHER_WORK.test(kind))
  );
}
