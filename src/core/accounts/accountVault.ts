import { randomUUID } from 'node:crypto';
import { rmdirSync } from 'node:fs';
import { dirname } from 'node:path';
import {
  accountNotRemoved,
  accountNumbered,
  accountPersonal,
  accountProviderUnknown,
  accountProviderWay,
  accountUnreadable,
  claudeLoginUnreadable,
} from '../../shared/i18n/messages.ts';
import { catalogDigest } from '../../shared/modelListing.ts';
import { modelsOfAll } from '../../shared/modelNames.ts';
import { isCustomApiProvider, isOfferedProvider, providerOf } from '../../shared/providers.ts';
import type { AccountRecord, SignInType } from '../../shared/records/account.ts';
import { removeAll } from '../common/removeWhole.ts';
import { catalogRefreshesSettled, MODEL_REFRESH_TIMEOUT_MS, type ModelRuntime } from '../pi/modelRuntime.ts';
import type { AccountBackend, AccountRef, MachineLoginOutcome, SignInRequest } from './accountBackend.ts';
import type { AccountReader, OfferedModel } from './accountReader.ts';
import { AccountStandings } from './accountStandings.ts';
import { CustomApiBackend } from './customApi/customApiBackend.ts';
import { KeptLists } from './keptLists.ts';
import type { PiAccountBackend } from './piAccountBackend.ts';
import { RunningSignIn } from './runningSignIn.ts';
import type { AuthInteractionBridge } from './signIns.ts';
import { finishStore, makeUnfinishedStore, removeUnfinishedStores } from './unfinishedStores.ts';

const CATALOG_MAX_AGE_MS = 24 * 60 * 60_000;

export interface AccountVaultOptions {
  readonly accountsDir: string;
  /** Signs in the accounts of the in-process runtime and makes their runtimes. */
  readonly pi: PiAccountBackend;
  /** Signs in the accounts that stand on this computer's own Claude login. */
  readonly claude: AccountBackend;
  /** Keeps the accounts that are servers of the person's own. */
  readonly custom?: CustomApiBackend;
  readonly now?: () => number;
}

/** The models of one account. */
export interface AccountModels {
  readonly accountId: string;
  readonly accountLabel: string;
  readonly providerId: string;
  readonly models: readonly OfferedModel[];
}

/** What a provider itself says that an account may use. */
export interface ServedLists {
  /** Nothing while there is no such list. */
  of(accountId: string): readonly OfferedModel[] | undefined;
}

/** What a provider's sign-in resolves an account's credential to; for who reads its allowance, and nobody else. */
export interface ResolvedProviderAuth {
  readonly apiKey?: string;
  readonly headers?: Readonly<Record<string, string | null>>;
  readonly baseUrl?: string;
  /** A subscription's sign-in, not a key. */
  readonly usingOAuth: boolean;
}

interface SignInUnderWay {
  readonly signIn: RunningSignIn;
  readonly result: Promise<AccountRecord>;
}

/**
 * The person's model accounts on this computer. Each has a folder of its own with its sign-in; what is told of an account
 * here never holds a credential.
 */
export class AccountVault extends AccountStandings implements AccountReader<ModelRuntime> {
  readonly #pi: PiAccountBackend;
  readonly #claude: AccountBackend;
  readonly #custom: CustomApiBackend;
  /** What the runtimes list for their accounts. */
  readonly #catalogs = new KeptLists('catalog.json', (accountId) => this.folderOf(accountId));
  readonly #signIns = new Map<string, SignInUnderWay>();
  readonly #sweeps = new Set<Promise<void>>();
  /** The runtimes whose live catalog is awaited or was taken. */
  readonly #followed = new WeakSet<ModelRuntime>();
  #isClosed = false;
  #served: ServedLists = { of: () => undefined };
  #keepOff: (accountId: string) => () => void = () => () => {};

  constructor({
    accountsDir,
    pi,
    claude,
    custom = new CustomApiBackend(),
    now = Date.now,
  }: AccountVaultOptions) {
    super({
      accountsDir,
      now,
      backendOf(providerId) {
        if (isCustomApiProvider(providerId)) return custom;
        return providerOf(providerId)?.backend === 'claude' ? claude : pi;
      },
    });
    this.#pi = pi;
    this.#claude = claude;
    this.#custom = custom;
    // A list that can't be read may hold any of them.
    if (this.registry.isUnreadable) return;
    removeUnfinishedStores(accountsDir, new Set(this.list().map((account) => this.refTo(account).dir)));
  }

  /** Hands over the lists by which the accounts' own catalogs are narrowed. */
  followServedLists(served: ServedLists): void {
    this.#served = served;
  }

  /** Hands over who has to let go of an account's login while it is signed in anew. */
  keepOffDuringSignIn(keepOff: (accountId: string) => () => void): void {
    this.#keepOff = keepOff;
  }

  /** Signs a new account in. When that fails or is stopped, nothing of it is left. */
  async add(providerId: string, type: SignInType, person: AuthInteractionBridge): Promise<AccountRecord> {
    if (!isOfferedProvider(providerId)) throw new Error(accountProviderUnknown());
    const backend = this.backendFor({ providerId });
    if (!backend.authTypes(providerId).includes(type)) {
      const unavailable = backend.unavailable?.(providerId)?.detail;
      throw new Error(
        unavailable ?? accountProviderWay({ provider: providerOf(providerId)?.name ?? providerId }),
      );
    }
    // A computer has one Claude login, so it makes one account, whoever asks how often.
    const isOnlyOne = backend === this.#claude;
    const [there] = isOnlyOne ? this.list(providerId) : [];
    if (there?.enabled) return this.signIn(there.id, person);
    if (there) {
      await this.#signInAgain(there.id, person, { takesLoginOver: true });
      this.setEnabled(there.id, true);
      return this.known(there.id);
    }
    const id = randomUUID();
    // A provider's page leads back to one port, which two sign-ins can't share; keys can be entered side by side.
    return this.#signInOnce(isOnlyOne || type === 'oauth' ? providerId : id, person, (bridge) =>
      this.#signUp(this.refTo({ id, providerId }), type, bridge),
    );
  }

  /** Signs an account in again. When that fails or is stopped, everything is as it was. */
  signIn(accountId: string, person: AuthInteractionBridge): Promise<AccountRecord> {
    return this.#signInAgain(accountId, person);
  }

  async #signInAgain(
    accountId: string,
    person: AuthInteractionBridge,
    /** A sound login is all that they ask for, and not another one. */
    { takesLoginOver = false } = {},
  ): Promise<AccountRecord> {
    const account = this.known(accountId);
    const backend = this.backendFor(account);
    return this.#signInOnce(accountId, person, async (bridge) => {
      const before = this.withheldReason(accountId);
      const { state } = await this.health(accountId, { fresh: true });
      const isSound = state === 'healthy' || state === 'expiring';
      const isMended = before !== undefined && this.servesSync(accountId);
      const letBack = this.#keepOff(accountId);
      try {
        await this.#logIn(backend, {
          ...this.refTo(account),
          type: account.kind === 'api_key' ? 'api_key' : 'oauth',
          bridge,
          // A login that came since is what they want. One that was there is refused, or they want another.
          again: !isMended && (this.cutOff(accountId) !== undefined || (isSound && !takesLoginOver)),
        });
        await this.noteSignIn(accountId);
      } finally {
        letBack();
      }
      if (backend === this.#pi) this.#takeCatalog(accountId, await this.runtimeFor(accountId));
      return this.known(accountId);
    });
  }

  /** Disconnects an account and deletes its sign-in. Answers what became of the computer's own login, if it was one. */
  async remove(accountId: string): Promise<{ readonly login?: MachineLoginOutcome }> {
    const account = this.known(accountId);
    const running = this.#signIns.get(accountId);
    running?.signIn.stop();
    await running?.result.catch(() => {});
    const ref = this.refTo(account);
    const outcome = await this.backendFor(account).logout(ref);
    if (!(await removeAll(ref.dir))) throw new Error(accountNotRemoved({ account: account.label }));
    removeEmptyFolder(dirname(ref.dir));
    this.registry.remove(accountId);
    this.announce({ accountId, what: 'removed' });
    return outcome ?? {};
  }

  /** Puts a server of the person's own on record. An end in the midst of it leaves nothing of its key. */
  keep(account: Pick<AccountRecord, 'id' | 'providerId' | 'label' | 'enabled'>, write: () => void): void {
    const { dir } = this.refOf(account);
    makeUnfinishedStore(dir);
    write();
    this.registry.add({ ...account, kind: 'api_key', ownName: true, createdAt: this.now() });
    finishStore(dir);
    this.announce({ accountId: account.id, what: 'added' });
  }

  refOf(account: Pick<AccountRecord, 'id' | 'providerId'>): AccountRef {
    return this.refTo(account);
  }

  async runtimeFor(accountId: string): Promise<ModelRuntime> {
    const account = this.known(accountId);
    if (this.backendFor(account) === this.#custom) return this.#custom.runtimeOf(this.refTo(account));
    try {
      const runtime = await this.#pi.runtimeOf(this.refTo(account));
      this.#followCatalog(accountId, runtime);
      return runtime;
    } catch (cause) {
      throw new Error(accountUnreadable({ account: account.label }), { cause });
    }
  }

  availableModels(): readonly OfferedModel[] {
    return modelsOfAll(this.availableModelsByAccount());
  }

  availableModelsByAccount(): readonly AccountModels[] {
    return this.list()
      .filter(({ id, enabled }) => enabled && this.connectedSync(id) && this.servesSync(id))
      .map((account) => ({
        accountId: account.id,
        accountLabel: account.label,
        providerId: account.providerId,
        models: this.modelsOf(account.id),
      }));
  }

  /** What the account's provider says of its models was read anew. */
  noteModelList(accountId: string): void {
    if (this.get(accountId)) this.announce({ accountId, what: 'changed' });
  }

  /** The models of an account, whether or not it serves now. */
  modelsOf(accountId: string): readonly OfferedModel[] {
    const account = this.get(accountId);
    if (account === undefined) return [];
    if (this.backendFor(account) === this.#custom) return this.#custom.modelsOf(this.refTo(account));
    const served = this.#served.of(accountId);
    if (this.backendFor(account) === this.#claude) return served ?? [];
    const catalog = this.#catalogs.get(accountId)?.models ?? [];
    const ids = served && new Set(served.map(({ id }) => id));
    return ids ? catalog.filter(({ id }) => ids.has(id)) : catalog;
  }

  /** The credential for a read of the account's allowance; nothing for an account that is gone or signed out. */
  async resolveForQuota(accountId: string): Promise<ResolvedProviderAuth | undefined> {
    const account = this.get(accountId);
    if (account === undefined || this.backendFor(account) !== this.#pi) return undefined;
    const runtime = await this.runtimeFor(accountId);
    const resolved = await runtime.getAuth(account.providerId);
    return resolved && { ...resolved.auth, usingOAuth: account.kind === 'subscription_oauth' };
  }

  /** Whether an Amazon Bedrock account's AWS profile can't be used now. */
  bedrockProfileUnavailable(accountId: string): boolean {
    return this.#pi.isProfileUnavailable(accountId);
  }

  /**
   * Asks for the live catalogs that are older than a day, so that an app that runs for weeks learns of new models. An
   * account whose catalog was never taken, as one from an earlier edition, is asked at any age.
   */
  async refreshCatalogs(maxAgeMs = CATALOG_MAX_AGE_MS): Promise<void> {
    const isOld = (accountId: string) => {
      const at = this.#catalogs.get(accountId)?.at;
      return at === undefined || at + maxAgeMs <= this.now();
    };
    for (const account of this.list()) {
      if (!account.enabled || this.backendFor(account) !== this.#pi || !isOld(account.id)) continue;
      const runtime = await this.runtimeFor(account.id).catch(() => undefined);
      const signal = AbortSignal.timeout(MODEL_REFRESH_TIMEOUT_MS);
      await runtime?.refresh({ allowNetwork: true, signal });
      if (runtime) this.#takeCatalog(account.id, runtime);
    }
  }

  /** Ends what is under way, so that nothing writes into the accounts' folders afterwards. */
  async close(): Promise<void> {
    this.#isClosed = true;
    const running = [...this.#signIns.values()];
    for (const { signIn } of running) signIn.stop();
    await Promise.allSettled(running.map(({ result }) => result));
    await Promise.allSettled(this.#sweeps);
    await Promise.allSettled(this.list().map((account) => this.backendFor(account).settled?.(account.id)));
  }

  /** The account's own folder. */
  folderOf(accountId: string): string | undefined {
    const account = this.get(accountId);
    return account && this.refTo(account).dir;
  }

  /** Whoever asks for a sign-in that is under way joins it. */
  async #signInOnce(
    key: string,
    person: AuthInteractionBridge,
    work: (bridge: AuthInteractionBridge) => Promise<AccountRecord>,
  ): Promise<AccountRecord> {
    let running = this.#signIns.get(key);
    // One that was stopped can't be joined any more: it ends, and this one begins.
    while (running?.signIn.stopped.aborted) {
      await running.result.catch(() => {});
      running = this.#signIns.get(key);
    }
    if (running) {
      running.signIn.join(person);
      return running.result;
    }
    const signIn = new RunningSignIn(person);
    const result = work(signIn).finally(() => {
      signIn.end();
      this.#signIns.delete(key);
    });
    this.#signIns.set(key, { signIn, result });
    return result;
  }

  async #signUp(ref: AccountRef, type: SignInType, bridge: AuthInteractionBridge): Promise<AccountRecord> {
    const { providerId, accountId, dir } = ref;
    const backend = this.backendFor(ref);
    makeUnfinishedStore(dir);
    let runtime: ModelRuntime | undefined;
    try {
      await this.#logIn(backend, { ...ref, type, bridge });
      if (backend === this.#pi) runtime = await this.#pi.runtimeOf(ref);
      bridge.stopped.throwIfAborted();
      this.registry.add({
        id: accountId,
        providerId,
        kind: type === 'oauth' ? 'subscription_oauth' : 'api_key',
        label: this.#freeLabel(providerId),
        enabled: true,
        createdAt: this.now(),
      });
    } catch (error) {
      await this.#sweep(ref, backend);
      throw error;
    }
    finishStore(dir);
    if (runtime) this.#followCatalog(accountId, runtime);
    this.announce({ accountId, what: 'added' });
    await this.health(accountId, { fresh: true });
    return this.known(accountId);
  }

  /** A Claude login that only its client knows of would never count as connected here, so it makes no account. */
  async #logIn(backend: AccountBackend, request: SignInRequest): Promise<void> {
    await backend.login(request);
    if (backend !== this.#claude) return;
    const { state } = await backend.health(request);
    if (state === 'unsigned') throw new Error(claudeLoginUnreadable());
  }

  /** "Personal" for a provider's first account, then "Account #2" and so on. */
  #freeLabel(providerId: string): string {
    const labels = new Set(this.list(providerId).map(({ label }) => label));
    if (labels.size === 0) return accountPersonal();
    let place = labels.size + 1;
    while (labels.has(accountNumbered({ number: String(place) }))) place += 1;
    return accountNumbered({ number: String(place) });
  }

  /**
   * Takes what the account's runtime lists: at once where nothing is known yet, and else when its live catalog has come,
   * since until then it may list less than before.
   */
  #followCatalog(accountId: string, runtime: ModelRuntime): void {
    if (this.#followed.has(runtime)) return;
    this.#followed.add(runtime);
    if (this.#catalogs.get(accountId) === undefined) this.#takeCatalog(accountId, runtime);
    void catalogRefreshesSettled().then(() => this.#takeCatalog(accountId, runtime));
  }

  #takeCatalog(accountId: string, runtime: ModelRuntime): void {
    const models = runtime
      .getAvailableSnapshot()
      .filter(({ provider }) => provider === this.get(accountId)?.providerId)
      .map(({ provider, id, name, input }) => ({
        provider,
        id,
        name,
        readsPictures: input.includes('image'),
      }));
    // A runtime that lost its sign-in lists nothing, which says nothing of the models.
    if (this.#isClosed || models.length === 0) return;
    const before = catalogDigest(this.modelsOf(accountId));
    this.#catalogs.take(accountId, { at: this.now(), models });
    if (catalogDigest(this.modelsOf(accountId)) !== before) this.announce({ accountId, what: 'changed' });
  }

  /** Leaves nothing of an account that came to nothing, also once its stopped sign-in has really ended. */
  async #sweep(ref: AccountRef, backend: AccountBackend): Promise<void> {
    const settled = backend.settled?.(ref.accountId) ?? Promise.resolve();
    const clear = async () => {
      await removeAll(ref.dir);
      removeEmptyFolder(dirname(ref.dir));
    };
    await clear();
    const later = settled.then(clear, clear);
    this.#sweeps.add(later);
    void later.then(() => this.#sweeps.delete(later));
  }
}

/** The folder of a provider goes with its last account. */
function removeEmptyFolder(path: string): void {
  try {
    rmdirSync(path);
  } catch {
    // Another account lives there.
  }
}
