import type { AuthorizationServerMetadata, OAuthServerInfo } from '@modelcontextprotocol/client';
import { ZodError } from 'zod';
import {
  integrationMcpNoRegistration,
  integrationMcpSignInFar,
  integrationMcpSignInStrange,
  integrationMcpSignInUnfit,
  integrationMcpSignInUnreached,
  integrationMcpSignInUnreadable,
} from '../../../shared/i18n/messages.ts';
import {
  assertReached,
  type CheckedFetch,
  CheckedFetchError,
  checkedFetch,
  type Reach,
} from '../../common/checkedFetch.ts';
import { type Resolver, resolveBySystem } from '../../common/checkedLookup.ts';
import { orAborted } from '../../common/orAborted.ts';
import { randomId } from '../../common/randomId.ts';
import { singleFlight } from '../../common/singleFlight.ts';
import type { AppKeys } from '../../secrets/contract.ts';
import type { OpensSignInPage } from '../integrationSignIns.ts';
import { mcpLibrary } from '../signIn/mcpLibrary.ts';
import { signInOnPage } from '../signIn/signInOnPage.ts';
import {
  renewKeys,
  revokeKey,
  type SignInKeys,
  SignInRefusedError,
  type SignInServer,
} from '../signIn/signInServer.ts';
import type { McpAddress } from './mcpConnection.ts';
import { McpError } from './mcpFailure.ts';
import { forgetKeys, keepKey, readKey, textOf } from './mcpKeys.ts';
import { type McpSavedSignIn, McpSignInStore } from './mcpSignInStore.ts';

export interface McpSignInsHost {
  readonly folder: string;
  readonly keys: AppKeys;
  readonly now: () => number;
  readonly resolve?: Resolver;
}

/** The server that somebody signs in to. */
export interface McpSignInTarget {
  readonly id: string;
  readonly name: string;
  readonly url: string;
  readonly network: Reach;
  /** A part of the address is a key, so nothing that quotes it is saved. */
  readonly isSecretAddress: boolean;
  /** How the server refused whoever came without one. */
  readonly refused: Response | undefined;
}

/** A sign-in that was made and isn't kept yet. */
export interface MadeSignIn {
  readonly server: SignInServer;
  readonly keys: SignInKeys;
}

interface AccessKey {
  readonly value: string;
  readonly until: number;
}

export class McpAddressError extends Error {}

/** A key that ends this soon is renewed before it is used. */
const RENEW_BEFORE_MS = 60_000;
export const SIGN_IN_AGAIN =
  'The server needs a new sign-in, which the captain makes in Settings → Integrations.';

/** The sign-ins to MCP servers: made in the captain's browser, renewed while the server lets that, forgotten on both sides. */
export class McpSignIns {
  readonly #host: McpSignInsHost;
  readonly #store: McpSignInStore;
  readonly #access = new Map<string, AccessKey>();
  /** New lasting keys that Secrets couldn't take yet, by the references of those whose places they take. */
  readonly #unsaved = new Map<string, string>();
  /** Some servers take a lasting key once, so all lines to one share the renewal. */
  readonly #renewed = singleFlight((id: string) => this.#renew(id));

  constructor(host: McpSignInsHost) {
    this.#host = host;
    this.#store = new McpSignInStore(host.folder);
  }

  /** Has the captain sign in, and keeps nothing. Throws in words for them. */
  async make(target: McpSignInTarget, signal: AbortSignal, opens: OpensSignInPage): Promise<MadeSignIn> {
    const { name, url, network, isSecretAddress } = target;
    const fetch = checkedFetch({ reach: network, signal, ...this.#resolves() });
    const found = await orAborted(this.#documents(target, fetch), signal);
    const endpoints = found.authorizationServerMetadata ?? usualEndpoints(found.authorizationServerUrl);
    await orAborted(this.#checkEndpoints(endpoints, network), signal);
    const { extractWWWAuthenticateParams, checkResourceAllowed, resourceUrlFromServerUrl } =
      await mcpLibrary();
    const { resourceMetadata: about } = found;
    const isOwn =
      about === undefined ||
      checkResourceAllowed({
        requestedResource: resourceUrlFromServerUrl(url),
        configuredResource: about.resource,
      });
    // Keys for another server would be handed to this one.
    if (!isOwn) throw new Error(integrationMcpSignInStrange({ name }));
    const { scope } = target.refused ? extractWWWAuthenticateParams(target.refused) : {};
    const asked = scope?.split(' ') ?? about?.scopes_supported ?? [];
    const lasts = asked.length > 0 && endpoints.scopes_supported?.includes('offline_access') === true;
    return signInOnPage({
      ...{ name, opens, signal, fetch },
      scopes: [...new Set([...asked, ...(lasts ? ['offline_access'] : [])])],
      server: async (returnsTo) => ({
        ...{ url: found.authorizationServerUrl, endpoints },
        client: await register(name, { ...found, endpoints }, returnsTo, fetch),
        ...(about && !isSecretAddress && { resource: about.resource }),
      }),
    });
  }

  /** Keeps a sign-in that has proved itself, in the place of the server's earlier one. */
  async keep(
    { id, name, network }: Pick<McpSignInTarget, 'id' | 'name' | 'network'>,
    { server, keys }: MadeSignIn,
    /** Whoever cancels until now gets nothing kept. */
    signal: AbortSignal,
  ): Promise<void> {
    const own = this.#store.read()?.find((one) => one.id === id);
    const before = own && removed(own);
    const kept: string[] = [];
    const keepHere = async (value: string | undefined) => {
      if (value === undefined) return undefined;
      const ref = await keepKey(this.#host.keys, name, value, { keptFor: 'sign-in' });
      kept.push(ref);
      return ref;
    };
    try {
      const key = await keepHere(keys.lasting);
      const clientSecret = await keepHere(server.client.client_secret);
      signal.throwIfAborted();
      const saved = { ...savedForm(id, server, { key, clientSecret }), name, network };
      this.#store.change((all) => [
        ...all.filter((one) => one.id !== id),
        ...(before ? [before] : []),
        saved,
      ]);
    } catch (error) {
      await forgetKeys(this.#host.keys, kept);
      throw error;
    }
    const access = this.#access.get(id)?.value;
    this.#hold(id, keys);
    const reason = `Ambrovex tells ${name} to forget the sign-in you replaced.`;
    if (before) void this.#end(before, { name, network, access, reason }).catch(() => {});
  }

  /** Lets the server forget keys that nobody keeps. */
  async disown({ server, keys }: MadeSignIn, network: Reach): Promise<void> {
    const fetch = checkedFetch({ reach: network, ...this.#resolves() });
    for (const key of [keys.access, keys.lasting]) if (key) await revokeKey(server, key, fetch);
  }

  /** What a connection to the server signs its requests with, if it has a sign-in. */
  for(id: string): NonNullable<McpAddress['signIn']> {
    return {
      key: async () => {
        const held = this.#access.get(id);
        if (held && held.until - RENEW_BEFORE_MS > this.#host.now()) return held.value;
        const isSignedIn = this.#store.read()?.some((one) => one.id === id);
        return isSignedIn ? this.#renewed(id) : undefined;
      },
      renew: async () => {
        await this.#renewed(id);
      },
    };
  }

  /** Ends the sign-in here, tells the server to forget it, and then lets its keys go whatever came of that. */
  async forget(id: string, name: string, network: Reach): Promise<void> {
    const signIn = this.#store.read()?.find((one) => one.id === id);
    const access = this.#access.get(id)?.value;
    this.#access.delete(id);
    if (!signIn) return;
    const left = removed(signIn);
    this.#store.change((all) => [...all.filter((one) => one.id !== id), left]);
    const reason = `Ambrovex tells ${name} to forget the sign-in you removed.`;
    await this.#end(left, { name, network, access, reason });
  }

  /** At launch: forgets the sign-ins whose servers are gone. An earlier build removed them, Secrets was locked, or the app ended. */
  async forgetAllBut(servers: ReadonlySet<string>): Promise<void> {
    for (const { id, name = id, network = 'public' } of this.#store.read() ?? []) {
      if (!servers.has(id)) await this.forget(id, name, network);
    }
  }

  /** Tells the server to forget the keys of a removed sign-in. Secrets does so whatever came of that, and then the record goes. */
  async #end(
    signIn: McpSavedSignIn,
    {
      name,
      network,
      access,
      reason,
    }: {
      readonly name: string;
      readonly network: Reach;
      readonly access: string | undefined;
      readonly reason: string;
    },
  ): Promise<void> {
    const { keys } = this.#host;
    const { key: ref } = signIn;
    const released = ref === undefined ? undefined : await keys.release(ref, name, reason);
    const saved = released?.kind === 'value' ? textOf(released.bytes) : undefined;
    const lasting = ref === undefined ? undefined : (this.#unsaved.get(ref) ?? saved);
    if (ref !== undefined) this.#unsaved.delete(ref);
    try {
      if (signIn.endpoints.revocation_endpoint === undefined) return;
      const server = await this.#serverOf(signIn, name);
      const fetch = checkedFetch({ reach: network, ...this.#resolves() });
      for (const key of [access, lasting]) if (key) await revokeKey(server, key, fetch);
    } finally {
      // While Secrets is locked, the record stays for the next launch.
      const areGone = await forgetKeys(keys, keysOf(signIn));
      if (areGone) this.#store.change((all) => all.filter(({ id }) => id !== signIn.id));
    }
  }

  #resolves(): { readonly resolve?: Resolver } {
    const { resolve } = this.#host;
    return resolve ? { resolve } : {};
  }

  #hold(id: string, { access, accessMs = Number.POSITIVE_INFINITY }: SignInKeys): void {
    this.#access.set(id, { value: access, until: this.#host.now() + accessMs });
  }

  /** Throws a `McpError` alone: whatever asked for the key hasn't left. */
  async #renew(id: string): Promise<string> {
    const { keys } = this.#host;
    const signIn = this.#store.read()?.find((one) => one.id === id);
    this.#access.delete(id);
    if (signIn?.key === undefined) throw new McpError('sign-in', SIGN_IN_AGAIN);
    const { name = id, network = 'public', key: ref } = signIn;
    const released = this.#unsaved.get(ref) ?? (await readKey(keys, ref, name));
    if (released === undefined) {
      throw new McpError('unreachable', 'Secrets can not give out the key of this sign-in now.');
    }
    const server = await this.#serverOf(signIn, name);
    try {
      const fetch = checkedFetch({ reach: network, ...this.#resolves() });
      const renewed = await renewKeys(server, released, fetch);
      if (!this.#holdsKey(id, ref)) {
        await this.disown({ server, keys: renewed }, network);
        throw new McpError('sign-in', SIGN_IN_AGAIN);
      }
      this.#hold(id, renewed);
      await this.#keepNew(signIn, ref, renewed.lasting ?? this.#unsaved.get(ref));
      return renewed.access;
    } catch (error) {
      if (error instanceof McpError) throw error;
      if (error instanceof SignInRefusedError) throw new McpError('sign-in', SIGN_IN_AGAIN);
      throw new McpError('unreachable', 'The sign-in could not be renewed now.');
    }
  }

  /** The server may take the earlier lasting key no longer, so until Secrets has the new one, it stays here. */
  async #keepNew({ id, name = id }: McpSavedSignIn, ref: string, lasting: string | undefined): Promise<void> {
    if (lasting === undefined) return;
    this.#unsaved.set(ref, lasting);
    const kept = await this.#host.keys
      .keepHidden(name, lasting, { keptFor: 'sign-in', replaces: ref })
      .catch(() => undefined);
    if (kept !== undefined) this.#unsaved.delete(ref);
    // The captain may have removed the server meanwhile.
    if (!this.#holdsKey(id, ref)) await this.#host.keys.forgetHidden(ref);
  }

  #holdsKey(id: string, ref: string): boolean {
    return this.#store.read()?.some((one) => one.id === id && one.key === ref) === true;
  }

  async #serverOf(signIn: McpSavedSignIn, name: string): Promise<SignInServer> {
    const { url, endpoints, client, clientSecret, resource } = signIn;
    const secret = clientSecret && (await readKey(this.#host.keys, clientSecret, name));
    return {
      ...{ url, endpoints },
      client: { ...client, ...(secret && { client_secret: secret }) },
      ...(resource !== undefined && { resource }),
    };
  }

  async #documents({ name, url, refused }: McpSignInTarget, fetchFn: CheckedFetch): Promise<OAuthServerInfo> {
    const { discoverOAuthServerInfo, extractWWWAuthenticateParams } = await mcpLibrary();
    const { resourceMetadataUrl } = refused ? extractWWWAuthenticateParams(refused) : {};
    let asked = url;
    try {
      return await discoverOAuthServerInfo(url, {
        fetchFn: (address, init) => {
          asked = String(address);
          return fetchFn(address, init);
        },
        ...(resourceMetadataUrl && { resourceMetadataUrl }),
      });
    } catch (error) {
      if (error instanceof CheckedFetchError && error.failure === 'address') {
        throw new McpAddressError(integrationMcpSignInFar({ address: URL.parse(asked)?.host ?? name }));
      }
      if (error instanceof ZodError) throw new McpAddressError(integrationMcpSignInUnreadable());
      const isUnreached = error instanceof CheckedFetchError;
      throw new Error(
        isUnreached ? integrationMcpSignInUnreached({ name }) : integrationMcpSignInUnfit({ name }),
      );
    }
  }

  /** Before the browser opens: each address that the documents name has to be one that this server may lead to. */
  async #checkEndpoints(endpoints: AuthorizationServerMetadata, network: Reach): Promise<void> {
    const { resolve = resolveBySystem } = this.#host;
    for (const field of ENDPOINTS) {
      const named = Object.hasOwn(endpoints, field) ? Object(endpoints)[field] : undefined;
      if (named === undefined) continue;
      const url = URL.parse(String(named));
      if (url === null) throw new McpAddressError(integrationMcpSignInUnreadable());
      try {
        assertReached(url, network, await resolve(url.hostname.replace(/^\[|\]$/g, '')));
      } catch {
        throw new McpAddressError(integrationMcpSignInFar({ address: url.host }));
      }
    }
  }
}

const ENDPOINTS = [
  'authorization_endpoint',
  'token_endpoint',
  'registration_endpoint',
  'revocation_endpoint',
] as const;

/** Stays on record under an id that no server ever has, until its keys are gone here and there. */
function removed(signIn: McpSavedSignIn): McpSavedSignIn {
  return { ...signIn, id: `removed ${randomId(8)}` };
}

function keysOf({ key, clientSecret }: McpSavedSignIn): readonly string[] {
  return [key, clientSecret].filter((ref) => ref !== undefined);
}

/** Where older servers have them, which publish no documents. */
function usualEndpoints(server: string): AuthorizationServerMetadata {
  const at = (path: string) => new URL(path, server).href;
  return {
    issuer: server,
    authorization_endpoint: at('/authorize'),
    token_endpoint: at('/token'),
    registration_endpoint: at('/register'),
    response_types_supported: ['code'],
  };
}

async function register(
  name: string,
  {
    authorizationServerUrl,
    endpoints,
  }: OAuthServerInfo & { readonly endpoints: AuthorizationServerMetadata },
  returnsTo: string,
  fetchFn: CheckedFetch,
): Promise<SignInServer['client']> {
  const { registerClient } = await mcpLibrary();
  const { token_endpoint_auth_methods_supported: methods = ['none'] } = endpoints;
  try {
    return await registerClient(authorizationServerUrl, {
      ...{ metadata: endpoints, fetchFn },
      clientMetadata: {
        ...{ client_name: 'Ambrovex', redirect_uris: [returnsTo], application_type: 'native' },
        ...{ grant_types: ['authorization_code', 'refresh_token'], response_types: ['code'] },
        token_endpoint_auth_method: methods.includes('none') ? 'none' : (methods[0] ?? 'none'),
      },
    });
  } catch (error) {
    const isUnreached = error instanceof CheckedFetchError && error.failure !== 'redirected';
    throw new Error(
      isUnreached ? integrationMcpSignInUnreached({ name }) : integrationMcpNoRegistration({ name }),
    );
  }
}

function savedForm(
  id: string,
  { url, endpoints, client, resource }: SignInServer,
  { key, clientSecret }: { readonly key: string | undefined; readonly clientSecret: string | undefined },
): McpSavedSignIn {
  const { issuer, authorization_endpoint, token_endpoint, revocation_endpoint, response_types_supported } =
    endpoints;
  const { token_endpoint_auth_methods_supported: methods } = endpoints;
  const method = 'token_endpoint_auth_method' in client ? client.token_endpoint_auth_method : undefined;
  return {
    ...{ id, url },
    endpoints: {
      ...{ issuer, authorization_endpoint, token_endpoint, response_types_supported },
      ...(revocation_endpoint !== undefined && { revocation_endpoint }),
      ...(methods && { token_endpoint_auth_methods_supported: methods }),
    },
    client: {
      client_id: client.client_id,
      ...(method !== undefined && { token_endpoint_auth_method: method }),
    },
    ...(key !== undefined && { key }),
    ...(clientSecret !== undefined && { clientSecret }),
    ...(resource !== undefined && { resource }),
  };
}
