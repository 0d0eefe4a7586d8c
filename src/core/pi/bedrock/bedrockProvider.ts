/*
 * Puts together the provider object through which the runtime signs one Bedrock account in, reads
 * its stored credential and streams its answers. The stock Claude models are loaded once, and then
 * serve the sign-in, the full list and the filter alike. What a sign-in found out travels in the
 * credential's key and `env`: `resolve` unpacks it, and each request's access is worked out again
 * from the key and `env` that come with it. No client is kept between requests, and
 * `profileSigned` hears from the sign-in as well as from later turns.
 */
import type { Provider } from '@earendil-works/pi-ai';
import { BEDROCK_PROVIDER_ID, providerOf } from '../../../shared/providers.ts';
import type { ChildEnvironment } from '../../processes/hostEnv.ts';
import { runtimeLibrary } from '../runtimeLibrary.ts';
import { signAwsProfileIn } from './awsProfiles.ts';
import { bedrockAccess, bedrockEnv, bedrockModels, storedBedrockAccess } from './bedrockAccess.ts';
import { answeringBedrockModels } from './bedrockCheck.ts';
import { type BedrockAround, createBedrockClient } from './bedrockClient.ts';
import { BedrockProfileError, refusesBedrockKey } from './bedrockFailure.ts';
import { bedrockNamesIn, claudeModelsOnBedrock } from './bedrockModels.ts';
import { type BedrockSetup, signInToBedrock } from './bedrockSignIn.ts';
import { type BedrockRoad, streamFromBedrock } from './bedrockStream.ts';

export interface BedrockAccountOptions extends BedrockAround {
  readonly setup: () => Promise<BedrockSetup | undefined>;
  /** The environment of the AWS program, and the program itself in a development run. */
  readonly env: () => ChildEnvironment;
  readonly awsCli?: string | undefined;
  /** Hears whether the account's AWS profile could sign. */
  readonly profileSigned?: (isSigned: boolean) => void;
}

/** Amazon Bedrock as one account reaches it: the models that answered at its sign-in, and its own way to sign. */
export async function bedrockAccountProvider(options: BedrockAccountOptions): Promise<Provider> {
  const [library, models] = await Promise.all([runtimeLibrary(), claudeModelsOnBedrock()]);
  const name = providerOf(BEDROCK_PROVIDER_ID)?.name ?? BEDROCK_PROVIDER_ID;
  const stream: Provider['streamSimple'] = (model, context, request = {}) => {
    const access = bedrockAccess(request.apiKey, request.env);
    const road: BedrockRoad = {
      // Called only inside the request's own `fetch`, so that a missing access ends as a failed
      // turn with its words, and not as an exception out of `streamSimple`.
      client() {
        if (access === undefined) throw new Error(`No API key for provider: ${BEDROCK_PROVIDER_ID}`);
        return createBedrockClient(access, options);
      },
      hasKey: access?.key !== undefined,
      region: access?.region,
      settled(failure) {
        // Without a failure `refusesBedrockKey(undefined)` is false, so a finished answer reports
        // the profile as signed. So does a failure that says nothing against the credential: a
        // throttled profile has `needsSignIn` false and reports true.
        const isRefused =
          failure instanceof BedrockProfileError ? failure.needsSignIn : refusesBedrockKey(failure);
        if (access?.profile) options.profileSigned?.(!isRefused);
      },
    };
    return streamFromBedrock(library, road, model, context, request);
  };
  return {
    id: BEDROCK_PROVIDER_ID,
    name,
    auth: {
      apiKey: {
        name,
        login: (interaction) =>
          signInToBedrock(interaction, {
            setup: options.setup,
            resolve: options.resolve,
            async answering(access, signal) {
              const names = bedrockNamesIn(
                access.region,
                models.map(({ id }) => id),
              );
              const client = createBedrockClient(access, options);
              const found = await answeringBedrockModels(client, names, signal);
              // Reached only when the models could be asked; a rejection leaves the report to the
              // sign-in's own handling. An empty list still means that the profile signed.
              if (access.profile) options.profileSigned?.(true);
              return found;
            },
            signProfileIn: (profile, signal) =>
              signAwsProfileIn(profile, { env: options.env(), program: options.awsCli, signal }),
          }),
        async resolve({ credential }) {
          const access = credential && storedBedrockAccess(credential);
          if (access === undefined) return undefined;
          return { auth: { apiKey: access.key ?? '' }, env: bedrockEnv(access), source: 'stored credential' };
        },
      },
    },
    getModels: () => models,
    // Keeps the order of the list given. A credential of another type, or none, leaves the set
    // empty and so offers no model.
    filterModels(all, credential) {
      const checked = new Set(credential?.type === 'api_key' ? bedrockModels(credential.env) : []);
      return all.filter(({ id }) => checked.has(id));
    },
    // Passes on the key, `env` and signal alone: any other option of the full call is dropped,
    // since both ways of streaming share the simple one.
    stream: (model, context, request) =>
      stream(model, context, {
        apiKey: request?.apiKey,
        env: request?.env,
        signal: request?.signal,
      } as Parameters<typeof stream>[2]),
    streamSimple: stream,
  };
}
