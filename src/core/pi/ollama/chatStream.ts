/*
 * Sends one conversation to the server's chat endpoint and replays the reply, one JSON object per
 * line, as events about a single growing message. The request is built first; then the stream is
 * handed back at once while a background read fills it. Bytes are cut into lines, each line is
 * checked against a schema, and its pieces go to the answer object, which changes the shared
 * message and pushes an event for each change. How the read ends decides whether the stream closes
 * with a done or an error event.
 */
import { randomUUID } from 'node:crypto';
import type {
  AssistantMessage,
  AssistantMessageEventStream,
  Message,
  Model,
  SimpleStreamOptions,
  TextContent,
  ThinkingContent,
  TranscriptContext,
} from '@earendil-works/pi-ai';
import { z } from 'zod';
import { answerSizeErrorMessage } from '../../session/boundWords.ts';
import { LONGEST_ANSWER } from '../boundedAnswer.ts';
import { runtimeLibrary } from '../runtimeLibrary.ts';
import { callOllama, type OllamaProfile } from './endpoint.ts';

/**
 * Only the ends of an answer that came through; errors and aborts go through failed() instead.
 */
type StopReason = Extract<AssistantMessage['stopReason'], 'stop' | 'length' | 'toolUse'>;

/**
 * One line of the reply. The defaults let a line leave out whatever it has no news of, so later
 * code meets empty strings, empty lists and zeros rather than undefined.
 */
const lineSchema = z.object({
  error: z.string().optional(),
  message: z
    .object({
      content: z.string().default(''),
      thinking: z.string().default(''),
      tool_calls: z
        .array(
          z.object({ function: z.object({ name: z.string(), arguments: z.record(z.string(), z.json()) }) }),
        )
        .default([]),
    })
    .optional(),
  done: z.boolean().default(false),
  done_reason: z.string().optional(),
  prompt_eval_count: z.number().default(0),
  eval_count: z.number().default(0),
});
type ChatLine = z.infer<typeof lineSchema>;

/**
 * What one request needs to know about its model. The connection builds a new one for each
 * request, so facts from a later prepare() reach the next request.
 */
export interface OllamaModel {
  readonly profile: OllamaProfile;
  /** The context that the server loads the model with. */
  readonly contextWindow: number;
  /** The server refuses whatever offers tools to a model that can't use them. */
  readonly usesTools: boolean;
}

/** Asks the server's own chat API and turns its lines into the runtime's stream of one answer. */
export async function streamOllamaChat(
  loaded: OllamaModel,
  model: Model<string>,
  context: TranscriptContext,
  options: SimpleStreamOptions = {},
): Promise<AssistantMessageEventStream> {
  const { ai } = await runtimeLibrary();
  const { withCauseDetail } = await import('@earendil-works/pi-ai/utils/error-body');
  const reasonOf = (error: unknown) => (error instanceof Error ? withCauseDetail(error) : String(error));
  // Awaited before the stream exists, so a failure here rejects the returned promise instead of
  // becoming an error event.
  const body = await chatRequest(model, loaded, context, options);
  const stream = ai.createAssistantMessageEventStream();
  const answer = new StreamedAnswer(stream, model);
  // Not awaited, so the caller gets the stream while the answer is still coming. The second
  // handler turns whatever read() throws into the stream's last event; an aborted signal marks it
  // as aborted rather than failed.
  void read(loaded.profile, body, answer, model, options).then(
    (reason) => answer.done(reason),
    (error: unknown) => answer.failed(reasonOf(error), options.signal?.aborted === true),
  );
  return stream;
}

async function read(
  profile: OllamaProfile,
  body: object,
  answer: StreamedAnswer,
  model: Model<string>,
  { signal, onResponse }: SimpleStreamOptions,
): Promise<StopReason> {
  // Without a signal callOllama falls back to its short timeout for fact-finding calls, which
  // would cut off a long answer. A controller that nobody aborts leaves the request without a time
  // limit.
  const response = await callOllama(profile, 'chat', {
    body,
    signal: signal ?? new AbortController().signal,
  });
  await onResponse?.({ status: response.status, headers: Object.fromEntries(response.headers) }, model);
  if (!response.ok || response.body === null) throw new Error(`${response.status}: ${await response.text()}`);
  // Told only once the server has accepted the request, so a refused one yields an error event
  // with no start before it.
  answer.start();
  for await (const line of linesOf(response.body)) {
    const said = lineSchema.parse(JSON.parse(line));
    // An error can also arrive as a line after a successful status, when part of the answer has
    // already been told.
    if (said.error !== undefined) throw new Error(said.error);
    answer.add(said);
    // The line is added before this check because the last one carries the token counts and may
    // hold words too. Any reason but "length" counts as a plain stop; done() turns that into
    // "toolUse" where tools were called. Returning here also ends linesOf and with it the reading
    // of the body.
    if (said.done) return said.done_reason === 'length' ? 'length' : 'stop';
  }
  throw new Error('The Ollama server ended its answer before it was done.');
}

/**
 * Chunks may break anywhere, even inside a character, so the decoder keeps unfinished bytes for
 * the next chunk.
 */
async function* linesOf(body: ReadableStream<Uint8Array>): AsyncIterable<string> {
  const decoder = new TextDecoder();
  let line = '';
  for await (const chunk of body) {
    // The first part finishes the line being gathered, and each further part begins a new one.
    // With "ab" gathered, the chunk "c\nd" gives end "c" and next ["d"]: "abc" is yielded and "d"
    // is kept.
    const [end = '', ...next] = decoder.decode(chunk, { stream: true }).split('\n');
    line += end;
    if (line.length > LONGEST_ANSWER) throw new Error(answerSizeErrorMessage(LONGEST_ANSWER));
    for (const begun of next) {
      if (line.trim() !== '') yield line;
      line = begun;
    }
  }
  // The last line may come without a newline behind it.
  if (line.trim() !== '') yield line;
}

/** The server is told to refuse what does not fit: cut without a word, the conversation would lose its start. */
async function chatRequest(
  model: Model<string>,
  { contextWindow, usesTools }: OllamaModel,
  { messages }: TranscriptContext,
  options: SimpleStreamOptions,
): Promise<object> {
  const { ai } = await runtimeLibrary();
  const { transformMessages } = await import('@earendil-works/pi-ai/api/transform-messages');
  // The system prompt goes first as a message of its own, which is why system messages are dropped
  // from the transcript below.
  const prompt = ai.getCurrentSystemPrompt(messages);
  const tools = usesTools ? ai.getCurrentTools(messages) : [];
  return {
    model: model.id,
    messages: [
      ...(prompt === '' ? [] : [{ role: 'system', content: prompt }]),
      // Without answers that broke off, and without pictures for a model that reads none.
      ...transformMessages([...messages], model).flatMap((message) =>
        message.role === 'system' ? [] : [chatMessage(message)],
      ),
    ],
    tools: tools.map(({ name, description, parameters }) => ({
      type: 'function',
      function: { name, description, parameters },
    })),
    truncate: false,
    shift: false,
    options: { num_ctx: contextWindow, num_predict: options.maxTokens ?? model.maxTokens },
  };
}

/**
 * Splits the typed parts of one message into the separate fields that the server takes. Text parts
 * are joined without a separator, and thinking is not sent back. A tool result names its tool and
 * the id of the call it answers.
 */
function chatMessage(message: Exclude<Message, { role: 'system' }>): object {
  const parts =
    typeof message.content === 'string'
      ? [{ type: 'text' as const, text: message.content }]
      : message.content;
  const content = parts.map((part) => (part.type === 'text' ? part.text : '')).join('');
  const images = parts.flatMap((part) => (part.type === 'image' ? [part.data] : []));
  const calls = parts.flatMap((part) =>
    part.type === 'toolCall'
      ? [{ id: part.id, function: { name: part.name, arguments: part.arguments } }]
      : [],
  );
  return {
    role: message.role === 'toolResult' ? 'tool' : message.role,
    content,
    ...(images.length > 0 ? { images } : {}),
    ...(calls.length > 0 ? { tool_calls: calls } : {}),
    ...(message.role === 'toolResult'
      ? { tool_name: message.toolName, tool_call_id: message.toolCallId }
      : {}),
  };
}

/** One assistant message, told while it grows: at most one text and one thinking block, as their words began. */
class StreamedAnswer {
  readonly #stream: AssistantMessageEventStream;
  /**
   * One object for the whole answer: every event points to it, so a listener that keeps an earlier
   * partial sees it grow.
   */
  readonly #message: AssistantMessage;

  constructor(stream: AssistantMessageEventStream, { api, provider, id }: Model<string>) {
    this.#stream = stream;
    const cost = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, total: 0 };
    this.#message = {
      role: 'assistant',
      content: [],
      api,
      provider,
      model: id,
      usage: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, totalTokens: 0, cost },
      stopReason: 'pending',
      timestamp: Date.now(),
    };
  }

  start(): void {
    this.#stream.push({ type: 'start', partial: this.#message });
  }

  add({ message, done, prompt_eval_count: input, eval_count: output }: ChatLine): void {
    if (message) {
      this.#addPiece('thinking', message.thinking);
      this.#addPiece('text', message.content);
      // Calls come after the words of the same line, so their blocks stand behind any text that
      // the line opened.
      for (const call of message.tool_calls) this.#addCall(call.function);
    }
    // A server that kept the conversation ready may leave its size out, and an answer alone says nothing of that.
    if (done && input > 0) Object.assign(this.#message.usage, { input, output, totalTokens: input + output });
  }

  /**
   * Text and thinking blocks stay open until now, since more of either can come with any line.
   * Content is only ever appended to, so the indexes still match those of the start events. Calls
   * were already ended when they were added.
   */
  done(reason: StopReason): void {
    for (const [contentIndex, part] of this.#message.content.entries()) {
      if (part.type === 'text') this.#push({ type: 'text_end', contentIndex, content: part.text });
      if (part.type === 'thinking')
        this.#push({ type: 'thinking_end', contentIndex, content: part.thinking });
    }
    const called = this.#message.content.some((part) => part.type === 'toolCall');
    // An answer cut off by its length keeps "length" even if it holds calls.
    const stopReason = called && reason === 'stop' ? 'toolUse' : reason;
    this.#message.stopReason = stopReason;
    this.#stream.push({ type: 'done', reason: stopReason, message: this.#message });
    this.#stream.end(this.#message);
  }

  /**
   * Blocks still open get no end event; what had arrived stays in the message beside the error.
   */
  failed(words: string, aborted: boolean): void {
    const reason = aborted ? 'aborted' : 'error';
    this.#message.stopReason = reason;
    this.#message.errorMessage = words;
    this.#stream.push({ type: 'error', reason, error: this.#message });
    this.#stream.end(this.#message);
  }

  /**
   * Appends to the one block of this type, opening it at its first words. "Hm" as thinking opens
   * index 0 and "Hel" as text index 1; text that follows a tool call still goes to index 1.
   */
  #addPiece(type: 'text' | 'thinking', piece: string): void {
    // Many lines fill only one of the two fields; without this an empty block would open for the
    // other.
    if (piece === '') return;
    const { content } = this.#message;
    let contentIndex = content.findIndex((part) => part.type === type);
    if (contentIndex === -1) {
      contentIndex = content.length;
      const opened: TextContent | ThinkingContent =
        type === 'text' ? { type, text: '' } : { type, thinking: '' };
      content.push(opened);
      this.#push({ type: `${type}_start`, contentIndex });
    }
    const part = content[contentIndex];
    if (part?.type === 'text') part.text += piece;
    if (part?.type === 'thinking') part.thinking += piece;
    this.#push({ type: `${type}_delta`, contentIndex, delta: piece });
  }

  /**
   * A call arrives whole within one line, so its start and end are told together, with no deltas
   * between. The id is made here because the schema reads none, and it later ties the tool's
   * result to this call.
   */
  #addCall({
    name,
    arguments: args,
  }: {
    name: string;
    arguments: Record<string, z.infer<ReturnType<typeof z.json>>>;
  }): void {
    const { content } = this.#message;
    const toolCall = { type: 'toolCall' as const, id: `call_${randomUUID()}`, name, arguments: args };
    const contentIndex = content.push(toolCall) - 1;
    this.#push({ type: 'toolcall_start', contentIndex });
    this.#push({ type: 'toolcall_end', contentIndex, toolCall });
  }

  #push(event: PartialEvent): void {
    this.#stream.push({ ...event, partial: this.#message });
  }
}

type StreamEvent = Parameters<AssistantMessageEventStream['push']>[0];
/**
 * The conditional type handles each event of the union by itself; a plain Omit would keep only the
 * fields that all of them share. Events without a partial become never, so done and error events
 * go to the stream directly.
 */
type WithoutPartial<Event> = Event extends { partial: AssistantMessage } ? Omit<Event, 'partial'> : never;
type PartialEvent = WithoutPartial<StreamEvent>;
