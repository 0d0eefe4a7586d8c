import { isRecord } from '../../../shared/common/isRecord.ts';
import { jsonIn } from '../../../shared/common/jsonIn.ts';
import type {
  GoogleClient,
  GoogleEndpoints,
  GoogleService,
} from '../../../shared/integrations/googleClient.ts';
import { type CheckedFetch, CheckedFetchError } from '../../common/checkedFetch.ts';
import type { IntegrationConfirming } from '../integrationAsk.ts';
import { IntegrationOutcomeUnknown } from '../integrationBinding.ts';
import { connectMcpAddress, type McpConnection, type McpToolAnswer } from '../mcp/mcpConnection.ts';
import { McpError } from '../mcp/mcpFailure.ts';
import { type GoogleAccess, GoogleFailure, SIGN_IN_AGAIN } from './googleAccess.ts';
import { GoogleRefusal } from './googleAction.ts';
import { projectOf } from './googleClientFile.ts';
import type { GoogleStores } from './googleStores.ts';
import type { GoogleTool } from './googleTools.ts';

export interface GoogleServersHost {
  readonly endpoints: GoogleEndpoints;
  readonly stores: GoogleStores;
  readonly access: GoogleAccess;
  readonly fetch: CheckedFetch;
  readonly changed: () => void;
}

/** What stands between the app and a service, though the sign-in is fine. The captain changes it in Google's console. */
type ConsoleMatter = { readonly refused: 'service'; readonly link: string } | { readonly refused: 'agent' };

interface Server {
  readonly connection: McpConnection;
  /** The calls that it answers now. */
  readonly calls: Set<Promise<unknown>>;
}

/** The page that lists a project's OAuth clients. */
const GOOGLE_CLIENTS_PAGE = 'https://console.cloud.google.com/auth/clients';
const SERVICE_PAGE = /https:\/\/console\.(?:cloud|developers)\.google\.com\/apis?\/[\w\-./?=&%]+/;
const UNREACHABLE = 'Google could not be reached, so it gave no answer.';

/** Google's servers, one for each service, with one connection each for all callers. */
export class GoogleServers {
  readonly #host: GoogleServersHost;
  readonly #servers = new Map<GoogleService, Promise<Server>>();
  readonly #matters = new Map<GoogleService, ConsoleMatter>();
  readonly #tools = new Map<GoogleService, ReadonlySet<string>>();

  constructor(host: GoogleServersHost) {
    this.#host = host;
  }

  /** Whether a service's server has the tool, as far as is known. */
  has({ service, name }: GoogleTool): boolean {
    return this.#tools.get(service)?.has(name) ?? true;
  }

  /** What the captain has to change in Google's console. */
  matter(): GoogleClient['mcp'] {
    const matters = [...this.#matters];
    const client = this.#host.stores.signIn.read()?.client;
    if (client !== undefined && matters.some(([, { refused }]) => refused === 'agent')) {
      const link = `${GOOGLE_CLIENTS_PAGE}/${client}?project=${projectOf(client) ?? ''}`;
      return { refused: 'agent', link };
    }
    const off = matters.flatMap(([service, matter]) =>
      matter.refused === 'service' ? [{ service, link: matter.link }] : [],
    );
    const [first] = off;
    return first && { refused: 'service', off: off.map(({ service }) => service), link: first.link };
  }

  /**
   * Sends a call once. Throws `GoogleRefusal` with Google's words, `GoogleFailure` where nothing could be asked, and
   * `IntegrationOutcomeUnknown` for a change that may have taken effect.
   */
  async call(
    tool: GoogleTool,
    input: Readonly<Record<string, unknown>>,
    {
      confirmed,
      signal,
    }: {
      readonly confirmed?: IntegrationConfirming | undefined;
      readonly signal?: AbortSignal | undefined;
    } = {},
  ): Promise<McpToolAnswer> {
    const { access } = this.#host;
    const { service, name, changes } = tool;
    for (const isLast of [false, true]) {
      const key = await access.key();
      const server = this.#server(service);
      try {
        const { connection, calls } = await server;
        if (!this.has(tool))
          throw new GoogleRefusal(`Google's server for ${service} has no tool ${name} now.`);
        const answering = connection.call({ tool: name, input, reads: !changes, confirmed, signal });
        calls.add(answering);
        const answer = await answering.finally(() => calls.delete(answering));
        this.#heard(service, undefined, key);
        return answer;
      } catch (error) {
        if (signal?.aborted) throw error;
        if (error instanceof IntegrationOutcomeUnknown) this.#lost(service, server, key);
        if (!(error instanceof McpError)) throw error;
        if (error.kind !== 'sign-in') throw this.#refusal(service, server, error, key);
        // It didn't run. Google may end a key before its time, and then a new one works.
        access.drop(key);
        if (isLast) break;
      }
    }
    access.setHealth('needs_reauth');
    throw new GoogleFailure(SIGN_IN_AGAIN);
  }

  /** Asks a service anew what it can do, and then with one call whether it is on. */
  async check(tool: GoogleTool, input: Readonly<Record<string, unknown>>): Promise<void> {
    const known = this.#servers.get(tool.service);
    if (known) await this.#listTools(tool.service, (await known).connection).catch(() => {});
    await this.call(tool, input);
  }

  /** What was heard of one sign-in says nothing of the next. */
  beginAnew(): void {
    this.#matters.clear();
    for (const [service, server] of this.#servers) this.#letGo(service, server);
  }

  async close(): Promise<void> {
    const servers = [...this.#servers.values()];
    this.#servers.clear();
    await Promise.all(
      servers.map((server) => server.then(({ connection }) => connection.close()).catch(() => {})),
    );
  }

  #server(service: GoogleService): Promise<Server> {
    const known = this.#servers.get(service);
    if (known) return known;
    const forget = () => {
      if (this.#servers.get(service) === connecting) this.#servers.delete(service);
    };
    const connecting = this.#connect(service, forget);
    this.#servers.set(service, connecting);
    connecting.catch(forget);
    return connecting;
  }

  async #connect(service: GoogleService, closed: () => void): Promise<Server> {
    const { endpoints, access, fetch } = this.#host;
    const withKey: CheckedFetch = async (address, init = {}) => {
      const headers = new Headers(init.headers);
      const key = await access.key().catch((error: unknown) => {
        // Nothing was sent, and whoever made the call hears that.
        throw new CheckedFetchError('unreachable', error);
      });
      headers.set('authorization', `Bearer ${key}`);
      return fetch(address, { ...init, headers });
    };
    const connection = await connectMcpAddress(
      { url: endpoints.services[service], fetch: withKey },
      { closed },
    );
    await this.#listTools(service, connection);
    return { connection, calls: new Set() };
  }

  async #listTools(service: GoogleService, connection: McpConnection): Promise<void> {
    const tools = new Set((await connection.tools()).map(({ name }) => name));
    const before = this.#tools.get(service);
    this.#tools.set(service, tools);
    if (before?.symmetricDifference(tools).size !== 0) this.#host.changed();
  }

  #refusal(
    service: GoogleService,
    server: Promise<Server>,
    { kind, status = 0, body, message }: McpError,
    key: string,
  ): Error {
    if (kind !== 'refused' || status >= 500) {
      this.#lost(service, server, key);
      return new GoogleFailure(UNREACHABLE);
    }
    const words = wordsIn(body) || message;
    this.#heard(service, status === 403 ? matterIn(words) : undefined, key);
    return new GoogleRefusal(words);
  }

  /** No answer came: the next call begins a line of its own. */
  #lost(service: GoogleService, server: Promise<Server>, key: string): void {
    const { access } = this.#host;
    this.#letGo(service, server);
    if (key === access.current()) access.setHealth('unavailable');
  }

  /** It takes no further calls, and ends once those of others are answered. */
  #letGo(service: GoogleService, server: Promise<Server>): void {
    if (this.#servers.get(service) === server) this.#servers.delete(service);
    void server
      .then(async ({ connection, calls }) => {
        await Promise.allSettled(calls);
        await connection.close();
      })
      .catch(() => {});
  }

  /** Google answered, whatever it said: so it took the key. */
  #heard(service: GoogleService, matter: ConsoleMatter | undefined, key: string): void {
    const { access, stores, changed } = this.#host;
    const before = JSON.stringify(this.matter());
    if (matter) this.#matters.set(service, matter);
    else this.#matters.delete(service);
    const signIn = stores.signIn.read();
    // A key that outlives its client says nothing of a sign-in that nobody can renew.
    if (signIn && access.canRenew(signIn) && key === access.current()) access.setHealth('ok');
    if (JSON.stringify(this.matter()) !== before) changed();
  }
}

/** What an answer says that has no usable status. */
function wordsIn(body: string): string {
  const answer = jsonIn(body);
  if (!isRecord(answer)) return '';
  const { result, error } = answer;
  if (isRecord(error) && typeof error.message === 'string') return error.message;
  const content = isRecord(result) && Array.isArray(result.content) ? result.content : [];
  return content
    .flatMap((part: unknown) => (isRecord(part) && typeof part.text === 'string' ? part.text : []))
    .join('\n');
}

function matterIn(words: string): ConsoleMatter | undefined {
  const [link] = SERVICE_PAGE.exec(words) ?? [];
  if (link !== undefined) return { refused: 'service', link };
  return /\bagents?\b/i.test(words) ? { refused: 'agent' } : undefined;
}
