import type { TestContext } from 'node:test';
import {
  type CallToolResult,
  createMcpHandler,
  type InputRequiredResult,
  inputRequired,
  McpServer,
} from '@modelcontextprotocol/server';
import { z } from 'zod';
import {
  GOOGLE_SERVICES,
  type GoogleEndpoints,
  type GoogleService,
} from '../../../src/shared/integrations/googleClient.ts';
import { OAuthServer, type OnPage } from '../oauthServer.ts';
import { servedFetch } from '../servedFetch.ts';
import { GoogleAccount } from './googleAccount.ts';
import { googleTools } from './googleTools.ts';

export const CLIENT = {
  id: '1234567890-harbour.apps.googleusercontent.com',
  secret: 'GOCSPX-harbour',
} as const;

/** Google, as far as the app meets it: its sign-in, and a server of the newer revision for each service. */
export class GoogleStandIn {
  readonly oauth = new OAuthServer();
  readonly account = new GoogleAccount();
  /** Every tool that ran, with what it was given. */
  readonly calls: { readonly tool: string; readonly input: unknown }[] = [];
  /** The services that the client's project has not turned on. */
  readonly off = new Set<GoogleService>();
  /** Whether the client is marked for use by agents. */
  forAgents = true;
  /** The tools that ask the person before they act, with what they ask. */
  readonly asks = new Map<string, (input: Readonly<Record<string, unknown>>) => string>([
    ['send_message', ({ to, subject }) => `Send "${subject}" to ${to}?`],
  ]);
  /** The tools that the servers have no more. */
  readonly without = new Set<string>();
  /** What happens while a call runs. */
  during: (tool: string) => Promise<void> = async () => {};
  endpoints: GoogleEndpoints = { issuer: '', consent: '', keys: '', revocation: '', services: noServices() };
  cutLines = (): void => {};
  #givesLasting = false;

  constructor() {
    this.oauth.clients.set(CLIENT.id, { secret: CLIENT.secret });
    const identity = Buffer.from(JSON.stringify({ email: this.account.address })).toString('base64url');
    this.oauth.more = { id_token: `e30.${identity}.c2ln` };
  }

  /** The person on Google's page. Answers where their browser is led. */
  press(page: string, does?: OnPage): string {
    const asked = new URL(page).searchParams;
    // Google gives a lasting key once, and again only to who asks for it in these words.
    this.#givesLasting = asked.get('access_type') === 'offline' && asked.get('prompt') === 'consent';
    return this.oauth.press(page, does);
  }

  async serve(context: Pick<TestContext, 'after'>): Promise<this> {
    const handlers = new Map(
      GOOGLE_SERVICES.map((service) => {
        const handler = createMcpHandler(() => this.#server(service), { logger: {}, keepAliveMs: 0 });
        context.after(() => handler.close());
        return [pathOf(service), { service, handler }] as const;
      }),
    );
    const { origin, cutLines } = await servedFetch(context, async (request) => {
      const { pathname } = new URL(request.url);
      const server = handlers.get(pathname);
      if (server === undefined)
        return (await this.#signIn(request, pathname)) ?? new Response(null, { status: 404 });
      if (!this.oauth.keyOf(request)) return new Response(null, { status: 401 });
      return (await this.#refused(server.service, request)) ?? server.handler.fetch(request);
    });
    this.cutLines = cutLines;
    this.endpoints = {
      issuer: origin,
      consent: `${origin}/authorize`,
      keys: `${origin}/token`,
      revocation: `${origin}/revoke`,
      services: noServices((service) => `${origin}${pathOf(service)}`),
    };
    return this;
  }

  async #signIn(request: Request, pathname: string): Promise<Response | undefined> {
    if (pathname === '/revoke') {
      const key = this.oauth.keys.get(new URLSearchParams(await request.clone().text()).get('token') ?? '');
      const answer = await this.oauth.answer(request);
      // Google ends all that the person allowed the client, whichever key names it.
      for (const [value, { client }] of this.oauth.keys)
        if (client === key?.client) this.oauth.keys.delete(value);
      return answer;
    }
    const answer = await this.oauth.answer(request);
    if (pathname !== '/token' || !answer?.ok || this.#givesLasting) return answer;
    const { refresh_token: _, ...keys } = z.looseObject({}).parse(await answer.json());
    return Response.json(keys);
  }

  /** What stands in front of a service's server says before it hears a call. */
  async #refused(service: GoogleService, request: Request): Promise<Response | undefined> {
    if (request.method !== 'POST' || (this.forAgents && !this.off.has(service))) return undefined;
    const { id, method } = requestSchema.parse(await request.clone().json());
    if (method !== 'tools/call') return undefined;
    const page = `https://console.developers.google.com/apis/api/${service}mcp.googleapis.com/overview?project=1234567890`;
    const text = this.off.has(service)
      ? `The API has not been used in project 1234567890 before or it is disabled. Enable it by visiting ${page} then retry.`
      : 'This OAuth client is not marked for use by agents.';
    const result = { resultType: 'complete', content: [{ type: 'text', text }], isError: true };
    return Response.json({ jsonrpc: '2.0', id, result }, { status: 403 });
  }

  #server(service: GoogleService): McpServer {
    const server = new McpServer({ name: service, version: '1' }, { capabilities: { tools: {} } });
    for (const { name, input: inputSchema, run } of googleTools(this.account)[service]) {
      if (this.without.has(name)) continue;
      server.registerTool(name, { inputSchema }, async (input, { mcpReq }) => {
        const question = this.asks.get(name)?.(input);
        if (question !== undefined && mcpReq.inputResponses?.confirm === undefined) return asked(question);
        this.calls.push({ tool: name, input });
        await this.during(name);
        return answered(() => run(input));
      });
    }
    return server;
  }
}

const pathOf = (service: GoogleService): string => `/${service}/mcp/v1`;
const requestSchema = z.object({ id: z.unknown().optional(), method: z.string() });

function noServices(address: (service: GoogleService) => string = () => ''): GoogleEndpoints['services'] {
  const [gmail, calendar, drive, docs, sheets] = GOOGLE_SERVICES;
  return {
    gmail: address(gmail),
    calendar: address(calendar),
    drive: address(drive),
    docs: address(docs),
    sheets: address(sheets),
  };
}

function asked(message: string): InputRequiredResult {
  const requestedSchema = { type: 'object', properties: { confirmed: { type: 'boolean' } } } as const;
  return inputRequired({ inputRequests: { confirm: inputRequired.elicit({ message, requestedSchema }) } });
}

function answered(run: () => Record<string, unknown>): CallToolResult {
  try {
    const answer = run();
    return { content: [{ type: 'text', text: JSON.stringify(answer) }], structuredContent: answer };
  } catch (error) {
    return {
      content: [{ type: 'text', text: String(error instanceof Error ? error.message : error) }],
      isError: true,
    };
  }
}
