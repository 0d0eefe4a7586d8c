/*
 * Decides, for each of three protocols, whether a streamed answer is whole, and which of its
 * events are passed on. The caller takes a new reading for each answer and gives it the events in
 * the order they arrive. take() checks an event's shape, throws for a failure and updates the
 * flags. The caller stops once isOver is set, and a stream that ends before isFinished counts as
 * malformed.
 */
import { z } from 'zod';
import type { CustomApiProtocol } from '../../../shared/records/customApi.ts';
import { CustomApiError } from './customApiError.ts';
import { saysTooLong } from './overflowWords.ts';

export type StreamedEvent = Readonly<Record<string, unknown>>;

/** Reads the events of one answer, as far as it takes to tell whether they make a whole one. */
export interface AnswerReading {
  /** What of an event counts: late words behind a finished answer don't. Throws for one that ends it badly. */
  take(event: StreamedEvent): readonly StreamedEvent[];
  /** The model said why it stopped, or the server that this is all. */
  readonly isFinished: boolean;
  /** Nothing that counts can follow. */
  readonly isOver: boolean;
  /** The server told how many tokens it read and wrote. */
  readonly isCounted: boolean;
}

interface Dialect {
  /** Under the base address. */
  readonly path: string;
  /**
   * Makes a new reading each time, since its flags belong to a single answer.
   */
  readonly read: () => AnswerReading;
}

export const customApiDialects: Readonly<Record<CustomApiProtocol, Dialect>> = {
  'openai-completions': { path: 'chat/completions', read: () => new ChatReading() },
  'openai-responses': { path: 'responses', read: () => new ResponsesReading() },
  'anthropic-messages': { path: 'messages', read: () => new MessagesReading() },
};

/**
 * Servers send this as a reason for stopping, not as an error; unless it is caught, an overflow
 * would pass for a finished answer.
 */
const WINDOW_EXCEEDED = 'model_context_window_exceeded';

/**
 * Only presence matters: an empty object counts as counted, null doesn't.
 */
const countsSchema = z.looseObject({}).nullish();
const reasonSchema = z.string().nullish();

const chunkSchema = z.looseObject({
  error: z.unknown().optional(),
  choices: z.array(z.looseObject({ finish_reason: reasonSchema, usage: countsSchema })).nullish(),
  usage: countsSchema,
});

/**
 * Never over by itself, because the token counts may follow in a chunk behind the finish reason.
 * Reading goes on until the last frame or the end of the body.
 */
class ChatReading implements AnswerReading {
  isFinished = false;
  isCounted = false;
  readonly isOver = false;

  take(event: StreamedEvent): readonly StreamedEvent[] {
    const { error, choices, usage } = parsed(chunkSchema, event);
    if (error) throw streamedFailure(error);
    const [choice] = choices ?? [];
    const counts = usage ?? choice?.usage;
    this.isCounted ||= Boolean(counts);
    // Behind the finish, a chunk passes only for its counts and with its choices emptied, so late
    // text can't join the answer. An error is still thrown, as it is checked above.
    if (this.isFinished) return counts ? [{ ...event, choices: [], usage: counts }] : [];
    if (choice?.finish_reason === WINDOW_EXCEEDED) throw new CustomApiError('context-limit');
    this.isFinished = Boolean(choice?.finish_reason);
    return [event];
  }
}

const responsesEventSchema = z.looseObject({
  type: z.string(),
  response: z
    .looseObject({
      usage: countsSchema,
      error: z.unknown().optional(),
      incomplete_details: z.looseObject({ reason: reasonSchema }).nullish(),
    })
    .nullish(),
});

/**
 * One closing event both finishes the answer and carries its counts, so finished and over are the
 * same here.
 */
class ResponsesReading implements AnswerReading {
  isFinished = false;
  isCounted = false;

  get isOver(): boolean {
    return this.isFinished;
  }

  take(event: StreamedEvent): readonly StreamedEvent[] {
    const { type, response } = parsed(responsesEventSchema, event);
    if (type === 'error') throw streamedFailure(event);
    if (type === 'response.failed') throw streamedFailure(response?.error);
    if (response?.incomplete_details?.reason === WINDOW_EXCEEDED) throw new CustomApiError('context-limit');
    // An incomplete answer, such as one cut at its bound, is still whole. An overflow is also
    // reported as incomplete, so it has to be caught before this line.
    this.isFinished = type === 'response.completed' || type === 'response.incomplete';
    this.isCounted ||= Boolean(response?.usage);
    return [event];
  }
}

const messagesEventSchema = z.looseObject({
  type: z.string(),
  error: z.unknown().optional(),
  usage: countsSchema,
  message: z.looseObject({ usage: countsSchema }).nullish(),
  delta: z.looseObject({ stop_reason: reasonSchema }).nullish(),
});

/**
 * The stop reason comes before message_stop, so finished and over are separate states. Between
 * them only further message_delta events pass, and late content is dropped.
 */
class MessagesReading implements AnswerReading {
  isFinished = false;
  isCounted = false;
  isOver = false;

  take(event: StreamedEvent): readonly StreamedEvent[] {
    const { type, error, usage, message, delta } = parsed(messagesEventSchema, event);
    if (type === 'error') throw streamedFailure(error);
    if (delta?.stop_reason === WINDOW_EXCEEDED) throw new CustomApiError('context-limit');
    // Counts may sit on the event itself or on the message it carries.
    this.isCounted ||= Boolean(usage ?? message?.usage);
    this.isOver = type === 'message_stop';
    if (this.isFinished) return type === 'message_delta' || this.isOver ? [event] : [];
    this.isFinished = Boolean(delta?.stop_reason) || this.isOver;
    if (!this.isOver) return [event];
    // The server's word that this is all stands for the reason that it left out.
    const stopped = { type: 'message_delta', delta: { stop_reason: 'end_turn', stop_sequence: null } };
    return [stopped, event];
  }
}

/**
 * Checks only: callers pass on the event they were given, not this result.
 */
function parsed<Result>(schema: z.ZodType<Result>, event: StreamedEvent): Result {
  const { data, success } = schema.safeParse(event);
  if (!success) throw new CustomApiError('malformed');
  return data;
}

/**
 * A missing error has no JSON text, hence the empty string, and becomes 'server-fault'. Length is
 * tested first, so an error that names both a limit on length and a rate limit is 'context-limit'.
 * An "overloaded_error" gives 'too-busy'.
 */
function streamedFailure(error: unknown): CustomApiError {
  const words = JSON.stringify(error) ?? '';
  if (saysTooLong(words)) return new CustomApiError('context-limit');
  return new CustomApiError(
    /overload|rate.?limit|too many requests/i.test(words) ? 'too-busy' : 'server-fault',
  );
}
