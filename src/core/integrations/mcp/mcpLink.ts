import { randomUUID } from 'node:crypto';
import { errorWords } from '../../../shared/common/errorWords.ts';
import type { IntegrationHealth } from '../../../shared/integrations/integrationsView.ts';
import { type IntegrationLook, IntegrationOutcomeUnknown } from '../integrationBinding.ts';
import type { McpCall, McpConnection, McpHearing, McpToolAnswer } from './mcpConnection.ts';
import { McpError } from './mcpFailure.ts';

export interface McpLinkHost {
  /** Starts the server, or reaches it. */
  readonly connect: (hearing: McpHearing, signal: AbortSignal) => Promise<McpConnection>;
  /** Hears what a server can do, whenever that may have changed. */
  readonly list: (connection: McpConnection) => Promise<void>;
  readonly resources: () => readonly string[];
  readonly now: () => number;
  /** Its health differs. */
  readonly changed: () => void;
}

/** A server may say without end that its list differs. */
const LIST_SOON_MS = 5_000;
/** The captain removed the server, or the app ends. */
const GONE = new McpError('unreachable', 'The server was let go.');

interface ResourceChange {
  readonly number: number;
  readonly at: number;
}

/** The line to one server: opened at its first use, and again after it broke. */
export class McpLink {
  readonly #host: McpLinkHost;
  #connection: Promise<McpConnection> | undefined;
  /** The same, once it is there. */
  #open: McpConnection | undefined;
  /** Which connection counts. */
  #line: symbol | undefined;
  readonly #stop = new AbortController();
  #listening: Promise<void> | undefined;
  #listSoon: NodeJS.Timeout | undefined;
  /** Begins anew whenever nobody can say what changed since. */
  #generation = newGeneration();
  #count = 0;
  /** The last change of each resource. */
  readonly #changes = new Map<string, ResourceChange>();
  health: IntegrationHealth = 'ok';
  problem: unknown;

  constructor(host: McpLinkHost) {
    this.#host = host;
  }

  /** Has the server connected and its list read anew. */
  async check(): Promise<void> {
    const known = this.#connection;
    const connection = await this.#connected();
    // A new line reads the list by itself.
    if (known) await this.#heard(connection, () => this.#host.list(connection));
  }

  /** `mayRun` is asked once the server is there, and throws to refuse. */
  async call(call: McpCall, mayRun: () => void): Promise<McpToolAnswer> {
    const connection = await this.#connected();
    mayRun();
    try {
      return await this.#heard(connection, () => connection.call(call));
    } catch (error) {
      // An older server has forgotten the session, and with it refused the call.
      if (!isForgotten(connection, error)) throw error;
      const anew = await this.#connected();
      mayRun();
      return this.#heard(anew, () => anew.call(call));
    }
  }

  /** What changed since the cursor. One of another generation begins from now. */
  async look(cursor: string | undefined, uri: string | undefined): Promise<IntegrationLook> {
    await this.#listen();
    const [generation, since] = (cursor ?? '').split('.');
    const now = `${this.#generation}.${this.#count}`;
    if (generation !== this.#generation) {
      return { cursor: now, items: [], ...(cursor !== undefined && { lost: true }) };
    }
    const items = [...this.#changes].flatMap(([changed, { number, at }]) =>
      number > Number(since) && (uri === undefined || uri === changed)
        ? [{ id: `${generation}.${number}`, summary: `${changed} changed`, at }]
        : [],
    );
    return { cursor: now, items };
  }

  /** Begins a line of its own for whoever comes next, as another person would. */
  reset(): void {
    const connection = this.#connection;
    this.#lost();
    void connection?.then(letGo, () => {});
  }

  async stop(): Promise<void> {
    this.#stop.abort(GONE);
    const connection = await this.#connection?.catch(() => undefined);
    await connection?.close();
  }

  #connected(): Promise<McpConnection> {
    if (this.#stop.signal.aborted) return Promise.reject(GONE);
    this.#connection ??= this.#connect();
    return this.#connection;
  }

  async #connect(): Promise<McpConnection> {
    this.#stands('starting');
    const line = Symbol('line');
    this.#line = line;
    try {
      const connection = await this.#host.connect(this.#hearing(line), this.#stop.signal);
      try {
        await this.#host.list(connection);
        this.#stop.signal.throwIfAborted();
      } catch (error) {
        letGo(connection);
        throw error;
      }
      if (this.#line === line) this.#open = connection;
      this.#stands('ok');
      return connection;
    } catch (error) {
      if (this.#line === line) this.#lost();
      this.#fails(error);
      throw error;
    }
  }

  /** Does something with the server, and learns from it how the server is. */
  async #heard<Result>(connection: McpConnection, work: () => Promise<Result>): Promise<Result> {
    try {
      const result = await work();
      this.#stands('ok');
      return result;
    } catch (error) {
      if (isForgotten(connection, error)) {
        if (this.#open === connection) this.#lost();
        letGo(connection);
      }
      this.#fails(error);
      throw error;
    }
  }

  #fails(error: unknown): void {
    if (error instanceof IntegrationOutcomeUnknown) return;
    const kind = error instanceof McpError ? error.kind : 'unreachable';
    // An answer, whatever it says, comes from a server that is there.
    if (kind === 'refused') this.#stands('ok');
    else this.#stands(kind === 'sign-in' ? 'needs_reauth' : 'unavailable', error);
  }

  #stands(health: IntegrationHealth, problem?: unknown): void {
    const isSame = this.health === health && errorWords(this.problem) === errorWords(problem);
    this.health = health;
    this.problem = problem;
    if (!isSame) this.#host.changed();
  }

  /** An earlier line that still says something is heard no longer. */
  #hearing(line: symbol): McpHearing {
    const whileItCounts =
      <Told extends readonly unknown[]>(hear: (...told: Told) => void) =>
      (...told: Told) => {
        if (this.#line === line) hear(...told);
      };
    return {
      closed: whileItCounts(() => this.#lost()),
      toolsChanged: whileItCounts(() => {
        this.#listSoon ??= setTimeout(() => {
          this.#listSoon = undefined;
          if (this.#line === line) this.check().catch(() => {});
        }, LIST_SOON_MS).unref();
      }),
      resourceChanged: whileItCounts((uri: string) => {
        if (!this.#host.resources().includes(uri)) return;
        this.#count += 1;
        this.#changes.set(uri, { number: this.#count, at: this.#host.now() });
      }),
    };
  }

  #lost(): void {
    this.#connection = undefined;
    this.#open = undefined;
    this.#line = undefined;
    this.#deaf();
  }

  #deaf(): void {
    this.#listening = undefined;
    this.#generation = newGeneration();
    this.#changes.clear();
  }

  async #listen(): Promise<void> {
    const connection = await this.#connected();
    this.#listening ??= this.#startListening(connection);
    await this.#listening;
  }

  async #startListening(connection: McpConnection): Promise<void> {
    try {
      const { ended } = await connection.listen(this.#host.resources());
      const own = this.#listening;
      void ended.then(() => {
        if (this.#listening !== own) return;
        // With an older server everything begins anew. What still waits for its answer gets it on the old line.
        if (connection.isModern) this.#deaf();
        else if (this.#open === connection) this.#lost();
      });
    } catch (error) {
      this.#listening = undefined;
      throw error;
    }
  }
}

function letGo(connection: McpConnection): void {
  connection.close().catch((error: unknown) => {
    console.error('[integrations] The line to an MCP server could not be ended:', error);
  });
}

/** Older servers keep sessions, and refuse whoever comes with one that they no longer know. */
function isForgotten({ isModern }: McpConnection, error: unknown): boolean {
  if (isModern || !(error instanceof McpError)) return false;
  return error.status === 404 || (error.status === 400 && /session/i.test(error.body));
}

function newGeneration(): string {
  return randomUUID().slice(0, 8);
}
