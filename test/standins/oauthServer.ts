import { createHash, randomUUID } from 'node:crypto';
import { z } from 'zod';
import type { FetchAnswerer } from './servedFetch.ts';

interface OAuthClient {
  readonly secret?: string;
  /** Registered ones; without any, every port of this computer will do, as for installed apps. */
  readonly returns?: readonly string[];
}

interface Grant {
  readonly client: string;
  readonly scope: string;
  readonly returnsTo: string;
  readonly challenge: string;
}

interface IssuedKey {
  readonly kind: 'access' | 'lasting';
  readonly client: string;
  readonly scope: string;
  /** The sign-in that it belongs to. */
  readonly grant: string;
}

/** What the person does on the server's page. */
export type OnPage = 'approve' | 'decline' | 'wrong state';

/**
 * A server that people sign in at, strict about what the protocol asks: registered clients, their way back, PKCE, codes and
 * lasting keys that work once or until revoked. A test changes what it says, and sees what it was sent.
 */
export class OAuthServer {
  readonly clients = new Map<string, OAuthClient>();
  /** The keys that work now. */
  readonly keys = new Map<string, IssuedKey>();
  /** What arrived, such as "POST /token". */
  readonly heard: string[] = [];
  readonly revoked: string[] = [];
  /** Takes the place of an answer, by its path. */
  readonly instead = new Map<string, FetchAnswerer>();
  /** Added to every answer that brings keys. */
  more: Readonly<Record<string, unknown>> = {};
  /** What the person lets the app do, of what it asks for. */
  allows = (scope: string): string => scope;
  /** What its documents say. */
  says = (own: Readonly<Record<string, unknown>>): object => own;
  /** A renewal answers a new lasting key, and the old one works no longer. */
  renewsLasting = false;
  accessSeconds = 3600;
  readonly #grants = new Map<string, Grant>();

  /** Answers what belongs to signing in; nothing for any other path. */
  async answer(request: Request): Promise<Response | undefined> {
    const url = new URL(request.url);
    const { pathname, origin } = url;
    if (pathname.startsWith('/.well-known/') || PATHS.has(pathname)) {
      this.heard.push(`${request.method} ${pathname}`);
    }
    const other = this.instead.get(pathname);
    if (other) return other(request);
    if (pathname.startsWith('/.well-known/oauth-protected-resource')) {
      const resource = `${origin}${pathname.slice('/.well-known/oauth-protected-resource'.length) || '/'}`;
      return Response.json({ resource, authorization_servers: [origin] });
    }
    switch (pathname) {
      case '/.well-known/oauth-authorization-server':
        return Response.json(this.says(documentsOf(origin)));
      case '/register':
        return this.#register(registrationSchema.parse(await request.json()));
      case '/authorize':
        return new Response('Sign in?', { headers: { 'content-type': 'text/html' } });
      case '/token':
        return this.#token(request.headers, new URLSearchParams(await request.text()));
      case '/revoke':
        return this.#revoke(new URLSearchParams(await request.text()));
      default:
        return pathname.startsWith('/.well-known/') ? new Response(null, { status: 404 }) : undefined;
    }
  }

  /** The person on the page that the app opened. Answers where their browser is led then. */
  press(page: string, does: OnPage = 'approve'): string {
    const asked = new URL(page).searchParams;
    const [client = '', returnsTo = ''] = [asked.get('client_id') ?? '', asked.get('redirect_uri') ?? ''];
    const known = this.clients.get(client);
    const challenge = asked.get('code_challenge');
    const isSound = asked.get('response_type') === 'code' && asked.get('code_challenge_method') === 'S256';
    if (!known || !isSound || !challenge) throw new Error(`The page can't be used: ${page}`);
    if (known.returns && !known.returns.includes(returnsTo)) throw new Error(`Not registered: ${returnsTo}`);
    const back = new URL(returnsTo);
    const state = does === 'wrong state' ? 'guessed' : asked.get('state');
    if (state !== null) back.searchParams.set('state', state);
    if (does === 'decline') back.searchParams.set('error', 'access_denied');
    else {
      const code = randomUUID();
      this.#grants.set(code, { client, returnsTo, challenge, scope: this.allows(asked.get('scope') ?? '') });
      back.searchParams.set('code', code);
    }
    return back.href;
  }

  /** Whose key a request brings. */
  keyOf(request: Request): IssuedKey | undefined {
    const key = this.keys.get((request.headers.get('authorization') ?? '').replace(/^Bearer /, ''));
    return key?.kind === 'access' ? key : undefined;
  }

  #register({ redirect_uris: returns }: z.infer<typeof registrationSchema>): Response {
    const id = randomUUID();
    this.clients.set(id, { returns });
    const registered = { client_id: id, redirect_uris: returns, token_endpoint_auth_method: 'none' };
    return Response.json(registered, { status: 201 });
  }

  #token(headers: Headers, form: URLSearchParams): Response {
    const client = this.#client(headers, form);
    if (client === undefined) return refusal('invalid_client', 401);
    if (form.get('grant_type') === 'refresh_token') {
      const used = form.get('refresh_token') ?? '';
      const key = this.keys.get(used);
      if (key?.kind !== 'lasting' || key.client !== client) return refusal('invalid_grant');
      if (this.renewsLasting) this.keys.delete(used);
      return this.#issue(key, this.renewsLasting);
    }
    const code = form.get('code') ?? '';
    const grant = this.#grants.get(code);
    this.#grants.delete(code);
    const proof = createHash('sha256')
      .update(form.get('code_verifier') ?? '')
      .digest('base64url');
    const isSound = grant?.client === client && grant.challenge === proof;
    if (!isSound || grant.returnsTo !== form.get('redirect_uri')) return refusal('invalid_grant');
    return this.#issue({ client, scope: grant.scope, grant: code }, true);
  }

  #client(headers: Headers, form: URLSearchParams): string | undefined {
    const basic = /^Basic (.+)$/.exec(headers.get('authorization') ?? '')?.[1];
    const [id = '', secret] = basic
      ? Buffer.from(basic, 'base64').toString().split(':').map(decodeURIComponent)
      : [form.get('client_id') ?? '', form.get('client_secret') ?? undefined];
    const known = this.clients.get(id);
    return known && known.secret === secret ? id : undefined;
  }

  #issue({ client, scope, grant }: Omit<IssuedKey, 'kind'>, withLasting: boolean): Response {
    const [access, lasting] = [`access-${randomUUID()}`, `lasting-${randomUUID()}`];
    this.keys.set(access, { kind: 'access', client, scope, grant });
    if (withLasting) this.keys.set(lasting, { kind: 'lasting', client, scope, grant });
    return Response.json({
      ...{ access_token: access, token_type: 'Bearer', expires_in: this.accessSeconds, scope },
      ...(withLasting && { refresh_token: lasting }),
      ...this.more,
    });
  }

  /** Ends the key. Revoking a lasting one ends the whole sign-in. */
  #revoke(form: URLSearchParams): Response {
    const token = form.get('token') ?? '';
    const key = this.keys.get(token);
    this.revoked.push(token);
    for (const [value, { grant }] of this.keys) {
      if (value === token || (key?.kind === 'lasting' && grant === key.grant)) this.keys.delete(value);
    }
    return new Response(null, { status: 200 });
  }
}

const registrationSchema = z.object({ redirect_uris: z.array(z.url()) });
const PATHS: ReadonlySet<string> = new Set(['/register', '/authorize', '/token', '/revoke']);

function documentsOf(origin: string) {
  return {
    issuer: origin,
    authorization_endpoint: `${origin}/authorize`,
    token_endpoint: `${origin}/token`,
    registration_endpoint: `${origin}/register`,
    revocation_endpoint: `${origin}/revoke`,
    response_types_supported: ['code'],
    code_challenge_methods_supported: ['S256'],
    token_endpoint_auth_methods_supported: ['none', 'client_secret_post', 'client_secret_basic'],
  };
}

function refusal(error: string, status = 400): Response {
  return Response.json({ error }, { status });
}
