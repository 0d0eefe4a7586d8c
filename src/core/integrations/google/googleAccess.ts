import type { GoogleEndpoints } from '../../../shared/integrations/googleClient.ts';
import type { CheckedFetch } from '../../common/checkedFetch.ts';
import type { AppKeys } from '../../secrets/contract.ts';
import { renewKeys, type SignInKeys, SignInRefusedError, type SignInServer } from '../signIn/signInServer.ts';
import type { GoogleClientKeys, GoogleSetup } from './googleSetup.ts';
import type { GoogleSignIn, GoogleStores } from './googleStores.ts';

export interface GoogleAccessHost {
  readonly stores: GoogleStores;
  readonly setup: GoogleSetup;
  readonly keys: Pick<AppKeys, 'release'>;
  readonly fetch: CheckedFetch;
  readonly now: () => number;
  readonly changed: () => void;
}

interface ClientToUse extends GoogleClientKeys {
  /** Where its secret lies, if it is the captain's own. */
  readonly reference?: string;
}

interface AccessKey {
  readonly key: string;
  readonly endsAt: number;
  /** The reference of its sign-in's lasting key. */
  readonly lasting: string;
}

/** Google can't be asked now, or gave no answer, in words for the agent. Nothing was done. */
export class GoogleFailure extends Error {}

/** What Google answers when it takes a client no longer, whoever signs in with it. */
const CLIENT_REFUSALS: ReadonlySet<string> = new Set([
  'deleted_client',
  'disabled_client',
  'invalid_client',
  'unauthorized_client',
]);
/** An access key is renewed this long before it ends, so that none ends on its way. */
const RENEW_BEFORE_MS = 60_000;
const RENEWAL_LIMIT_MS = 30_000;

export const SIGN_IN_AGAIN =
  "Google does not take the captain's sign-in any more, and nothing was sent. Sign in again in Settings -> Integrations: only the captain can.";
const LOCKED =
  "The key to the captain's Google account lies in this computer's keyring, which is locked. Nothing was sent. Only the captain can unlock it.";
const UNREACHABLE = 'Google could not be reached. Nothing was sent.';

/** The keys by which Google is asked. The lasting one leaves Secrets for each renewal alone, and an access key is never written down. */
export class GoogleAccess {
  readonly #host: GoogleAccessHost;
  #access: AccessKey | undefined;
  #renewal: Promise<string> | undefined;
  #isLocked = false;

  constructor(host: GoogleAccessHost) {
    this.#host = host;
  }

  /** Whether the computer's keyring was locked when a key was last needed. */
  get isLocked(): boolean {
    return this.#isLocked;
  }

  /** The access key, while there is one that works. */
  current(): string | undefined {
    const { stores, now } = this.#host;
    if (this.#access === undefined || this.#access.lasting !== stores.signIn.read()?.key) return undefined;
    return this.#access.endsAt - RENEW_BEFORE_MS > now() ? this.#access.key : undefined;
  }

  /** An access key that works, renewed if need be. Throws `GoogleFailure` when there is none to be had. */
  async key(): Promise<string> {
    const current = this.current();
    if (current !== undefined) return current;
    this.#renewal ??= this.#renew().finally(() => {
      this.#renewal = undefined;
    });
    try {
      return await this.#renewal;
    } catch (error) {
      // The captain may have signed in anew meanwhile.
      const key = this.current();
      if (key !== undefined) return key;
      throw error;
    }
  }

  /** Takes over the access key of a sign-in, and answers when it ends. */
  take(lasting: string, { access: key, accessMs = 0 }: SignInKeys): number {
    const endsAt = this.#host.now() + accessMs;
    this.#access = { key, endsAt, lasting };
    return endsAt;
  }

  /** Google refused an access key. One that came since stays. */
  drop(key: string): void {
    if (this.#access?.key === key) this.#access = undefined;
  }

  /** Whose client can renew a sign-in: whichever has the id that it was made with. */
  renewer({ client }: GoogleSignIn): 'kept' | 'run' | undefined {
    const { stores, setup } = this.#host;
    if (client !== undefined && client === stores.client.read()?.id) return 'kept';
    const runClient = setup.runClient?.id;
    return runClient !== undefined && (client ?? runClient) === runClient ? 'run' : undefined;
  }

  /** Whether the sign-in can bring a new access key, as far as is known. */
  canRenew(signIn: GoogleSignIn): boolean {
    const renewer = this.renewer(signIn);
    return renewer === 'kept' ? this.#host.stores.client.read()?.refused === undefined : renewer === 'run';
  }

  /** A client with its secret; nothing where there is none. */
  async client(whose: 'kept' | 'run'): Promise<ClientToUse | undefined> {
    const { stores, setup } = this.#host;
    if (whose === 'run') return setup.runClient;
    const kept = stores.client.read();
    if (kept === undefined) return undefined;
    const secret = await this.#released(kept.secret);
    if (secret !== undefined) return { id: kept.id, secret, reference: kept.secret };
    // Nobody can use it without, so the captain gives it anew.
    if (stores.client.read()?.secret === kept.secret) stores.client.remove();
    return undefined;
  }

  /** Marks the kept client where Google refuses that, and not only what it asked for. Answers whether that is so. */
  heardRefusal({ reference }: ClientToUse, error: string): boolean {
    const { stores, now, changed } = this.#host;
    if (!CLIENT_REFUSALS.has(error)) return false;
    const kept = stores.client.read();
    // The captain may have kept another one while Google was asked.
    if (kept !== undefined && kept.secret === reference) {
      stores.client.write({ ...kept, refused: { error, at: now() } });
      changed();
    }
    return true;
  }

  setHealth(health: GoogleSignIn['health']): void {
    const { stores, changed } = this.#host;
    const signIn = stores.signIn.read();
    if (signIn === undefined || signIn.health === health) return;
    stores.signIn.write({ ...signIn, health });
    changed();
  }

  /** A kept value; nothing when it is gone. Throws `GoogleFailure` while the keyring is locked. */
  async #released(reference: string): Promise<string | undefined> {
    const released = await this.#host.keys.release(reference, 'Google');
    this.#setLocked(released.kind === 'locked');
    if (released.kind === 'locked') throw new GoogleFailure(LOCKED);
    if (released.kind !== 'value') return undefined;
    const value = Buffer.from(released.bytes).toString();
    released.bytes.fill(0);
    return value;
  }

  #setLocked(isLocked: boolean): void {
    if (this.#isLocked === isLocked) return;
    this.#isLocked = isLocked;
    this.#host.changed();
  }

  async #renew(): Promise<string> {
    const { stores, setup, fetch } = this.#host;
    const signIn = stores.signIn.read();
    const renewer = signIn && this.renewer(signIn);
    const client = renewer && (await this.client(renewer));
    const lasting = client && signIn?.key && (await this.#released(signIn.key));
    if (!signIn?.key || !client || !lasting) {
      this.setHealth('needs_reauth');
      throw new GoogleFailure(SIGN_IN_AGAIN);
    }
    let renewed: SignInKeys;
    try {
      // Every call waits for this one answer.
      const inTime: CheckedFetch = (address, init) =>
        fetch(address, { ...init, signal: AbortSignal.timeout(RENEWAL_LIMIT_MS) });
      renewed = await renewKeys(signInServer(setup.endpoints, client), lasting, inTime);
    } catch (error) {
      // What the captain did meanwhile is none of this sign-in's.
      const isCurrent = stores.signIn.read()?.key === signIn.key;
      if (!(error instanceof SignInRefusedError)) {
        if (isCurrent) this.setHealth('unavailable');
        throw new GoogleFailure(UNREACHABLE);
      }
      this.heardRefusal(client, error.code);
      if (isCurrent) this.setHealth('needs_reauth');
      throw new GoogleFailure(SIGN_IN_AGAIN);
    }
    const now = stores.signIn.read();
    if (now?.key !== signIn.key) throw new GoogleFailure(SIGN_IN_AGAIN);
    const expiresAt = this.take(signIn.key, renewed);
    stores.signIn.write({ ...now, expiresAt, health: 'ok' });
    if (now.health !== 'ok') this.#host.changed();
    return renewed.access;
  }
}

/** Google as a server to sign in at. */
export function signInServer(
  { issuer, consent, keys, revocation }: GoogleEndpoints,
  { id, secret }: GoogleClientKeys,
): SignInServer {
  return {
    url: issuer,
    endpoints: {
      ...{ issuer, authorization_endpoint: consent, token_endpoint: keys, revocation_endpoint: revocation },
      response_types_supported: ['code'],
      code_challenge_methods_supported: ['S256'],
      token_endpoint_auth_methods_supported: ['client_secret_post'],
    },
    client: { client_id: id, client_secret: secret },
  };
}
