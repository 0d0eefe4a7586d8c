/*
 * Leads a person through the questions of a Bedrock sign-in and turns the answers into a
 * credential. Each answer is checked as soon as it is given, and a bad one throws, which ends the
 * sign-in. The answers then become one `BedrockAccess`, which is tried out against the models
 * before anything is returned. So a credential comes out only once at least one model has
 * answered, and the names of those that did are kept in its `env`. Failures of that trial are
 * reworded for the person, with the first error as their cause.
 */
import { isIP } from 'node:net';
import type { ApiKeyCredential, ProviderAuthInteraction } from '@earendil-works/pi-ai';
import {
  bedrockAddressNotFound,
  bedrockAddressRefused,
  bedrockAddressUnfit,
  bedrockAskAddress,
  bedrockAskProfile,
  bedrockAskRegion,
  bedrockAskWay,
  bedrockAskWhere,
  bedrockKeyRefused,
  bedrockNoModel,
  bedrockProfileUnknown,
  bedrockRegionUnfit,
  bedrockSecureConnectionFailed,
  bedrockSignInApprove,
  bedrockSignInApproveLocal,
  bedrockSignInApprovePrivate,
  bedrockSignInByKey,
  bedrockSignInByProfile,
  bedrockSignInNoKey,
  bedrockSignInOrganization,
  bedrockSignInSend,
  bedrockSignInStraightToAws,
  bedrockSuggested,
  bedrockUnreachable,
} from '../../../shared/i18n/messages.ts';
import type { CustomApiMode } from '../../../shared/records/customApi.ts';
import { type Resolver, resolveBySystem } from '../../common/checkedLookup.ts';
import { classifyCustomApiAddresses } from '../customApi/destination.ts';
import { readAwsProfiles } from './awsProfiles.ts';
import {
  BEDROCK_MODELS_ENV,
  type BedrockAccess,
  type BedrockAddress,
  bedrockAddressIn,
  bedrockEnv,
  isBedrockRegion,
} from './bedrockAccess.ts';
import {
  type BedrockConnectionFailure,
  BedrockProfileError,
  bedrockConnectionFailure,
  refusesBedrockKey,
} from './bedrockFailure.ts';

/** What the person's Claude Code on this computer is set up with, which they need not type again. */
export interface BedrockSetup {
  /**
   * These are suggestions only: each is shown with its question, taken when the answer is blank,
   * and checked like a typed one.
   */
  readonly region?: string;
  readonly profile?: string;
  readonly address?: string;
}

export interface BedrockSignInSteps {
  readonly setup: () => Promise<BedrockSetup | undefined>;
  /**
   * Left out, the system's own lookup is used, by the default in `askAddress`.
   */
  readonly resolve?: Resolver | undefined;
  /** The models that answer through this access; rejects when none can be asked. */
  readonly answering: (access: BedrockAccess, signal: AbortSignal) => Promise<readonly string[]>;
  /** Has the person sign an AWS profile in again; false when nothing came of it. */
  readonly signProfileIn: (profile: string, signal: AbortSignal) => Promise<boolean>;
}

type Ask = Pick<ProviderAuthInteraction, 'prompt' | 'signal'>;

/** Asks for a way to Bedrock, and keeps it once models have answered through it. */
export async function signInToBedrock(person: Ask, steps: BedrockSignInSteps): Promise<ApiKeyCredential> {
  // A setup that can't be read costs only the suggestions, not the sign-in.
  const setup = (await steps.setup().catch(() => undefined)) ?? {};
  const way = await person.prompt({
    type: 'select',
    message: bedrockAskWay(),
    options: [
      { id: 'key', label: bedrockSignInByKey() },
      { id: 'profile', label: bedrockSignInByProfile() },
      { id: 'none', label: bedrockSignInNoKey() },
    ],
  });
  const region = await typed(person, bedrockAskRegion(), setup.region);
  if (!isBedrockRegion(region)) throw new Error(bedrockRegionUnfit({ region }));
  const key = way === 'key' ? (await person.prompt({ type: 'secret', message: '' })).trim() : undefined;
  // Without a key or profile there is nothing to sign with for AWS itself, so that way skips the
  // question and goes straight to asking for an address.
  const goesThrough = way === 'none' || (await askWhere(person)) === 'organization';
  const address = goesThrough ? await askAddress(person, setup.address, steps.resolve) : undefined;
  const profile = way === 'profile' ? await askProfile(person, setup.profile) : undefined;
  const access: BedrockAccess = { region, key, profile, address };
  const models = await answeringModels(access, steps, person.signal);
  return {
    type: 'api_key',
    ...(key && { key }),
    env: { ...bedrockEnv(access), [BEDROCK_MODELS_ENV]: models.join('\n') },
  };
}

async function typed(person: Ask, question: string, suggested: string | undefined): Promise<string> {
  const message = suggested ? `${question} ${bedrockSuggested({ value: suggested })}` : question;
  // An answer of blanks counts as none: with `eu-west-1` suggested, two spaces give `eu-west-1`.
  // With no suggestion the empty text goes on to the caller, whose check has to deal with it.
  return (await person.prompt({ type: 'text', message })).trim() || (suggested ?? '');
}

function askWhere(person: Ask): Promise<string> {
  return person.prompt({
    type: 'select',
    message: bedrockAskWhere(),
    options: [
      { id: 'aws', label: bedrockSignInStraightToAws() },
      { id: 'organization', label: bedrockSignInOrganization() },
    ],
  });
}

async function askProfile(person: Ask, suggested: string | undefined): Promise<string> {
  const profile = await typed(person, bedrockAskProfile(), suggested);
  // Looks at own properties only, so that a name such as `constructor` isn't taken for a profile.
  if (!Object.hasOwn(await readAwsProfiles(), profile)) throw new Error(bedrockProfileUnknown({ profile }));
  return profile;
}

async function askAddress(
  person: Ask,
  suggested: string | undefined,
  resolve: Resolver = resolveBySystem,
): Promise<BedrockAddress> {
  const url = bedrockAddressIn(await typed(person, bedrockAskAddress(), suggested));
  if (url === undefined) throw new Error(bedrockAddressUnfit());
  // `hostname` keeps the brackets of an IPv6 address, with which `isIP` wouldn't know it: `[::1]`
  // has to become `::1`. Such a literal address is then classified without a lookup.
  const name = url.hostname.replace(/^\[|\]$/g, '');
  const { host } = url;
  const addresses = isIP(name)
    ? [name]
    : await resolve(name).catch((cause: unknown) => {
        throw new Error(bedrockAddressNotFound({ host }), { cause });
      });
  // Classified before the person is asked, because the kind of network picks the wording of the
  // approval. Without a class there is nothing to approve, and the address is refused.
  const network = classifyCustomApiAddresses(addresses);
  if (network === undefined) throw new Error(bedrockAddressRefused({ host }));
  // Whoever doesn't want that cancels the sign-in.
  await person.prompt({
    type: 'select',
    message: APPROVALS[network]({ host }),
    options: [{ id: 'send', label: bedrockSignInSend() }],
  });
  // `href` ends in a slash even where no path was typed; one is taken off. The network class is
  // kept beside the address that the person approved.
  return { baseUrl: url.href.replace(/\/$/, ''), network };
}

/**
 * Typed over every mode, so that a new one doesn't compile until it has its own approval.
 */
const APPROVALS: Readonly<Record<CustomApiMode, (fills: { readonly host: string }) => string>> = {
  local: bedrockSignInApproveLocal,
  private: bedrockSignInApprovePrivate,
  public: bedrockSignInApprove,
};

async function answeringModels(
  access: BedrockAccess,
  { answering, signProfileIn }: BedrockSignInSteps,
  signal: AbortSignal,
): Promise<readonly string[]> {
  const { region, profile } = access;
  const ask = () => answering(access, signal);
  try {
    // Asks a second time at most, and only after a signed-out profile was signed in again. If that
    // second attempt fails, its error goes to the outer `catch` and starts no further sign-in; if
    // the person's sign-in came to nothing, the first error goes there instead.
    const models = await ask().catch(async (error: unknown) => {
      const isSignedOut = error instanceof BedrockProfileError && error.needsSignIn && profile !== undefined;
      if (isSignedOut && (await signProfileIn(profile, signal))) return ask();
      throw error;
    });
    // An empty list isn't an error of the connection: it falls through to the last line, outside
    // the `try`, so that its message isn't handled as a failure of the request.
    if (models.length > 0) return models;
  } catch (error) {
    // Has to come first: a cancelled sign-in ends with the signal's own reason, and not with words
    // about a key or an unreachable host.
    signal.throwIfAborted();
    if (error instanceof BedrockProfileError) throw error;
    if (refusesBedrockKey(error)) {
      // The profile did sign, but AWS refused what it signed with. The wrapper names the profile,
      // which the words for a refused key wouldn't.
      if (profile !== undefined) throw new BedrockProfileError(profile, error);
      throw new Error(bedrockKeyRefused(), { cause: error });
    }
    const failure = bedrockConnectionFailure(error);
    // What is neither a refusal nor a known fault of the connection goes on unchanged, instead of
    // getting words that may not fit.
    if (failure === undefined) throw error;
    throw new Error(CONNECTION_WORDS[failure]({ host: hostOf(access) }), { cause: error });
  }
  throw new Error(bedrockNoModel({ region }));
}

const CONNECTION_WORDS: Readonly<
  Record<BedrockConnectionFailure, (fills: { readonly host: string }) => string>
> = {
  certificate: bedrockSecureConnectionFailed,
  destination: bedrockAddressRefused,
  'not-found': bedrockAddressNotFound,
  unreachable: bedrockUnreachable,
};

/**
 * Names the host for the error messages only. With an own address, `host` includes a port that was
 * typed, so that the person recognizes it.
 */
function hostOf({ address, region }: BedrockAccess): string {
  return address ? new URL(address.baseUrl).host : `bedrock-runtime.${region}.amazonaws.com`;
}
