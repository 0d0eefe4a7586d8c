/*
 * Takes user messages from a queue and serves them as turns, never two at once. A turn sends the
 * whole transcript to the model, runs the tools that the answer calls, adds their results and asks
 * again, until an answer calls none. Messages that arrive while tools run are taken into the same
 * turn; others wait for their own. Every step is told over the channel, and each turn ends with
 * one result, whether it succeeded, failed or was interrupted. Running totals outlive the turns
 * and, with a totals file, the process.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Channel, PushedMessage } from './channel.ts';
import { ApiError, askModel, type ContentBlock, priceOf, reportCost } from './model.ts';
import type { Tools } from './tools.ts';
import type { Transcript } from './transcript.ts';

interface HookAnswer {
  readonly continue?: boolean;
  readonly hookSpecificOutput?: {
    readonly permissionDecision?: string;
    readonly permissionDecisionReason?: string;
  };
}

export interface Setup {
  readonly model: string;
  readonly system: string;
  readonly tools: readonly object[];
  readonly thinking: boolean;
  readonly maxTokens: number;
  /** Where a resumed conversation's totals lie, when this client counts on from them. */
  readonly totalsFile?: string | undefined;
}

interface Turn {
  readonly controller: AbortController;
  /**
   * The uuids of the prompt and of each message taken in later; the result lists them, so the
   * program knows which messages the turn covered.
   */
  readonly consumed: string[];
  /** Of the turn's own requests. */
  readonly usage: { input_tokens: number; output_tokens: number };
  /**
   * Read only when the turn is aborted, to tell an abort among tools from one during a model
   * request.
   */
  inTools: boolean;
}

interface Totals {
  inputTokens: number;
  outputTokens: number;
  costUSD: number;
}

/** Runs the client's turns: one after the other, each with as many model requests as it takes. */
export class Conversation {
  /**
   * Read anew for each request, so a change takes effect at the next request, even within a
   * running turn.
   */
  effort = 'medium';
  readonly #channel: Channel;
  readonly #transcript: Transcript;
  readonly #tools: Tools;
  readonly #setup: Setup;
  readonly #queue: PushedMessage[] = [];
  #turn: Turn | undefined;
  #running = false;
  readonly #totals: Totals;
  onIdle: () => void = () => {};

  constructor(channel: Channel, transcript: Transcript, tools: Tools, setup: Setup) {
    this.#channel = channel;
    this.#transcript = transcript;
    this.#tools = tools;
    this.#setup = setup;
    // A totals file that doesn't exist yet is no error: counting starts from zero, and the first
    // finished turn writes it.
    const saved = setup.totalsFile !== undefined && existsSync(setup.totalsFile);
    this.#totals = saved
      ? JSON.parse(readFileSync(setup.totalsFile, 'utf8'))
      : { inputTokens: 0, outputTokens: 0, costUSD: 0 };
    // The end of a background command comes in like a user message: it starts a turn when the
    // client is idle, and otherwise waits in the queue with the rest.
    tools.onBackgroundEnd = (notice) =>
      this.push({ uuid: randomUUID(), message: { role: 'user', content: notice } });
  }

  get isRunning(): boolean {
    return this.#running;
  }

  push(message: PushedMessage): void {
    this.#queue.push(message);
    // While a run is going on, its loop picks the message up. Starting a second one would let two
    // turns write to one transcript.
    if (!this.#running) void this.#run();
  }

  /** Takes a message back that no turn has taken in yet. */
  cancel(uuid: string): boolean {
    // Only the queue is searched, so a message that a turn has already taken gives false.
    const place = this.#queue.findIndex((message) => message.uuid === uuid);
    if (place === -1) return false;
    this.#queue.splice(place, 1);
    return true;
  }

  interrupt(cancelQueued: boolean): object {
    // The ids are copied before the queue is emptied. With a and b waiting, cancelling answers
    // `cancelled: [a, b]`; otherwise `still_queued: [a, b]`, and both are served after the aborted
    // turn. Without a turn there is nothing to abort.
    const queued = this.#queue.map(({ uuid }) => uuid);
    if (cancelQueued) this.#queue.length = 0;
    this.#turn?.controller.abort();
    return cancelQueued ? { still_queued: [], cancelled: queued } : { still_queued: queued };
  }

  async #run(): Promise<void> {
    this.#running = true;
    this.#tellState('running');
    for (let next = this.#queue.shift(); next !== undefined; next = this.#queue.shift()) {
      await this.#serveTurn(next);
    }
    // Nothing is awaited between finding the queue empty and this line, so no message can slip in
    // and be left lying there.
    this.#running = false;
    this.#tellState('idle');
    // Comes last, since the listener may end the process: by then the idle state has been told.
    this.onIdle();
  }

  async #serveTurn(prompt: PushedMessage): Promise<void> {
    const turn: Turn = {
      controller: new AbortController(),
      consumed: [],
      usage: { input_tokens: 0, output_tokens: 0 },
      inTools: false,
    };
    this.#turn = turn;
    this.#channel.say({ type: 'system', subtype: 'init', model: this.#setup.model });
    this.#take(prompt, turn);
    try {
      const words = await this.#answer(turn);
      this.#finish(turn, {
        subtype: 'success',
        is_error: false,
        result: words,
        terminal_reason: 'completed',
      });
    } catch (error) {
      // Errors stop here, so a failed turn still gets its result and the loop goes on with the
      // next message.
      this.#fail(turn, error);
    }
    this.#turn = undefined;
  }

  /** Model requests and the tools they call, until an answer calls none. */
  async #answer(turn: Turn): Promise<string> {
    const { signal } = turn.controller;
    let isReminded = false;
    for (;;) {
      turn.inTools = false;
      // The request is built again on each round, so it holds the tool results, the messages taken
      // in and the effort as they now are.
      const answer = await askModel(this.#request(), signal, (event) =>
        this.#channel.say({ type: 'stream_event', event }),
      );
      // Counted as soon as an answer is complete, so a turn that fails later still reports these
      // tokens. An answer cut off halfway isn't counted.
      turn.usage.input_tokens += answer.usage.input;
      turn.usage.output_tokens += answer.usage.output;
      this.#totals.inputTokens += answer.usage.input;
      this.#totals.outputTokens += answer.usage.output;
      this.#totals.costUSD += priceOf(answer);
      const uuid = this.#transcript.add('assistant', answer.content);
      // Each block goes out as a message of its own. The shared `uuid` and `request_id` show that
      // they belong to one answer.
      for (const block of answer.content) {
        const message = { id: 'msg_1', role: 'assistant', model: this.#setup.model, content: [block] };
        this.#channel.say({ type: 'assistant', message, request_id: answer.requestId, uuid });
      }
      await reportCost(this.#channel.sessionId, this.#setup.model, answer);
      const calls = answer.content.filter((block) => block.type === 'tool_use');
      const words = answer.content.map((block) => block.text ?? '').join('');
      // An answer without words or calls gets one reminder. A second in a row ends the turn with
      // an empty result, so the loop can't go on forever over silence. A tool call in between
      // clears the mark, and the next silence is reminded again.
      if (calls.length === 0 && (words !== '' || isReminded)) return words;
      if (calls.length === 0) {
        isReminded = true;
        this.#transcript.add('user', [{ type: 'text', text: NO_OUTPUT }]);
        continue;
      }
      isReminded = false;
      turn.inTools = true;
      // The calls run side by side, and their results keep the order of the calls. An interrupt
      // throws at once without waiting for the tools, and their results then never reach the
      // transcript.
      const results = await orAborted(Promise.all(calls.map((call) => this.#call(call, signal))), signal);
      const goesOn = await this.#askAfterCalls();
      // The results are added even when a hook stops the turn, so each call in the transcript has
      // its answer before the next prompt.
      this.#transcript.add('user', results);
      if (!goesOn) return '';
      // Empties the queue into this turn, but only if the turn goes on. After a stop, the waiting
      // messages get turns of their own.
      for (const steer of this.#queue.splice(0)) this.#transcript.addSteer(this.#acknowledge(steer, turn));
    }
  }

  async #call({ id = '', name = '', input = {} }: ContentBlock, signal: AbortSignal): Promise<object> {
    // The hook is asked before the tool runs. The reason of a refusal goes to the model as an
    // error result in place of the tool's output.
    const refusal = await this.#askHooks(id, name, input);
    const { text, isError = false } = refusal
      ? { text: refusal, isError: true }
      : await this.#tools.run(id, name, input, signal);
    const result = { type: 'tool_result', tool_use_id: id, content: text, is_error: isError };
    // After an interrupt the turn's result may already be out, so a tool that ends late says
    // nothing.
    if (!signal.aborted) this.#channel.say({ type: 'user', message: { role: 'user', content: [result] } });
    return result;
  }

  /** The program's own hooks: the ids to call, by their event. */
  hooks: Readonly<Record<string, readonly string[]>> = {};

  /** Why a call may not run, when a hook of the program says so. */
  async #askHooks(tool_use_id: string, tool_name: string, tool_input: object): Promise<string | undefined> {
    const answers = await this.#callHooks('PreToolUse', { tool_name, tool_input, tool_use_id });
    const denial = answers.find((answer) => answer.hookSpecificOutput?.permissionDecision === 'deny');
    return denial?.hookSpecificOutput?.permissionDecisionReason;
  }

  async #askAfterCalls(): Promise<boolean> {
    const answers = await this.#callHooks('PostToolBatch', { tool_calls: [] });
    // Without hooks there are no answers, and `every` on an empty list is true, so the turn goes
    // on.
    return answers.every((answer) => answer.continue !== false);
  }

  #callHooks(event: string, facts: object): Promise<readonly HookAnswer[]> {
    const input = {
      hook_event_name: event,
      session_id: this.#channel.sessionId,
      transcript_path: this.#transcript.path,
      cwd: process.cwd(),
      ...facts,
    };
    const calls = (this.hooks[event] ?? []).map((callback_id) =>
      this.#channel.ask({ subtype: 'hook_callback', callback_id, input }),
    );
    // `Object` turns an answer of null or undefined into an empty object, whose fields can be
    // read. If the program answers one hook with an error, the whole turn fails.
    return Promise.all(calls.map(async (call): Promise<HookAnswer> => Object(await call)));
  }

  #request(): object {
    const { model, system, tools, thinking, maxTokens } = this.#setup;
    const { messages } = this.#transcript;
    return {
      model,
      system,
      messages,
      max_tokens: maxTokens,
      output_config: { effort: this.effort },
      ...(tools.length > 0 ? { tools } : {}),
      ...(thinking ? { thinking: { type: 'adaptive' } } : {}),
    };
  }

  #take(message: PushedMessage, turn: Turn): void {
    this.#transcript.add('user', this.#acknowledge(message, turn), message.uuid);
  }

  #acknowledge({ uuid, message, client_composed }: PushedMessage, turn: Turn): readonly object[] {
    turn.consumed.push(uuid);
    // The message is sent back as a replay at the moment a turn takes it in.
    this.#channel.say({ type: 'user', message, uuid, isReplay: true });
    const { content } = message;
    const blocks = Array.isArray(content) ? content : [{ type: 'text', text: String(content) }];
    // The blocks are searched as JSON text, so names in any block are found, and the files'
    // contents follow the person's words.
    return client_composed ? blocks : [...blocks, ...filesNamedIn(JSON.stringify(blocks))];
  }

  #fail(turn: Turn, error: unknown): void {
    // Must come first: an interrupt also surfaces as an error from the request, and would
    // otherwise be reported as a failure of the model.
    if (turn.controller.signal.aborted) {
      this.#transcript.add('user', [{ type: 'text', text: '[Request interrupted by user]' }]);
      const terminal_reason = turn.inTools ? 'aborted_tools' : 'aborted_streaming';
      this.#finish(turn, { subtype: 'error_during_execution', is_error: true, errors: [], terminal_reason });
      return;
    }
    const words = error instanceof Error ? error.message : String(error);
    const status = error instanceof ApiError ? error.status : null;
    const kinds: Readonly<Record<number, string>> = {
      401: 'authentication_failed',
      429: 'rate_limit',
      529: 'overloaded',
    };
    const message = {
      id: 'msg_error',
      role: 'assistant',
      model: '<synthetic>',
      content: [{ type: 'text', text: words }],
    };
    this.#transcript.addFailure(words);
    // A 429 is told as `rate_limit`. Statuses outside the table, and errors without one, become
    // `unknown`.
    this.#channel.say({ type: 'assistant', message, error: kinds[status ?? 0] ?? 'unknown' });
    // The subtype stays `success` for an API failure; `is_error` and the status carry the bad
    // news.
    this.#finish(turn, {
      subtype: 'success',
      is_error: true,
      result: words,
      api_error_status: status,
      terminal_reason: 'api_error',
    });
  }

  #finish(turn: Turn, outcome: object): void {
    const { inputTokens, outputTokens, costUSD } = this.#totals;
    const { totalsFile } = this.#setup;
    // Saved before the result goes out, so a program that stops the client on hearing the result
    // can still resume from the right totals.
    if (totalsFile !== undefined) writeFileSync(totalsFile, JSON.stringify(this.#totals));
    // `usage` covers this turn, while the cost and `modelUsage` cover the conversation. After two
    // turns of 10 tokens in and 5 out, the second result has 10 and 5 in `usage`, but 20 and 10 in
    // `modelUsage`, at a cost of 0.00003.
    this.#channel.say({
      type: 'result',
      ...outcome,
      user_message_uuids: turn.consumed,
      total_cost_usd: costUSD,
      usage: turn.usage,
      modelUsage: {
        [this.#setup.model]: {
          inputTokens,
          outputTokens,
          costUSD,
          cacheReadInputTokens: 0,
          cacheCreationInputTokens: 0,
        },
      },
    });
  }

  #tellState(state: string): void {
    this.#channel.say({ type: 'system', subtype: 'session_state_changed', state });
  }
}

/** What the client says to a model that ends a turn without a word. */
const NO_OUTPUT =
  '<system-reminder>\n[Your previous response had no visible output. Please continue and produce a user-visible response.]\n</system-reminder>';

/** The client puts in the content of each file that a person's words name with an "@". */
function filesNamedIn(words: string): readonly object[] {
  return [...words.matchAll(/@([\w./-]+)/g)].flatMap(([, path = '']) =>
    existsSync(path) ? [{ type: 'text', text: readFileSync(path, 'utf8') }] : [],
  );
}

export const totalsFileOf = (configDir: string, sessionId: string) =>
  join(configDir, `${sessionId}.totals.json`);

/**
 * The work itself isn't stopped, only the wait for it. The race also handles the rejection, so an
 * abort after the work is done raises no unhandled error.
 */
function orAborted<Result>(work: Promise<Result>, signal: AbortSignal): Promise<Result> {
  const aborted = Promise.withResolvers<never>();
  signal.addEventListener('abort', () => aborted.reject(signal.reason), { once: true });
  return Promise.race([work, aborted.promise]);
}
