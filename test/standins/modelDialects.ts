/**
 * Lets one test model speak four wire formats: requests are read into one common shape, and one
 * common reply is written out as each format's stream. A server picks the dialect by the path of
 * the request, calls its read on the parsed body, and sends the strings that its write yields, in
 * order. The writers are generators that keep no state between replies. Missing arguments of a
 * tool call are written as an empty object. Only ids of tool calls are random; the other ids and
 * times are fixed.
 */
export interface ToolCallReply {
  readonly name: string;
  readonly args?: Readonly<Record<string, unknown>>;
}

/** What a model answers, told alike for every way to ask. */
export interface ModelReply {
  /**
   * Only the completions and ollama writers send it; the other two leave it out.
   */
  readonly thinking?: string;
  /** Streamed piece by piece. */
  readonly text?: string | readonly string[];
  readonly calls?: readonly ToolCallReply[];
  /** Nothing when the server tells no counts. */
  readonly usage?: { readonly input: number; readonly output: number } | null;
  /** The answer was cut at the output bound. */
  readonly cut?: boolean;
  /** The connection ends in the middle of the answer. */
  readonly breaksOff?: boolean;
}

/**
 * One message of the conversation as a model reads it; a tool's result has the role "tool". A client can say something in
 * the midst of it with the role "system".
 */
export interface SaidTurn {
  readonly role: 'user' | 'assistant' | 'tool' | 'system';
  readonly text: string;
}

/**
 * What a test can check of a request. System words are held apart from the turns, except that the
 * messages dialect also keeps system messages from the midst of a conversation as turns.
 */
interface ReadRequest {
  readonly model: string;
  /** How hard the model is asked to think, as the dialect says it. */
  readonly effort: string | undefined;
  readonly system: string;
  readonly turns: readonly SaidTurn[];
  readonly tools: readonly string[];
}

interface Dialect {
  readonly path: string;
  readonly contentType: string;
  readonly read: (body: Readonly<Record<string, unknown>>) => ReadRequest;
  /**
   * Each string is a whole event or line, ready to send, so a server may pause or stop between any
   * two of them.
   */
  readonly write: (reply: ModelReply, model: string) => Iterable<string>;
}

export type ModelDialect = 'completions' | 'responses' | 'messages' | 'ollama';

const SSE = 'text/event-stream';

export const dialects: Readonly<Record<ModelDialect, Dialect>> = {
  completions: {
    path: '/chat/completions',
    contentType: SSE,
    read: (body) => readChat(body),
    write: writeCompletions,
  },
  responses: { path: '/responses', contentType: SSE, read: readResponses, write: writeResponses },
  messages: { path: '/messages', contentType: SSE, read: readMessages, write: writeMessages },
  ollama: {
    path: '/api/chat',
    contentType: 'application/x-ndjson',
    read: (body) => readChat(body),
    write: writeOllama,
  },
};

export function dialectOf(path: string): ModelDialect | undefined {
  // Compares only the end, so "/v1/chat/completions" is found whatever base path stands before it.
  // No path here is the end of another, so the order does not matter. A query string has to be
  // taken off first.
  for (const name of ['completions', 'responses', 'messages', 'ollama'] as const) {
    if (path.endsWith(dialects[name].path)) return name;
  }
  return undefined;
}

/**
 * Leaving usage out gives the counts 10 and 2, while null stays null and means that no counts are
 * told.
 */
const counts = (reply: ModelReply) => (reply.usage === undefined ? { input: 10, output: 2 } : reply.usage);
/**
 * A single string becomes one piece, a list stays as it is, and no text gives no pieces. An empty
 * string still counts as one piece.
 */
const pieces = (reply: ModelReply) => [reply.text ?? []].flat();
/**
 * The index alone would repeat in the next reply of the same conversation; the random part keeps
 * the ids apart.
 */
const callId = (index: number) => `call_${index}_${Math.random().toString(36).slice(2, 10)}`;
/**
 * The blank line ends an event. JSON escapes line breaks, so the data stays on a single line.
 */
const frame = (data: unknown) => `data: ${JSON.stringify(data)}\n\n`;
/**
 * The type is written twice, as the event's name and inside its data, so a client can go by
 * either.
 */
const named = (type: string, data: object = {}) => `event: ${type}\n${frame({ type, ...data })}`;

/** The words of a message, whatever form its content has; a picture reads as "[picture]". */
function wordsOf(content: unknown): string {
  if (typeof content === 'string') return content;
  if (!Array.isArray(content)) return '';
  return content
    .map((part) => {
      // Parts that are not objects add nothing. The order of the tests below matters: own text
      // comes first, then nested content, as in a tool's result, and only then the look for a
      // picture, whose type merely has to contain "image".
      if (typeof part !== 'object' || part === null) return '';
      if ('text' in part && typeof part.text === 'string') return part.text;
      if ('content' in part) return wordsOf(part.content);
      return 'type' in part && /image/.test(String(part.type)) ? '[picture]' : '';
    })
    .join('');
}

/** A request can note the levels of earlier turns as well: the last one is its own. */
function effortOf(body: Readonly<Record<string, unknown>>): string | undefined {
  // Searches the whole body as JSON, as each dialect puts the level somewhere else. Quotes inside
  // a message are escaped there, so a text that speaks of "effort" does not match. A number such
  // as 2048 comes back as the string "2048".
  const named = JSON.stringify(body).matchAll(/"(?:reasoning_effort|effort|budget_tokens)":"?(\w+)/g);
  return [...named].at(-1)?.[1];
}

function said(role: SaidTurn['role'], content: unknown): readonly SaidTurn[] {
  // A list of one, so that callers can use it in flatMap next to an empty list for what they skip.
  return [{ role, text: wordsOf(content) }];
}

function listOf(value: unknown): readonly Readonly<Record<string, unknown>>[] {
  // Anything that is not an array reads as empty, so a request without messages or tools is no
  // error.
  return Array.isArray(value) ? value : [];
}

function toolNames(tools: unknown): readonly string[] {
  return listOf(tools).map((tool) => {
    // Some dialects put the name inside "function", others on the tool itself: { function: { name:
    // 'read' } } and { name: 'read' } both give "read". A tool without a name gives an empty
    // string, so the list keeps its length.
    const { function: declared } = tool;
    const holder = typeof declared === 'object' && declared !== null ? declared : tool;
    return 'name' in holder ? String(holder.name) : '';
  });
}

function readChat(body: Readonly<Record<string, unknown>>): ReadRequest {
  const messages = listOf(body.messages);
  const isSystem = (role: unknown) => role === 'system' || role === 'developer';
  return {
    model: String(body.model),
    effort: effortOf(body),
    system: messages
      .filter(({ role }) => isSystem(role))
      .map(({ content }) => wordsOf(content))
      .join('\n'),
    turns: messages.flatMap(({ role, content }) =>
      role === 'user' || role === 'assistant' || role === 'tool' ? said(role, content) : [],
    ),
    tools: toolNames(body.tools),
  };
}

function readResponses(body: Readonly<Record<string, unknown>>): ReadRequest {
  const input = listOf(body.input);
  const isSystem = (role: unknown) => role === 'system' || role === 'developer';
  return {
    model: String(body.model),
    effort: effortOf(body),
    system: [
      wordsOf(body.instructions),
      ...input.filter(({ role }) => isSystem(role)).map(({ content }) => wordsOf(content)),
    ].join('\n'),
    turns: input.flatMap(({ role, type, content, output }) => {
      // A tool's result has no role here and keeps its words in "output", so it has to be caught
      // before the roles are looked at.
      if (type === 'function_call_output') return said('tool', output);
      // Items without a role, such as the model's earlier function calls, leave no turn.
      return role === 'user' || role === 'assistant' ? said(role, content) : [];
    }),
    tools: toolNames(body.tools),
  };
}

function readMessages(body: Readonly<Record<string, unknown>>): ReadRequest {
  return {
    model: String(body.model),
    effort: effortOf(body),
    system: wordsOf(body.system),
    turns: listOf(body.messages).flatMap(({ role, content }) => {
      if (role === 'system') return wordsOf(content) === '' ? [] : said(role, content);
      // Tool results come inside a user message in this dialect. They are taken out as turns of
      // their own, and what is left is the user's words: two results and the text "Go on" give
      // tool, tool, user.
      const results = listOf(content).filter(({ type }) => type === 'tool_result');
      const words = Array.isArray(content) ? content.filter((part) => !results.includes(part)) : content;
      const answered = results.flatMap((result) => said('tool', result.content));
      if (role === 'assistant') return said(role, words);
      // A message that only carries results gives no empty user turn. One without results always
      // gives a turn, even if its text is empty.
      return results.length > 0 && wordsOf(words) === '' ? answered : [...answered, ...said('user', words)];
    }),
    tools: toolNames(body.tools),
  };
}

function* writeCompletions(reply: ModelReply, model: string): Iterable<string> {
  // The finish reason stays null until the last chunk with a choice, which is how a client knows
  // that more is coming.
  const chunk = (delta: object, finish: string | null = null) =>
    frame({
      id: 'chatcmpl-1',
      object: 'chat.completion.chunk',
      created: 0,
      model,
      choices: [{ index: 0, delta, finish_reason: finish }],
    });
  yield chunk({ role: 'assistant', content: '' });
  if (reply.thinking) yield chunk({ reasoning_content: reply.thinking });
  for (const content of pieces(reply)) yield chunk({ content });
  const calls = reply.calls ?? [];
  for (const [index, { name, args = {} }] of calls.entries()) {
    const call = { name, arguments: JSON.stringify(args) };
    // Arguments go out as JSON text inside the JSON, whole in one chunk. The index tells the
    // client which call a chunk belongs to.
    yield chunk({ tool_calls: [{ index, id: callId(index), type: 'function', function: call }] });
  }
  // A cut outranks the calls: a reply with both ends with "length".
  yield chunk({}, reply.cut ? 'length' : calls.length > 0 ? 'tool_calls' : 'stop');
  const usage = counts(reply);
  // The counts follow in a chunk of their own without choices. By default they are 10, 2 and 12 in
  // total; with null the chunk is left out.
  if (usage) {
    const { input, output } = usage;
    yield frame({
      id: 'chatcmpl-1',
      object: 'chat.completion.chunk',
      created: 0,
      model,
      choices: [],
      usage: { prompt_tokens: input, completion_tokens: output, total_tokens: input + output },
    });
  }
  yield 'data: [DONE]\n\n';
}

function* writeResponses(reply: ModelReply, model: string): Iterable<string> {
  const response = { id: 'resp_1', object: 'response', model, status: 'in_progress', output: [] };
  yield named('response.created', { response });
  // Grows with each finished item, so its length is the index of the next one. Text and two calls
  // get 0, 1 and 2; without text, the calls begin at 0. The closing event sends the whole list
  // again.
  const output: object[] = [];
  const text = pieces(reply).join('');
  // Goes by the joined text, so a reply of empty pieces makes no message item, only its calls.
  if (text !== '') {
    const place = { output_index: output.length, item_id: 'msg_1' };
    const item = { type: 'message', id: 'msg_1', role: 'assistant', status: 'in_progress', content: [] };
    // Holds the full text for the closing events; the event that adds the part blanks it, as the
    // deltas have yet to fill it.
    const part = { type: 'output_text', text, annotations: [] };
    yield named('response.output_item.added', { output_index: output.length, item });
    yield named('response.content_part.added', { ...place, content_index: 0, part: { ...part, text: '' } });
    for (const delta of pieces(reply)) {
      yield named('response.output_text.delta', { ...place, content_index: 0, delta });
    }
    yield named('response.output_text.done', { ...place, content_index: 0, text });
    yield named('response.content_part.done', { ...place, content_index: 0, part });
    const done = { ...item, status: 'completed', content: [part] };
    yield named('response.output_item.done', { output_index: output.length, item: done });
    output.push(done);
  }
  for (const [index, { name, args = {} }] of (reply.calls ?? []).entries()) {
    // Two ids with two uses: this one ties the stream's events to the item, while call_id is what
    // a tool's result refers to.
    const id = `fc_${index}`;
    const item = {
      type: 'function_call',
      id,
      call_id: callId(index),
      name,
      arguments: '',
      status: 'in_progress',
    };
    const place = { output_index: output.length, item_id: id };
    const written = JSON.stringify(args);
    yield named('response.output_item.added', { output_index: output.length, item });
    yield named('response.function_call_arguments.delta', { ...place, delta: written });
    yield named('response.function_call_arguments.done', { ...place, arguments: written });
    const done = { ...item, arguments: written, status: 'completed' };
    yield named('response.output_item.done', { output_index: output.length, item: done });
    output.push(done);
  }
  const usage = counts(reply);
  // Serves as both the event's name and the status inside it, so the two match.
  const status = reply.cut ? 'incomplete' : 'completed';
  yield named(`response.${status}`, {
    response: {
      ...response,
      status,
      output,
      ...(reply.cut ? { incomplete_details: { reason: 'max_output_tokens' } } : {}),
      usage: usage && {
        input_tokens: usage.input,
        output_tokens: usage.output,
        total_tokens: usage.input + usage.output,
      },
    },
  });
}

function* writeMessages(reply: ModelReply, model: string): Iterable<string> {
  // The message events here always carry counts, so a reply that tells none is written with zeros.
  const usage = counts(reply) ?? { input: 0, output: 0 };
  const message = { id: 'msg_1', type: 'message', role: 'assistant', model, content: [], stop_reason: null };
  yield named('message_start', {
    message: { ...message, usage: { input_tokens: usage.input, output_tokens: 0 } },
  });
  // Shared by all blocks and raised only after a block has stopped. The blocks must therefore be
  // run one after the other to the end, as yield* does; text and one call get 0 and 1.
  let index = 0;
  const block = function* (start: object, deltas: readonly object[]) {
    yield named('content_block_start', { index, content_block: start });
    for (const delta of deltas) yield named('content_block_delta', { index, delta });
    yield named('content_block_stop', { index });
    index += 1;
  };
  const text = pieces(reply);
  if (text.length > 0) {
    yield* block(
      { type: 'text', text: '' },
      text.map((piece) => ({ type: 'text_delta', text: piece })),
    );
  }
  const calls = reply.calls ?? [];
  for (const { name, args = {} } of calls) {
    // The block starts with an empty input, and the arguments follow as JSON text in a single
    // delta.
    const json = { type: 'input_json_delta', partial_json: JSON.stringify(args) };
    yield* block({ type: 'tool_use', id: callId(index), name, input: {} }, [json]);
  }
  const stop = reply.cut ? 'max_tokens' : calls.length > 0 ? 'tool_use' : 'end_turn';
  // The input count went out with message_start; the output count is told here, once the content
  // is done.
  yield named('message_delta', {
    delta: { stop_reason: stop, stop_sequence: null },
    usage: { output_tokens: usage.output },
  });
  yield named('message_stop');
}

function* writeOllama(reply: ModelReply, model: string): Iterable<string> {
  // One JSON object on each line, which is what ends a message in this format. A given rest
  // replaces the default whole, so the last line has to say itself that it is done.
  const line = (message: object, rest: object = { done: false }) =>
    `${JSON.stringify({ model, created_at: '2030-01-01T00:00:00Z', message: { role: 'assistant', content: '', ...message }, ...rest })}\n`;
  if (reply.thinking) yield line({ thinking: reply.thinking });
  for (const content of pieces(reply)) yield line({ content });
  // Arguments stay an object here instead of JSON text, and the calls get no ids. All of them go
  // out on one line.
  const calls = (reply.calls ?? []).map(({ name, args = {} }) => ({ function: { name, arguments: args } }));
  if (calls.length > 0) yield line({ tool_calls: calls });
  const usage = counts(reply);
  // The closing line has an empty message and says "stop" even after calls, so a client has to
  // look at the calls themselves. With null usage, both counts are left out.
  yield line(
    {},
    {
      done: true,
      done_reason: reply.cut ? 'length' : 'stop',
      ...(usage ? { prompt_eval_count: usage.input, eval_count: usage.output } : {}),
    },
  );
}
