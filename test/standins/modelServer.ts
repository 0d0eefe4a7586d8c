import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { buildKindClassifierInstruction } from '../../src/core/crew/spec/promptKind.ts';
import { CORRECTION_QUESTION } from '../../src/core/knowledge/corrections/correctionQuestion.ts';
import { EMOTE_TOOL_NAME } from '../../src/core/steerwright/tools/emoteToolName.ts';
import { dialectOf, dialects, type ModelDialect, type ModelReply, type SaidTurn } from './modelDialects.ts';

const [KIND_OPENING = ''] = buildKindClassifierInstruction().split('\n');

/** One request for an answer, told alike for every way to ask. */
export interface ModelRequest {
  readonly dialect: ModelDialect;
  readonly model: string;
  readonly effort: string | undefined;
  readonly system: string;
  readonly turns: readonly SaidTurn[];
  readonly tools: readonly string[];
  /** As it was sent. */
  readonly body: Readonly<Record<string, unknown>>;
  readonly headers: IncomingMessage['headers'];
  /** Aborts when the client lets go of the request. */
  readonly gone: AbortSignal;
}

/** The provider refuses instead of answering. */
export interface ModelRefusal {
  readonly status: number;
  readonly body: unknown;
  readonly headers?: Readonly<Record<string, string>>;
}

export type ModelAnswer = ModelReply | ModelRefusal | string;
type Answering = (request: ModelRequest) => ModelAnswer | Promise<ModelAnswer>;

/**
 * A model provider on loopback. It speaks chat completions, responses, messages and Ollama's own chat, and each
 * of its answers is the next one the test gave, or what `otherwise` says.
 */
export class ModelServer {
  /** All but those that only ask for the words after an emote, for a task's kind or for a correction. */
  readonly requests: ModelRequest[] = [];
  /** Those that ask what kind of work a task is. */
  readonly kindsAsked: ModelRequest[] = [];
  /** What it says to them. */
  kind: Answering = () => 'unclear';
  /** What it says when it is asked whether the captain's words hold a correction. */
  correction: Answering = () => 'unsure';
  readonly #next: Answering[] = [];
  /** The words that follow an emote. */
  #owed: ModelReply | undefined;
  /** On a busy computer a client could send into a connection that idled too long. */
  readonly #server = createServer(
    { keepAliveTimeout: 0 },
    (request, response) => void this.#serve(request, response),
  );
  /** Answers what has no answer of its own. */
  otherwise: Answering = () => 'Aye.';
  /** Whether it answers on Ollama's own paths. */
  isOllama = true;
  /** Where it sends those on who ask it for anything but an answer. */
  movedTo: string | undefined;
  /** What the server tells of its models there. */
  modelFacts: Readonly<Record<string, unknown>> = { capabilities: ['completion', 'tools'] };

  static async start(): Promise<ModelServer> {
    const server = new ModelServer();
    await new Promise<void>((resolve) => server.#server.listen(0, '127.0.0.1', resolve));
    return server;
  }

  get url(): string {
    const { port } = this.#server.address() as AddressInfo;
    return `http://127.0.0.1:${port}`;
  }

  /** Queues answers, each for one request; a function may look at the request, or keep it waiting. */
  answer(...answers: readonly (ModelAnswer | Answering)[]): void {
    for (const answer of answers) this.#next.push(typeof answer === 'function' ? answer : () => answer);
  }

  /** Keeps the next request waiting until it is let go; resolves once the request is there. */
  hold(): { readonly asked: Promise<ModelRequest>; readonly release: (answer: ModelAnswer) => void } {
    const asked = Promise.withResolvers<ModelRequest>();
    const answer = Promise.withResolvers<ModelAnswer>();
    this.answer((request) => {
      asked.resolve(request);
      return answer.promise;
    });
    return { asked: asked.promise, release: answer.resolve };
  }

  close(): Promise<void> {
    this.#server.closeAllConnections();
    return new Promise((resolve) => this.#server.close(() => resolve()));
  }

  async #serve(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = new URL(incoming.url ?? '/', this.url).pathname;
    const body = parseBody(await text(incoming));
    const dialect = dialectOf(path);
    if (dialect === undefined) return this.#serveFacts(path, response);
    const client = new AbortController();
    response.on('close', () => client.abort());
    const { headers } = incoming;
    const request = { ...dialects[dialect].read(body), dialect, body, headers, gone: client.signal };
    const asksForKind = request.system.includes(KIND_OPENING);
    const aside = asksForKind
      ? this.kind
      : request.system.includes(CORRECTION_QUESTION.instruction)
        ? this.correction
        : undefined;
    const owed = request.tools.some(isEmote) ? this.#owed : undefined;
    if (asksForKind) this.kindsAsked.push(request);
    else if (!owed && !aside) this.requests.push(request);
    if (!aside) this.#owed = undefined;
    const answer = aside
      ? await aside(request)
      : owed
        ? owed
        : dialect === 'ollama' && request.tools.length > 0 && !this.#usesTools()
          ? { status: 400, body: { error: `${request.model} does not support tools` } }
          : this.#withEmote(request, await (this.#next.shift() ?? this.otherwise)(request));
    if (response.destroyed) return;
    if (typeof answer === 'object' && 'status' in answer) {
      response.writeHead(answer.status, { 'content-type': 'application/json', ...answer.headers });
      response.end(typeof answer.body === 'string' ? answer.body : JSON.stringify(answer.body));
      return;
    }
    const reply = typeof answer === 'string' ? { text: answer } : answer;
    response.writeHead(200, { 'content-type': dialects[dialect].contentType });
    const lines = [...dialects[dialect].write(reply, request.model)];
    if (reply.breaksOff) {
      response.write(lines.slice(0, lines.length / 2).join(''), () => response.destroy());
      return;
    }
    for (const line of lines) response.write(line);
    response.end();
  }

  /**
   * Knows how the steerwright answers: its words alone would be no answer, so an emote goes with them. Claude Code wants
   * the words after it.
   */
  #withEmote({ tools }: ModelRequest, answer: ModelAnswer): ModelAnswer {
    const name = tools.find(isEmote);
    if (name === undefined || (typeof answer === 'object' && 'status' in answer)) return answer;
    const reply = typeof answer === 'string' ? { text: answer } : answer;
    const isWhole =
      !reply.calls && !reply.cut && !reply.breaksOff && [reply.text ?? ''].flat().join('') !== '';
    if (!isWhole) return reply;
    const calls = [{ name, args: { emote: 'nod' } }];
    if (name === EMOTE_TOOL_NAME) return { ...reply, calls };
    this.#owed = reply;
    return { calls };
  }

  #usesTools(): boolean {
    const { capabilities } = this.modelFacts;
    return Array.isArray(capabilities) && capabilities.includes('tools');
  }

  #serveFacts(path: string, response: ServerResponse): void {
    if (this.movedTo !== undefined) {
      response.writeHead(307, { location: `${this.movedTo}${path}` }).end();
      return;
    }
    const facts: Readonly<Record<string, unknown>> = {
      '/api/show': this.modelFacts,
      '/api/tags': { models: [] },
      '/api/version': { version: '0.99.0' },
    };
    const fact = this.isOllama ? facts[path] : undefined;
    response.writeHead(fact === undefined ? 404 : 200, { 'content-type': 'application/json' });
    response.end(JSON.stringify(fact ?? { error: 'not found' }));
  }
}

function isEmote(tool: string): boolean {
  return tool.endsWith(EMOTE_TOOL_NAME);
}

function parseBody(body: string): Readonly<Record<string, unknown>> {
  return body === '' ? {} : JSON.parse(body);
}
