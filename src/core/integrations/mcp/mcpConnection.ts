import type {
  CallToolResult,
  Client,
  ElicitResult,
  InputRequiredResult,
  McpSubscription,
  PriorDiscovery,
  Tool,
  Transport,
} from '@modelcontextprotocol/client';
import type { CheckedFetch } from '../../common/checkedFetch.ts';
import { orAborted } from '../../common/orAborted.ts';
import { settledWithin } from '../../common/settledWithin.ts';
import type { IntegrationConfirming } from '../integrationAsk.ts';
import { IntegrationOutcomeUnknown } from '../integrationBinding.ts';
import { mcpLibrary } from '../signIn/mcpLibrary.ts';
import { McpError, mcpFailure } from './mcpFailure.ts';
import { withShortLists } from './mcpListLimit.ts';
import {
  agreedTo,
  confirmingOf,
  isSameQuestion,
  type McpQuestion,
  questionIn,
  yesTo,
} from './mcpQuestion.ts';

/** What a tool answered, or asks of the captain before it does anything. */
export type McpToolAnswer =
  | { readonly text: string; readonly isError: boolean; readonly data?: unknown }
  | { readonly confirming: IntegrationConfirming };

export interface McpCall {
  readonly tool: string;
  readonly input: Readonly<Record<string, unknown>>;
  /** It changes nothing, so a call that got no answer can simply be made again. */
  readonly reads: boolean;
  /** The question that the captain said yes to. It answers the server's own only where that reads the same. */
  readonly confirmed?: IntegrationConfirming | undefined;
  readonly signal?: AbortSignal | undefined;
}

export interface McpConnection {
  readonly isModern: boolean;
  tools(): Promise<readonly Tool[]>;
  /** The resources whose changes the server tells of. */
  resources(): Promise<readonly string[]>;
  /**
   * Sends a call once. Throws `IntegrationOutcomeUnknown` when a change left and nobody can know what became of it, and
   * `McpError` for every other failure.
   */
  call(call: McpCall): Promise<McpToolAnswer>;
  /** Hears of changed resources. `ended` settles when the server no longer tells of them. */
  listen(uris: readonly string[]): Promise<{ readonly ended: Promise<unknown> }>;
  close(): Promise<void>;
}

export interface McpHearing {
  readonly resourceChanged?: (uri: string) => void;
  readonly toolsChanged?: () => void;
  /** The connection is gone, whoever ended it. */
  readonly closed?: () => void;
  /** A stream of it broke, and may come back by itself. */
  readonly troubled?: () => void;
}

export interface McpAddress {
  readonly url: string;
  readonly fetch: CheckedFetch;
  readonly headers?: Readonly<Record<string, string>>;
  /** Where the server wants a sign-in. */
  readonly signIn?: {
    /** The current access key, asked for before every request. */
    readonly key: () => Promise<string | undefined>;
    /** The server takes it no more: settles once there is a new one, and the request is made again. Throws when there is none. */
    readonly renew: (refused: Response) => Promise<void>;
  };
  readonly signal?: AbortSignal | undefined;
}

/** How long a tool may be silent, and how long it may take in all. */
const CALL_SILENCE_MS = 5 * 60_000;
const CALL_LIMIT_MS = 60 * 60_000;
const REACH_LIMIT_MS = 30_000;
const CLOSE_LIMIT_MS = 2_000;
/** The client tells of that in words alone. */
const STREAM_BROKE = /SSE (?:stream|error)|reconnect/i;
/** Servers say for how long their lists hold, and change them all the same. */
const ASKED_ANEW = { cacheMode: 'refresh' } as const;
/** How often a server may ask back within one call. */
const MOST_ROUNDS = 8;

/** Connects to a server at an address, of whichever revision. */
export async function connectMcpAddress(
  address: McpAddress,
  hearing: McpHearing = {},
): Promise<McpConnection> {
  try {
    return await connectByRequests(address, hearing);
  } catch (error) {
    const takesNone = error instanceof McpError && (error.status === 404 || error.status === 405);
    if (!takesNone) throw error;
    // The first servers answer on one stream alone. Where this isn't one either, the first refusal says more.
    return connectByStream(address, hearing).catch((second: unknown) => {
      throw second instanceof McpError && second.kind === 'sign-in' ? second : error;
    });
  }
}

async function connectByRequests(address: McpAddress, hearing: McpHearing): Promise<McpConnection> {
  const { StreamableHTTPClientTransport } = await mcpLibrary();
  const transport = new StreamableHTTPClientTransport(new URL(address.url), {
    ...transportOptions(address),
    onInsufficientScope: 'throw',
  });
  const troubled = Promise.withResolvers<void>();
  const connection = await connectMcp(transport, {
    hearing: { ...hearing, troubled: troubled.resolve },
    limitMs: REACH_LIMIT_MS,
    signal: address.signal,
  });
  return {
    ...connection,
    listen: async (uris) => {
      const heard = await connection.listen(uris);
      // An older server tells on a stream of its own, whose end nobody hears of.
      return connection.isModern ? heard : { ended: troubled.promise };
    },
    close: async () => {
      // Older servers keep a session until they hear this.
      const told = transport.sessionId ? transport.terminateSession().catch(() => {}) : undefined;
      if (told) await settledWithin(told, CLOSE_LIMIT_MS);
      await connection.close();
    },
  };
}

/** Answers come on the one stream, so once that breaks, what still waits for one gets none. */
async function connectByStream(address: McpAddress, hearing: McpHearing): Promise<McpConnection> {
  const { SSEClientTransport } = await mcpLibrary();
  const transport = new SSEClientTransport(new URL(address.url), transportOptions(address));
  return connectMcp(transport, {
    hearing: { ...hearing, troubled: () => void transport.close() },
    limitMs: REACH_LIMIT_MS,
    prior: { kind: 'legacy' },
    signal: address.signal,
  });
}

function transportOptions({ fetch, headers = {}, signIn }: McpAddress) {
  return {
    ...{ fetch: withShortLists(fetch), requestInit: { headers } },
    ...(signIn && {
      authProvider: {
        token: signIn.key,
        onUnauthorized: ({ response }: { readonly response: Response }) => signIn.renew(response),
      },
    }),
  };
}

/** Connects over a transport that nobody uses yet, and finds out which revision the server speaks unless that is known. */
export async function connectMcp(
  transport: Transport,
  {
    hearing = {},
    limitMs,
    prior,
    signal,
  }: {
    readonly hearing?: McpHearing;
    /** How long the server may take to answer at first. */
    readonly limitMs: number;
    readonly prior?: PriorDiscovery | undefined;
    readonly signal?: AbortSignal | undefined;
  },
): Promise<McpConnection> {
  const { Client } = await mcpLibrary();
  const client = new Client(
    { name: 'Ambrovex', version: '1' },
    {
      versionNegotiation: { mode: 'auto', probe: { timeoutMs: REACH_LIMIT_MS } },
      capabilities: { elicitation: { form: {} } },
      inputRequired: { autoFulfill: false },
      // What others wrote is judged in a thread of its own, or not at all.
      jsonSchemaValidator: {
        getValidator: () => (input) => ({ valid: true, data: Object(input), errorMessage: undefined }),
      },
      // It would quote what servers say.
      logger: {},
    },
  );
  const legacyCalls = new Set<LegacyCall>();
  client.setRequestHandler('elicitation/create', ({ params }) => answerOlder(legacyCalls, params));
  client.setNotificationHandler('notifications/resources/updated', ({ params }) =>
    hearing.resourceChanged?.(params.uri),
  );
  client.setNotificationHandler('notifications/tools/list_changed', () => hearing.toolsChanged?.());
  client.onclose = () => hearing.closed?.();
  client.onerror = ({ message }) => {
    if (STREAM_BROKE.test(message)) hearing.troubled?.();
  };
  try {
    const connected = client.connect(transport, { timeout: limitMs, ...(prior && { prior }) });
    await orAborted(connected, signal);
  } catch (error) {
    // Until it is connected, the client doesn't know the transport.
    void client.close().catch(() => {});
    void transport.close().catch(() => {});
    throw await mcpFailure(error);
  }
  const isModern = client.getProtocolEra() === 'modern';
  return {
    isModern,
    tools: async () => (await heard(client.listTools(undefined, ASKED_ANEW))).tools,
    resources: async () => {
      if (!client.getServerCapabilities()?.resources?.subscribe) return [];
      return (await heard(client.listResources(undefined, ASKED_ANEW))).resources.map(({ uri }) => uri);
    },
    call: (call) => (isModern ? callModern(client, call) : callOlder(client, call, legacyCalls)),
    listen: async (uris) => {
      if (isModern) return listenModern(client, uris);
      for (const uri of uris) await heard(client.subscribeResource({ uri }));
      return { ended: new Promise(() => {}) };
    },
    close: () => client.close(),
  };
}

async function listenModern(
  client: Client,
  uris: readonly string[],
): Promise<{ readonly ended: Promise<unknown> }> {
  const stream: McpSubscription = await heard(client.listen({ resourceSubscriptions: [...uris] }));
  return { ended: stream.closed };
}

/** Servers of the newer revision answer a call with their question, and forget it: the same call brings the captain's answer. */
async function callModern(client: Client, call: McpCall): Promise<McpToolAnswer> {
  const args = JSON.stringify(call.input);
  const agreed = agreedTo(call.confirmed, call.tool, args);
  let more: Pick<InputRequiredResult, 'requestState'> & { inputResponses?: Record<string, ElicitResult> } =
    {};
  for (let round = 0; round < MOST_ROUNDS; round += 1) {
    const result: CallToolResult | InputRequiredResult = await sent(client, call, more);
    if (!asksBack(result)) return answerIn(result);
    const { inputRequests = {}, requestState } = result;
    const inputResponses: Record<string, ElicitResult> = {};
    for (const [key, asked] of Object.entries(inputRequests)) {
      const question = asked.method === 'elicitation/create' ? questionIn(key, asked.params) : undefined;
      if (question === undefined) return { text: CANT_ANSWER, isError: true };
      const isAgreed = agreed.some((one) => isSameQuestion(one, question));
      if (!isAgreed) return { confirming: confirmingOf(question, { tool: call.tool, args }, agreed) };
      inputResponses[key] = yesTo(question);
    }
    more = { inputResponses, ...(requestState !== undefined && { requestState }) };
  }
  return { text: CANT_ANSWER, isError: true };
}

const CANT_ANSWER =
  'The server asks for more than a yes before it acts, which only its own app can give. Nothing was done.';

interface LegacyCall {
  readonly agreed: readonly McpQuestion[];
  /** What the server asked, and was told to leave for now. */
  asked?: McpQuestion;
}

/** Older servers ask while the call runs. They are told to leave it, and the call is made anew once the captain has agreed. */
async function callOlder(client: Client, call: McpCall, running: Set<LegacyCall>): Promise<McpToolAnswer> {
  const args = JSON.stringify(call.input);
  const own: LegacyCall = { agreed: agreedTo(call.confirmed, call.tool, args) };
  running.add(own);
  try {
    const result = await sent(client, call, {});
    if (own.asked) return { confirming: confirmingOf(own.asked, { tool: call.tool, args }, own.agreed) };
    return answerIn(result);
  } finally {
    running.delete(own);
  }
}

/** Nothing says whose question it is, so it is put to the captain only where one call runs. */
function answerOlder(running: ReadonlySet<LegacyCall>, params: unknown): ElicitResult {
  const [own, ...others] = running;
  const question = questionIn('', params);
  if (own === undefined || others.length > 0 || question === undefined) return { action: 'cancel' };
  if (own.agreed.some((one) => isSameQuestion(one, question))) return yesTo(question);
  own.asked ??= question;
  return { action: 'cancel' };
}

async function sent(
  client: Client,
  { tool, input, reads, signal }: McpCall,
  more: object,
): Promise<CallToolResult> {
  signal?.throwIfAborted();
  try {
    return await client.callTool(
      { name: tool, arguments: { ...input }, ...more },
      {
        ...{ allowInputRequired: true, timeout: CALL_SILENCE_MS, maxTotalTimeout: CALL_LIMIT_MS },
        ...{ onprogress: () => {}, resetTimeoutOnProgress: true },
        ...(signal && { signal }),
      },
    );
  } catch (error) {
    const failure = await mcpFailure(error);
    if (failure.mayHaveRun && !reads) throw new IntegrationOutcomeUnknown(failure.message);
    throw failure;
  }
}

async function heard<Result>(answer: Promise<Result>): Promise<Result> {
  try {
    return await answer;
  } catch (error) {
    throw await mcpFailure(error);
  }
}

function asksBack(result: object): result is InputRequiredResult {
  return 'resultType' in result && result.resultType === 'input_required';
}

function answerIn({ content, structuredContent, isError }: CallToolResult): McpToolAnswer {
  const texts = content.map((part) => {
    if (part.type === 'text') return part.text;
    if (part.type === 'resource' && 'text' in part.resource) return part.resource.text;
    if (part.type === 'resource') return `[${part.resource.uri}]`;
    if (part.type === 'resource_link') return `[${part.name}: ${part.uri}]`;
    return `[${part.type}, ${part.mimeType}]`;
  });
  const text =
    texts.length > 0 || structuredContent === undefined
      ? texts.join('\n\n')
      : JSON.stringify(structuredContent);
  return {
    text,
    isError: isError === true,
    ...(structuredContent !== undefined && { data: structuredContent }),
  };
}
