import { createHash } from 'node:crypto';
import { existsSync, renameSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { ApiKeyCredential, AuthPrompt, Credential, Provider } from '@earendil-works/pi-ai';
import { isLapsedRefresh } from '../../shared/authFailure.ts';
import { errorWords } from '../../shared/common/errorWords.ts';
import { signInNoConnection } from '../../shared/i18n/messages.ts';
import { BEDROCK_PROVIDER_ID, providerOf } from '../../shared/providers.ts';
import type { CredentialStamp, SignInType } from '../../shared/records/account.ts';
import { orAborted } from '../common/orAborted.ts';
import { redactSecretWords } from '../common/secretWords.ts';
import { storedBedrockAccess } from '../pi/bedrock/bedrockAccess.ts';
import type { BedrockAccountOptions } from '../pi/bedrock/bedrockProvider.ts';
import { CredentialFile } from '../pi/credentialFile.ts';
import { createModelRuntime, type ModelRuntime } from '../pi/modelRuntime.ts';
import type {
  AccountBackend,
  AccountRef,
  CredentialHealth,
  RenewalOutcome,
  RenewReason,
  SignInRequest,
} from './accountBackend.ts';
import type { AccountBinding } from './accountReader.ts';
import { buildAuthInteraction } from './authInteraction.ts';
import { classifyExpiry, REFRESH_TOKEN_LAPSED } from './credentialHealth.ts';

/** How long a provider may take to renew a sign-in. */
const RENEW_LIMIT_MS = 20_000;
/** The name under which sign-in pages know the app. */
const AGENT_NAME = 'ambrovex';
/** What stands in a failure's words where no provider answered. */
const NO_ANSWER = /\bfetch failed\b/;

export interface PiAccountBackendOptions {
  /** The app's file of further providers and of what it overrides in the known ones. */
  readonly modelsPath: string;
  /** Where live model catalogs come from; the runtime's own service unless given. */
  readonly catalogBaseUrl?: string;
  /** Whether the person who signs in sits at this computer, whose browser can lead back to the app. */
  readonly opensHere?: () => boolean;
  /** What a Bedrock account finds on this computer. */
  readonly bedrock?: Omit<BedrockAccountOptions, 'profileSigned'>;
  readonly now?: () => number;
}

/** The accounts that the in-process runtime serves, each signed in through the runtime into a store of its own. */
export class PiAccountBackend implements AccountBackend {
  readonly id = 'pi';
  readonly #options: PiAccountBackendOptions;
  readonly #now: () => number;
  readonly #runtimes = new Map<string, Promise<ModelRuntime>>();
  /** The sign-ins under way, which can go on for a moment after they were stopped. */
  readonly #signIns = new Map<string, Promise<void>>();
  /** Credentials whose renewal has lapsed, by account, as they were last written. */
  readonly #lapsed = new Map<string, string>();
  /** The Bedrock accounts whose AWS profile could not sign the last request. */
  readonly #unsigning = new Set<string>();

  constructor(options: PiAccountBackendOptions) {
    this.#options = options;
    this.#now = options.now ?? Date.now;
  }

  authTypes(providerId: string): readonly SignInType[] {
    return providerOf(providerId)?.signIn ?? [];
  }

  async login(request: SignInRequest): Promise<void> {
    const { accountId, bridge } = request;
    const earlier = this.#signIns.get(accountId) ?? Promise.resolve();
    // Two at once would write into one store.
    const signIn = () => replacingUnreadable(request, () => this.#signIn(request));
    const work = earlier.then(signIn, signIn).finally(() => {
      if (this.#signIns.get(accountId) === work) this.#signIns.delete(accountId);
    });
    this.#signIns.set(accountId, work);
    await orAborted(work, bridge.stopped);
  }

  async logout({ accountId }: AccountRef): Promise<undefined> {
    await this.settled(accountId);
  }

  async health(account: AccountRef): Promise<CredentialHealth> {
    let credential: Credential | undefined;
    try {
      credential = await new CredentialFile(authPathOf(account)).read(account.providerId);
    } catch {
      return { state: 'degraded', reason: 'unknown' };
    }
    if (credential === undefined) {
      return isSetAside(account) ? { state: 'degraded', reason: 'unknown' } : { state: 'unsigned' };
    }
    const stamp = stampOf(account, credential);
    if (credential.type === 'api_key') {
      const ofBedrock = account.providerId === BEDROCK_PROVIDER_ID ? bedrockHealth(credential) : {};
      return { state: 'healthy', authType: 'api_key', stamp, ...ofBedrock };
    }
    if (stamp.written !== undefined && this.#lapsed.get(account.accountId) === stamp.written) {
      return { state: 'needs_reauth', reason: REFRESH_TOKEN_LAPSED, stamp };
    }
    return { state: classifyExpiry(credential.expires, this.#now()), authType: 'oauth', stamp };
  }

  async renew(account: AccountRef, reason: RenewReason): Promise<RenewalOutcome> {
    const { providerId } = account;
    const file = new CredentialFile(authPathOf(account));
    const seen = await file.read(providerId);
    if (seen?.type !== 'oauth') return { outcome: 'unsupported' };
    // A session renewed it since it was read.
    const isDue = reason === 'vendor_rejected' || classifyExpiry(seen.expires, this.#now()) === 'expiring';
    if (!isDue) return { outcome: 'unchanged' };
    const oauth = (await this.#runtimeOf(account)).getProvider(providerId)?.auth.oauth;
    if (oauth === undefined) return { outcome: 'unsupported' };
    try {
      await file.modify(providerId, async (current) => {
        const isRenewed = current?.type !== 'oauth' || current.access !== seen.access;
        return isRenewed ? undefined : oauth.refresh(current, AbortSignal.timeout(RENEW_LIMIT_MS));
      });
    } catch (error) {
      this.#noteLapse(account, error, seen);
      throw error;
    }
    return { outcome: 'renewed' };
  }

  binding({ dir }: AccountRef): AccountBinding {
    return { via: 'pi-runtime', authPath: join(dir, 'auth.json'), modelsPath: join(dir, 'models.json') };
  }

  /** Ends the account's runtime: once this has settled, nothing writes into its store any more. */
  async settled(accountId: string): Promise<void> {
    await this.#signIns.get(accountId)?.catch(() => {});
    const runtime = this.#runtimes.get(accountId);
    this.#runtimes.delete(accountId);
    this.#lapsed.delete(accountId);
    await (await runtime?.catch(() => undefined))?.dispose();
  }

  /** The account's runtime, made when it is first needed; rejects when its store can't be read. */
  async runtimeOf(account: AccountRef): Promise<ModelRuntime> {
    await new CredentialFile(authPathOf(account)).read(account.providerId);
    return this.#runtimeOf(account);
  }

  /** Whether a Bedrock account's AWS profile can't be used now, as the last request showed. */
  isProfileUnavailable(accountId: string): boolean {
    return this.#unsigning.has(accountId);
  }

  /** The runtimes made so far. */
  async runtimes(): Promise<readonly ModelRuntime[]> {
    const made = await Promise.allSettled(this.#runtimes.values());
    return made.flatMap((runtime) => (runtime.status === 'fulfilled' ? runtime.value : []));
  }

  /** Keeps in mind that only a new sign-in helps, when that is what a failed renewal says. */
  #noteLapse(account: AccountRef, failure: unknown, credential: Credential): void {
    const { written } = stampOf(account, credential);
    if (written !== undefined && isLapsedRefresh(failure)) this.#lapsed.set(account.accountId, written);
  }

  #runtimeOf(account: AccountRef): Promise<ModelRuntime> {
    const { accountId } = account;
    const known = this.#runtimes.get(accountId);
    if (known !== undefined) return known;
    const { modelsPath, catalogBaseUrl } = this.#options;
    const made = this.#clientsOf(account).then((clients) =>
      createModelRuntime({
        authPath: authPathOf(account),
        modelsPath,
        clients,
        ...(catalogBaseUrl === undefined ? {} : { catalogBaseUrl }),
      }),
    );
    this.#runtimes.set(accountId, made);
    made.catch(() => this.#runtimes.delete(accountId));
    return made;
  }

  async #clientsOf({ providerId, accountId }: AccountRef): Promise<readonly Provider[]> {
    const { bedrock } = this.#options;
    if (providerId !== BEDROCK_PROVIDER_ID || bedrock === undefined) return [];
    // The AWS library is for those alone who have such an account.
    const { bedrockAccountProvider } = await import('../pi/bedrock/bedrockProvider.ts');
    const profileSigned = (isSigned: boolean) => {
      if (isSigned) this.#unsigning.delete(accountId);
      else this.#unsigning.add(accountId);
    };
    return [await bedrockAccountProvider({ ...bedrock, profileSigned })];
  }

  async #signIn(request: SignInRequest): Promise<void> {
    const { providerId, accountId, type, bridge } = request;
    const fatal = new AbortController();
    const interaction = buildAuthInteraction({
      providerId,
      accountId,
      bridge,
      now: this.#now,
      answer: (question) => this.#answer(question),
      onFatal: (error) => fatal.abort(error),
    });
    try {
      const runtime = await this.#runtimeOf(request);
      const signal = AbortSignal.any([bridge.stopped, fatal.signal]);
      await runtime.login(providerId, type, { ...interaction, signal }, { agentName: AGENT_NAME });
    } catch (error) {
      fatal.signal.throwIfAborted();
      bridge.stopped.throwIfAborted();
      const words = errorWords(error);
      if (NO_ANSWER.test(words)) {
        throw new Error(signInNoConnection({ provider: providerOf(providerId)?.name ?? providerId }));
      }
      // A provider's refusal can quote what it was sent.
      throw new Error(redactSecretWords(words));
    }
  }

  /** The way to sign in goes without saying: by the browser here, and elsewhere by a code typed into any browser. */
  #answer(question: AuthPrompt): string | undefined {
    if (question.type !== 'select' || question.default === undefined) return undefined;
    const byCode = question.options.find(({ id }) => id === 'device_code');
    return byCode === undefined || this.#options.opensHere?.() ? question.default : byCode.id;
  }
}

/** Settings that can serve nothing need a new sign-in. */
function bedrockHealth(credential: ApiKeyCredential): Partial<CredentialHealth> {
  const access = storedBedrockAccess(credential);
  if (access === undefined) return { state: 'needs_reauth' };
  return access.address ? { sentThrough: new URL(access.address.baseUrl).host } : {};
}

function authPathOf({ dir }: AccountRef): string {
  return join(dir, 'auth.json');
}

/** Every write of the file makes it anew, so that its place on the disk tells two writes of one moment apart. */
function stampOf(account: AccountRef, credential: Credential): CredentialStamp {
  const file = statSync(authPathOf(account), { throwIfNoEntry: false });
  const written = file === undefined ? {} : { written: `${file.mtimeMs}-${file.ino}` };
  const owner = credential.type === 'oauth' ? credential.accountId : undefined;
  if (typeof owner !== 'string' || owner === '') return written;
  return { login: createHash('sha256').update(owner).digest('hex').slice(0, 16), ...written };
}

function asidePathOf(account: AccountRef): string {
  return `${authPathOf(account)}.unreadable`;
}

/** Whether the account's store stepped aside for a sign-in that is under way, or that the app's end cut off. */
function isSetAside(account: AccountRef): boolean {
  return existsSync(asidePathOf(account));
}

/**
 * A store that can't be read is never written over, and still a new sign-in has to help: the file steps aside for it,
 * and comes back when nothing took its place.
 */
async function replacingUnreadable(account: AccountRef, signIn: () => Promise<void>): Promise<void> {
  const path = authPathOf(account);
  const reading = new CredentialFile(path).read(account.providerId);
  const isReadable = await reading.then(
    () => true,
    () => false,
  );
  const aside = asidePathOf(account);
  if (!isReadable) renameSync(path, aside);
  try {
    await signIn();
  } finally {
    if (existsSync(path)) rmSync(aside, { force: true });
    else if (existsSync(aside)) renameSync(aside, path);
  }
}
