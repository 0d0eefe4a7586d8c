import { sameValue } from '../../../shared/common/sameValue.ts';
import type { ForgeSignInState } from '../../../shared/records/forges.ts';
import { Listeners } from '../../common/listeners.ts';
import { singleFlight } from '../../common/singleFlight.ts';
import type { GitHubCli } from '../github/githubCli.ts';
import { CliTokens } from './cliTokens.ts';
import { lifeWords, SignInHealth, verdictOf } from './signInHealth.ts';
import type { ForgeSignInProvider, Renewal, TokenAnswer, WhoAmI } from './signInProvider.ts';
import { type ForgeSignInStore, hostNameOf, type SavedSignIn } from './signInStore.ts';

/**
 * A sign-in that ends by itself is renewed so long before. Git reads the saved file at any moment, so what stands there
 * must outlast the time between two checks.
 */
export const RENEWAL_MARGIN_MS = 12 * 60_000;
/** A refusal that comes so soon after a renewal may answer a request that still carried the token before it. */
const LATE_REFUSAL_MS = 30_000;

export interface KeptSignInsOptions {
  readonly store: ForgeSignInStore;
  readonly cli: Pick<GitHubCli, 'token'>;
  readonly providerOf: (host: string) => Pick<ForgeSignInProvider, 'renew'> | undefined;
  /** Nothing where the app can't ask such a host. */
  readonly whoAmI: (host: string, token: string) => Promise<WhoAmI> | undefined;
  readonly now: () => number;
}

/**
 * The sign-ins on file, kept alive and looked after. What a host answers counts only for the sign-in that it was asked
 * about: one that was removed or replaced meanwhile stays as it is.
 */
export class KeptSignIns {
  readonly health: SignInHealth;
  readonly #options: KeptSignInsOptions;
  readonly #cliTokens: CliTokens;
  /** The hosts that refused a token which can be renewed. */
  readonly #refused = new Set<string>();
  readonly #renewedAt = new Map<string, number>();
  /** What a host gave in place of a saved sign-in and couldn't be written: the saved one renews nothing any more. */
  readonly #unwritten = new Map<string, { readonly before: SavedSignIn; readonly renewal: Renewal }>();
  readonly #renewed = new Listeners<[host: string]>();
  readonly #kept = new Listeners<[host: string]>();
  readonly onRenewed = this.#renewed.subscribe;
  /** Hears of each sign-in that was made, also in place of one that served. */
  readonly onKept = this.#kept.subscribe;

  constructor(options: KeptSignInsOptions) {
    const { store, cli, now } = options;
    this.#options = options;
    this.health = new SignInHealth(store.root, now);
    this.#cliTokens = new CliTokens(cli, now);
  }

  stateOf(host: string): ForgeSignInState {
    return this.health.stateOf(host) ?? (this.#options.store.has(host) ? 'unknown' : 'none');
  }

  /** The token to send now, renewed where that is due. */
  async token(host: string): Promise<string | undefined> {
    const signIn = this.#read(host);
    if (signIn?.way === 'cli') return this.#cliToken(host, signIn);
    if (signIn === undefined || !this.#isDue(host, signIn)) return signIn?.token;
    await this.#renew(host);
    return this.#options.store.read(host)?.token || undefined;
  }

  /** The host refused the token of a request. */
  rejected(host: string): void {
    this.#cliTokens.forget(host);
    const renewedAt = this.#renewedAt.get(host) ?? Number.NEGATIVE_INFINITY;
    if (this.#options.now() - renewedAt >= LATE_REFUSAL_MS) this.#refused.add(host);
    this.check(host).catch((error: unknown) => {
      console.error(`[forge] The sign-in to ${host} could not be checked:`, error);
    });
  }

  /** Asks the host whether the sign-in serves, and renews it where that is due. */
  readonly check = singleFlight(async (host: string): Promise<void> => {
    const signIn = this.#read(host);
    if (signIn === undefined) return;
    const wasDue = this.#isDue(host, signIn);
    if (wasDue && !(await this.#renew(host))) return;
    let answer = await this.#ask(host);
    if (answer?.who.state === 'rejected' && !wasDue && this.#canRenew(host, answer.signIn)) {
      if (!(await this.#renew(host))) return;
      answer = await this.#ask(host);
    }
    if (answer) this.health.settle(host, this.stateOf(host), ...verdictOf(answer.who));
  });

  /** Puts a new sign-in in the place of whatever was there. The host may name its port. */
  keep(address: string, signIn: SavedSignIn, status: number): void {
    const host = hostNameOf(address);
    const from = this.stateOf(host);
    this.#forget(host);
    this.#options.store.write(address, signIn);
    const reason = ['signed in', `answered ${status}`, ...lifeWords(signIn)].join(', ');
    this.health.settle(host, from, 'ok', reason);
    this.#kept.tell(host);
  }

  remove(host: string): void {
    const from = this.stateOf(host);
    this.#forget(host);
    this.#options.store.remove(host);
    this.health.settle(host, from, 'none', 'signed out');
  }

  #forget(host: string): void {
    this.#cliTokens.forget(host);
    this.#refused.delete(host);
    this.#renewedAt.delete(host);
  }

  #read(host: string): SavedSignIn | undefined {
    const { store } = this.#options;
    const signIn = store.read(host);
    if (signIn !== undefined) return signIn;
    const from = this.stateOf(host);
    if (store.has(host)) this.health.settle(host, from, 'unknown', 'the sign-in file is unreadable');
    else if (from !== 'none') this.health.settle(host, from, 'none', 'the sign-in file is gone');
    return undefined;
  }

  #canRenew(host: string, { refreshToken }: SavedSignIn): boolean {
    return refreshToken !== undefined && this.#options.providerOf(host) !== undefined;
  }

  #isDue(host: string, signIn: SavedSignIn): boolean {
    const { expiresAt = Number.POSITIVE_INFINITY } = signIn;
    const ends = expiresAt - this.#options.now() < RENEWAL_MARGIN_MS;
    return (ends || this.#refused.has(host)) && this.#canRenew(host, signIn);
  }

  /** Whether the host gave a new token. */
  readonly #renew = singleFlight(async (host: string): Promise<boolean> => {
    const { store, providerOf, whoAmI, now } = this.#options;
    const signIn = store.read(host);
    const provider = providerOf(host);
    if (signIn?.refreshToken === undefined || provider === undefined) return false;
    const isSame = (one: SavedSignIn) => sameValue(store.read(host), one);
    const held = this.#unwritten.get(host);
    const renewal = held && isSame(held.before) ? held.renewal : await provider.renew(signIn.refreshToken);
    if (!isSame(signIn)) return false;
    if (renewal.state === 'unavailable') {
      const { reason } = renewal;
      this.health.settle(host, this.stateOf(host), 'unavailable', `the renewal failed: ${reason}`);
      return false;
    }
    this.#refused.delete(host);
    if (renewal.state === 'renewed') {
      const after = { ...signIn, ...lastingFields(renewal.answer, now()) };
      this.#unwritten.set(host, { before: signIn, renewal });
      store.write(host, after);
      this.#unwritten.delete(host);
      this.#renewedAt.set(host, now());
      this.health.settle(host, this.stateOf(host), 'ok', ['renewed', ...lifeWords(after)].join(', '));
      this.#renewed.tell(host);
      return true;
    }
    const { refreshToken: _, ...rest } = signIn;
    store.write(host, rest);
    this.health.noteRefusedRenewal(host, renewal.error);
    const who = await whoAmI(host, rest.token);
    if (who && isSame(rest)) {
      const why = who.state === 'rejected' ? [`the renewal was refused (${renewal.error})`] : [];
      this.health.settle(host, this.stateOf(host), ...verdictOf(who, ...why));
    }
    return false;
  });

  /** What the host says of the sign-in on file; nothing when that is another by then, or has no token. */
  async #ask(host: string): Promise<{ readonly who: WhoAmI; readonly signIn: SavedSignIn } | undefined> {
    const { store, whoAmI } = this.#options;
    const signIn = store.read(host);
    const token = signIn?.way === 'cli' ? await this.#cliToken(host, signIn) : signIn?.token;
    if (signIn === undefined || !token) return undefined;
    const who = await whoAmI(host, token);
    return who && sameValue(store.read(host), signIn) ? { who, signIn } : undefined;
  }

  async #cliToken(host: string, signIn: SavedSignIn): Promise<string | undefined> {
    const answer = await this.#cliTokens.of(host, signIn.program ?? '');
    if (!sameValue(this.#options.store.read(host), signIn)) return undefined;
    if (answer.problem === undefined) return answer.token;
    const state = answer.problem === 'missing' ? 'unknown' : 'unavailable';
    this.health.settle(host, this.stateOf(host), state, answer.reason);
    return undefined;
  }
}

/** What is saved of a token and its lives. */
export function lastingFields(answer: TokenAnswer, now: number) {
  const { token, refreshToken, lifeMs, refreshLifeMs } = answer;
  return {
    token,
    ...(refreshToken !== undefined && { refreshToken }),
    ...(lifeMs !== undefined && { expiresAt: now + lifeMs }),
    ...(refreshLifeMs !== undefined && { refreshExpiresAt: now + refreshLifeMs }),
  };
}
