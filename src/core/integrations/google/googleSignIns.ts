import { randomBytes } from 'node:crypto';
import { z } from 'zod';
import { jsonIn } from '../../../shared/common/jsonIn.ts';
import {
  googleClientMissing,
  googleClientNoId,
  googleClientRefused,
  googleKeyLabel,
  googlePermissionsMissing,
  googleSecretLabel,
  googleSecretsLocked,
  googleSecretsMissing,
  googleUnfinished,
  googleUnreachable,
} from '../../../shared/i18n/messages.ts';
import { type CheckedFetch, CheckedFetchError } from '../../common/checkedFetch.ts';
import { QueueOfOne } from '../../common/queueOfOne.ts';
import type { AppKeys } from '../../secrets/contract.ts';
import type { OpensSignInPage } from '../integrationSignIns.ts';
import { signInOnPage } from '../signIn/signInOnPage.ts';
import { revokeKey, type SignInKeys, SignInRefusedError } from '../signIn/signInServer.ts';
import { type GoogleAccess, GoogleFailure, signInServer } from './googleAccess.ts';
import { GOOGLE_SCOPES, hasMailAndCalendar } from './googleScopes.ts';
import type { GoogleClientKeys, GoogleSetup } from './googleSetup.ts';
import type { GoogleStores, LeavingGoogleKeys } from './googleStores.ts';

export interface GoogleSignInsHost {
  readonly stores: GoogleStores;
  readonly setup: GoogleSetup;
  readonly keys: AppKeys;
  readonly access: GoogleAccess;
  readonly fetch: CheckedFetch;
  readonly now: () => number;
}

/** Secrets names its own entries by their label; these are known before there is an entry. */
const newKeyReference = () => `google-sign-in-${randomBytes(6).toString('hex')}`;

const FORGETS = 'Ambrovex tells Google to forget the sign-in you removed.';

/** Makes and ends the one sign-in to Google, and keeps the client that it is made with. */
export class GoogleSignIns {
  readonly #host: GoogleSignInsHost;
  /** Keys come and go one at a time. */
  readonly #turns = new QueueOfOne();

  constructor(host: GoogleSignInsHost) {
    this.#host = host;
  }

  async keepClient({ id, secret }: GoogleClientKeys): Promise<void> {
    const { stores, keys } = this.#host;
    if (id.trim() === '') throw new Error(googleClientNoId());
    if (!keys.offered()) throw new Error(googleSecretsMissing());
    const before = stores.client.readSaved();
    const replaces = before?.id === id ? before.secret : undefined;
    const reference = await keys.keepHidden(googleSecretLabel(), secret, {
      keptFor: 'sign-in',
      ...(replaces !== undefined && { replaces }),
    });
    if (reference === undefined) throw new Error(googleSecretsLocked());
    const earlier = stores.client.read()?.secret;
    try {
      stores.client.write({ id, secret: reference });
    } catch (error) {
      if (reference !== earlier) await keys.forgetHidden(reference);
      throw error;
    }
    if (earlier !== undefined && earlier !== reference) await keys.forgetHidden(earlier);
  }

  /** Signs in on Google's own page. Whatever fails, an earlier sign-in stays as it was. */
  async signIn(signal: AbortSignal, opens: OpensSignInPage): Promise<void> {
    const { stores, setup, keys, access, fetch } = this.#host;
    // Nobody is sent to Google's page for a sign-in that can't be kept.
    stores.signIn.readSaved();
    const client = await this.#clientToSignInWith();
    if (!keys.offered()) throw new Error(googleSecretsMissing());
    // Google ends all keys of an account at once: what was removed before must not take the new ones along.
    await this.finishLeaving();
    const server = signInServer(setup.endpoints, client);
    const { keys: issued } = await signInOnPage({
      ...{ name: 'Google', server: () => server, scopes: GOOGLE_SCOPES, opens, signal, fetch },
      // Without these Google gives a lasting key once, and never again.
      asks: { access_type: 'offline', prompt: 'consent' },
    }).catch((error: unknown) => {
      if (signal.aborted) throw error;
      if (error instanceof SignInRefusedError) {
        const isOfClient = access.heardRefusal(client, error.code);
        throw new Error(isOfClient ? googleClientRefused() : googleUnfinished());
      }
      throw error instanceof CheckedFetchError ? new Error(googleUnreachable()) : error;
    });
    try {
      await this.#turns.run(() => this.#keep(issued, client.id, signal));
      void this.finishLeaving();
    } catch (error) {
      await this.finishLeaving();
      // Google ends all keys of an account at once, those of an earlier sign-in too.
      if (!signal.aborted && !stores.signIn.isThere) await this.#revoke(issued.lasting ?? issued.access);
      throw error;
    }
  }

  /** Ends the sign-in here and at Google. Waits for Google only where no key has to come out of Secrets first. */
  async remove(): Promise<void> {
    const { stores, access } = this.#host;
    const signIn = stores.signIn.read();
    if (signIn === undefined) return;
    const current = access.current();
    if (signIn.key !== undefined) this.#leave(signIn.key, 'removed');
    stores.signIn.remove();
    if (current === undefined) {
      void this.finishLeaving();
      return;
    }
    await this.#turns.run(() => this.#revoke(current));
    if (signIn.key !== undefined) this.#leave(signIn.key, 'replaced');
    await this.finishLeaving();
  }

  /** Forgets the keys that are listed for it. What a locked keyring holds back waits for the next launch. */
  finishLeaving(): Promise<void> {
    return this.#turns.run(() => this.#forgetLeaving());
  }

  async #forgetLeaving(): Promise<void> {
    const { stores, keys } = this.#host;
    for (const { key, why } of stores.leaving.read() ?? []) {
      const isInUse = stores.signIn.read()?.key === key;
      if (why === 'removed') {
        if (isInUse) stores.signIn.remove();
        const released = await keys.release(key, 'Google', FORGETS);
        if (released.kind === 'locked') continue;
        if (released.kind === 'value') {
          const lasting = Buffer.from(released.bytes).toString();
          released.bytes.fill(0);
          await this.#revoke(lasting);
        }
      }
      const isOver = (why === 'replaced' && isInUse) || (await keys.forgetHidden(key));
      if (isOver) this.#leave(key);
    }
  }

  async #clientToSignInWith() {
    const { stores, access } = this.#host;
    const whose = stores.client.readSaved() === undefined ? 'run' : 'kept';
    const client = await access.client(whose).catch((error: unknown) => {
      throw error instanceof GoogleFailure ? new Error(googleSecretsLocked()) : error;
    });
    if (client === undefined) throw new Error(googleClientMissing());
    return client;
  }

  async #keep(
    { lasting, scopes = [], ...issued }: SignInKeys,
    client: string,
    signal: AbortSignal,
  ): Promise<void> {
    const { stores, keys, access, now } = this.#host;
    if (!hasMailAndCalendar(scopes)) throw new Error(googlePermissionsMissing());
    const { id_token: identity, refresh_token_expires_in: seconds } = issued.said;
    const account = accountIn(identity);
    if (account === undefined || lasting === undefined) throw new Error(googleUnfinished());
    const signedInAt = now();
    const key = newKeyReference();
    // Should the app end before a record names it, the next launch forgets it.
    this.#leave(key, 'replaced');
    const kept = await keys.keepHidden(googleKeyLabel(), lasting, { keptFor: 'sign-in', replaces: key });
    signal.throwIfAborted();
    if (kept === undefined) throw new Error(googleSecretsLocked());
    const earlier = stores.signIn.readSaved()?.key;
    if (earlier !== undefined) this.#leave(earlier, 'replaced');
    // Revoked from now on, what was removed before would take the new keys along.
    for (const { key: removed } of stores.leaving.read() ?? []) this.#leave(removed, 'replaced');
    stores.signIn.write({
      ...{ account, scopes: [...scopes], health: 'ok', signedInAt, key, client },
      expiresAt: signedInAt + (issued.accessMs ?? 0),
      ...(typeof seconds === 'number' && { endsAt: signedInAt + seconds * 1000 }),
    });
    access.take(key, issued);
  }

  /** Lists a key that is about to be forgotten; without a reason it is listed no more. */
  #leave(key: string, why?: LeavingGoogleKeys[number]['why']): void {
    const { leaving } = this.#host.stores;
    const others = (leaving.read() ?? []).filter((one) => one.key !== key);
    const left = why === undefined ? others : [...others, { key, why }];
    if (left.length > 0) leaving.write(left);
    else leaving.remove();
  }

  async #revoke(key: string): Promise<void> {
    const { setup, fetch } = this.#host;
    const { endpoints } = signInServer(setup.endpoints, { id: '', secret: '' });
    await revokeKey({ endpoints }, key, fetch);
  }
}

/** Whose account it is. The answer came from Google itself, so nobody needs to check its signature. */
function accountIn(identity: unknown): string | undefined {
  const claims = typeof identity === 'string' ? identity.split('.')[1] : undefined;
  const said = jsonIn(Buffer.from(claims ?? '', 'base64url').toString());
  return z.object({ email: z.string() }).safeParse(said).data?.email;
}
