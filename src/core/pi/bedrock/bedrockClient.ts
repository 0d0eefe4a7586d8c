import { Agent } from 'node:https';
import { createSecureContext, getCACertificates, type SecureContext } from 'node:tls';
import { BedrockRuntimeClient, type BedrockRuntimeClientConfig } from '@aws-sdk/client-bedrock-runtime';
import { fromIni } from '@aws-sdk/credential-provider-ini';
import { NodeHttpHandler } from '@smithy/node-http-handler';
import { checkedLookup, type Resolver, resolveBySystem } from '../../common/checkedLookup.ts';
import { assertDestination } from '../customApi/destination.ts';
import type { BedrockAccess, BedrockAddress } from './bedrockAccess.ts';
import { BedrockProfileError } from './bedrockFailure.ts';

const CONNECT_LIMIT_MS = 15_000;
/** How long Bedrock may be silent within an answer. */
const SILENCE_LIMIT_MS = 300_000;

export interface BedrockAround {
  readonly resolve?: Resolver | undefined;
  /** Takes the place of AWS's own address in a development run. */
  readonly standInUrl?: string | undefined;
}

/**
 * A client that signs with what the account has, and with nothing else: whatever the library would look up in the
 * environment is given.
 */
export function createBedrockClient(
  access: BedrockAccess,
  { resolve = resolveBySystem, standInUrl }: BedrockAround = {},
): BedrockRuntimeClient {
  const { region, address } = access;
  return new BedrockRuntimeClient({
    region,
    endpoint: address?.baseUrl ?? standInUrl ?? awsAddress(region),
    // The session asks again by itself.
    maxAttempts: 1,
    retryMode: 'standard',
    defaultsMode: 'standard',
    useFipsEndpoint: false,
    useDualstackEndpoint: false,
    userAgentAppId: 'ambrovex',
    requestHandler: new NodeHttpHandler({
      connectionTimeout: CONNECT_LIMIT_MS,
      socketTimeout: SILENCE_LIMIT_MS,
      ...(address && { httpsAgent: agentTo(address, resolve) }),
    }),
    ...signing(access),
  });
}

function awsAddress(region: string): string {
  return `https://bedrock-runtime.${region}.amazonaws.com${region.startsWith('cn-') ? '.cn' : ''}`;
}

/** A new connection for each request, whose address was looked up and checked for it. */
function agentTo({ baseUrl, network }: BedrockAddress, resolve: Resolver): Agent {
  const host = new URL(baseUrl).hostname.replace(/^\[|\]$/g, '');
  const check = (addresses: readonly string[]) => assertDestination({ mode: network }, addresses);
  return new Agent({
    keepAlive: false,
    lookup: checkedLookup(host, resolve, check),
    secureContext: trustOfThisComputer(),
  });
}

/** What an organization lays on its computers is trusted besides the known authorities. */
function trustOfThisComputer(): SecureContext {
  const authorities = new Set([...getCACertificates('default'), ...getCACertificates('system')]);
  return createSecureContext({ ca: [...authorities] });
}

function signing({ key, profile }: BedrockAccess): Partial<BedrockRuntimeClientConfig> {
  if (key) return { token: { token: key }, authSchemePreference: ['httpBearerAuth'] };
  if (profile) return { credentials: credentialsOf(profile), authSchemePreference: ['sigv4'] };
  const schemeId = 'smithy.api#noAuth';
  return {
    httpAuthSchemeProvider: () => [{ schemeId }],
    httpAuthSchemes: [
      {
        schemeId,
        identityProvider: () => async () => ({}),
        signer: { sign: async (request) => request },
      },
    ],
  } as Partial<BedrockRuntimeClientConfig>;
}

function credentialsOf(profile: string): NonNullable<BedrockRuntimeClientConfig['credentials']> {
  const read = fromIni({ profile, ignoreCache: true });
  return async (...properties) => {
    try {
      return await read(...properties);
    } catch (cause) {
      throw new BedrockProfileError(profile, cause);
    }
  };
}
