import type {
  AuthorizationServerMetadata,
  OAuthClientInformationMixed,
  OAuthTokens,
} from '@modelcontextprotocol/client';
import { isRecord } from '../../../shared/common/isRecord.ts';
import type { CheckedFetch } from '../../common/checkedFetch.ts';
import { mcpLibrary } from './mcpLibrary.ts';

/** Where people sign in, and as whom the app asks there. */
export interface SignInServer {
  readonly url: string;
  readonly endpoints: AuthorizationServerMetadata & { readonly revocation_endpoint?: string | undefined };
  /** The app as the server knows it; a secret is sent in the way that the server takes. */
  readonly client: OAuthClientInformationMixed;
  /** What the keys are for, where the server asks that. */
  readonly resource?: string;
}

/** What a sign-in gives. */
export interface SignInKeys {
  readonly access: string;
  /** How long the access key works from now on, where the server says it. */
  readonly accessMs?: number;
  /** Brings further access keys. A renewal that answers none leaves the kept one as it is. */
  readonly lasting?: string;
  /** What the keys allow, where the server says it. */
  readonly scopes?: readonly string[];
  /** The server's whole answer, for what only one of them says. */
  readonly said: Readonly<Record<string, unknown>>;
}

/** The server gives no keys for this, now or later. */
export class SignInRefusedError extends Error {
  override readonly name = 'SignInRefusedError';
  /** In the protocol's own terms, such as "invalid_grant". */
  readonly code: string;

  constructor(code: string) {
    super(`The sign-in was refused: ${code}.`);
    this.code = code;
  }
}

/** Refusals that pass. */
const PASSING: ReadonlySet<string> = new Set([
  'server_error',
  'temporarily_unavailable',
  'too_many_requests',
]);
/** How long a server may take to forget a key. */
const REVOKE_LIMIT_MS = 10_000;

/** Trades the code that came back with the browser. Throws `SignInRefusedError` when the server gives nothing for it. */
export async function tradeCode(
  server: SignInServer,
  {
    code,
    issuer,
    proof,
    returnsTo,
  }: {
    readonly code: string;
    readonly issuer?: string | undefined;
    readonly proof: string;
    readonly returnsTo: string;
  },
  fetch: CheckedFetch,
): Promise<SignInKeys> {
  const { exchangeAuthorization } = await mcpLibrary();
  return keysFrom(fetch, (fetchFn) =>
    exchangeAuthorization(server.url, {
      ...{ metadata: server.endpoints, clientInformation: server.client, fetchFn },
      ...{ authorizationCode: code, codeVerifier: proof, redirectUri: returnsTo },
      ...(issuer !== undefined && { iss: issuer }),
      ...(server.resource !== undefined && { resource: server.resource }),
    }),
  );
}

/** Gets a new access key. Throws `SignInRefusedError` when the lasting one brings none any more. */
export async function renewKeys(
  server: SignInServer,
  lasting: string,
  fetch: CheckedFetch,
): Promise<SignInKeys> {
  const { refreshAuthorization } = await mcpLibrary();
  return keysFrom(fetch, (fetchFn) =>
    refreshAuthorization(server.url, {
      ...{ metadata: server.endpoints, clientInformation: server.client, fetchFn, refreshToken: lasting },
      ...(server.resource !== undefined && { resource: server.resource }),
    }),
  );
}

/** Tells the server to forget a key. What comes of that changes nothing here, so it never fails. */
export async function revokeKey(
  { endpoints, client }: Pick<SignInServer, 'endpoints'> & Partial<Pick<SignInServer, 'client'>>,
  key: string,
  fetch: CheckedFetch,
): Promise<void> {
  const { revocation_endpoint: endpoint } = endpoints;
  if (typeof endpoint !== 'string') return;
  try {
    const body = new URLSearchParams({ token: key });
    const headers = client ? await presentedAs(client, endpoints, body) : {};
    const signal = AbortSignal.timeout(REVOKE_LIMIT_MS);
    const answer = await fetch(endpoint, { method: 'POST', headers, body, signal });
    await answer.body?.cancel();
  } catch {
    // The sign-in is forgotten here all the same.
  }
}

/** Says in the form who asks, or answers the header that does. */
async function presentedAs(
  client: SignInServer['client'],
  endpoints: SignInServer['endpoints'],
  form: URLSearchParams,
): Promise<Record<string, string>> {
  const { selectClientAuthMethod } = await mcpLibrary();
  const { client_id: id, client_secret: secret } = client;
  const taken = endpoints.token_endpoint_auth_methods_supported ?? [];
  if (secret !== undefined && selectClientAuthMethod(client, taken) === 'client_secret_basic') {
    return { authorization: `Basic ${Buffer.from(`${id}:${secret}`).toString('base64')}` };
  }
  form.set('client_id', id);
  if (secret !== undefined) form.set('client_secret', secret);
  return {};
}

/** Nothing of what the server said gets into an error: it may quote a key. */
async function keysFrom(
  fetch: CheckedFetch,
  ask: (fetchFn: CheckedFetch) => Promise<OAuthTokens>,
): Promise<SignInKeys> {
  const { OAuthError } = await mcpLibrary();
  let said: Readonly<Record<string, unknown>> = {};
  const heard: CheckedFetch = async (address, init) => {
    const answer = await fetch(address, init);
    const body: unknown = await answer
      .clone()
      .json()
      .catch(() => undefined);
    if (isRecord(body)) said = body;
    return answer;
  };
  try {
    const { access_token: access, expires_in: seconds, scope } = await ask(heard);
    const { refresh_token: lasting } = said;
    return {
      access,
      said,
      ...(seconds !== undefined && { accessMs: seconds * 1000 }),
      ...(typeof lasting === 'string' && { lasting }),
      ...(scope !== undefined && { scopes: scope.split(' ').filter(Boolean) }),
    };
  } catch (error) {
    if (error instanceof OAuthError && !PASSING.has(error.code)) throw new SignInRefusedError(error.code);
    if (error instanceof TypeError) throw error;
    throw new Error('The sign-in server gave no usable answer.');
  }
}
