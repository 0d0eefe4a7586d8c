import { BITBUCKET_ORG } from '../../../shared/forge/forgeKinds.ts';
import { developmentAddress, type Environment } from '../developmentAddress.ts';

/** Where Bitbucket Cloud's API lives. Only a run from source can be sent elsewhere. */
export function bitbucketApiBaseUrl(packaged: boolean, env: Environment): string {
  return developmentAddress(packaged, env, 'BITBUCKET_API_URL') ?? `https://api.${BITBUCKET_ORG}/2.0`;
}
