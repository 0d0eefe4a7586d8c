import type { ApiKeyCredential, ProviderEnv } from '@earendil-works/pi-ai';
import type { CustomApiMode } from '../../../shared/records/customApi.ts';

/** Where an account's requests go instead of straight to AWS, and the network that this was approved in. */
export const BEDROCK_ADDRESS_ENV = 'AMBROVEX_BEDROCK_ADDRESS';
export const BEDROCK_NETWORK_ENV = 'AMBROVEX_BEDROCK_NETWORK';
/** The models that answered at the sign-in, a line each. */
export const BEDROCK_MODELS_ENV = 'AMBROVEX_BEDROCK_MODELS';

const REGION = /^[a-z]{2,4}(?:-[a-z]+){1,3}-\d{1,2}$/;
const NETWORKS: readonly string[] = ['local', 'private', 'public'] satisfies readonly CustomApiMode[];

export interface BedrockAddress {
  readonly baseUrl: string;
  readonly network: CustomApiMode;
}

/** How an account reaches Bedrock: with a key, with an AWS profile, or with neither where its address signs. */
export interface BedrockAccess {
  readonly region: string;
  readonly key?: string | undefined;
  readonly profile?: string | undefined;
  readonly address?: BedrockAddress | undefined;
}

export function isBedrockRegion(text: string): boolean {
  return REGION.test(text);
}

/** The address of an organization, which takes requests over TLS alone. */
export function bedrockAddressIn(text: string): URL | undefined {
  const url = URL.parse(text);
  const isPlain = url?.protocol === 'https:' && url.username === '' && url.search === '' && url.hash === '';
  return url && isPlain ? url : undefined;
}

/** Nothing where the settings can serve no request as they are: a new sign-in makes them anew. */
export function bedrockAccess(key: string | undefined, env: ProviderEnv = {}): BedrockAccess | undefined {
  const { AWS_REGION: region = '', AWS_PROFILE: profile } = env;
  const { [BEDROCK_ADDRESS_ENV]: baseUrl, [BEDROCK_NETWORK_ENV]: network } = env;
  if (!isBedrockRegion(region)) return undefined;
  const signs = { region, ...(key && { key }), ...(profile && { profile }) };
  if (baseUrl === undefined && network === undefined) return key || profile ? signs : undefined;
  if (!bedrockAddressIn(baseUrl ?? '') || !isNetwork(network)) return undefined;
  return { ...signs, address: { baseUrl: baseUrl ?? '', network } };
}

export function storedBedrockAccess({ key, env }: ApiKeyCredential): BedrockAccess | undefined {
  return bedrockModels(env).length > 0 ? bedrockAccess(key, env) : undefined;
}

export function bedrockModels(env: ProviderEnv = {}): readonly string[] {
  return (env[BEDROCK_MODELS_ENV] ?? '').split('\n').filter((id) => id !== '');
}

/** The settings by which an account's requests find their way. */
export function bedrockEnv({ region, profile, address }: BedrockAccess): ProviderEnv {
  return {
    AWS_REGION: region,
    ...(profile && { AWS_PROFILE: profile }),
    ...(address && { [BEDROCK_ADDRESS_ENV]: address.baseUrl, [BEDROCK_NETWORK_ENV]: address.network }),
  };
}

function isNetwork(text: string | undefined): text is CustomApiMode {
  return text !== undefined && NETWORKS.includes(text);
}
