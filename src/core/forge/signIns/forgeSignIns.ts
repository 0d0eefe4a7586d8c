import {
  type ForgeKind,
  forgeKindSchema,
  type KnownForgeHost,
  kindOfHost,
  publicHostOf,
} from '../../../shared/forge/forgeKinds.ts';
import { forgePlace, hostOfAddress } from '../../../shared/forge/forgeOf.ts';
import { forgesKindMissing, forgesNotServer, forgesUnavailable } from '../../../shared/i18n/messages.ts';
import type { ForgeSignInState, ForgesView } from '../../../shared/records/forges.ts';
import type { GitHubCli } from '../github/githubCli.ts';
import { KeptSignIns, lastingFields } from './keptSignIns.ts';
import type {
  DeviceCode,
  ForgeApplicationSignIn,
  ForgeServerSignIn,
  ForgeSignInProvider,
  WhoAmI,
} from './signInProvider.ts';
import { type ForgeSignInStore, hostNameOf, type SavedSignIn, sentToken } from './signInStore.ts';

/** What a person types in place of an address for a token that is nobody's own. */
const NO_EMAIL = '-';
/** What git gives as the name with a token whose login it needn't know. */
const TOKEN_USER = 'x-access-token';

export interface ForgeSignInsOptions {
  readonly store: ForgeSignInStore;
  /** The public hosts that sign in by a code. */
  readonly providers: readonly ForgeSignInProvider[];
  /** How the hosts of a kind take a key. */
  readonly servers: Readonly<Partial<Record<ForgeKind, ForgeServerSignIn>>>;
  /** How the hosts of a kind let the person's own application in. */
  readonly applications?: Readonly<Partial<Record<ForgeKind, ForgeApplicationSignIn>>>;
  readonly cli: GitHubCli;
  /** Hears how things stand after every change. */
  readonly push: (view: ForgesView) => void;
  readonly now?: () => number;
}

/** The person's side of a sign-in by a code. */
export interface ForgeSignInFlow {
  /** Aborts when the person gives up. */
  readonly stopped: AbortSignal;
  readonly showCode: (code: DeviceCode & { readonly expiresAt: number }) => void;
}

/**
 * By a code that is typed on the host's page, through an application of the person's own there or the app's, through the
 * host's own command-line program, or with a pasted key.
 */
export type ForgeSignInWay = 'code' | 'program' | 'key' | 'browser';

export interface ForgeBrowserSignIn {
  readonly kind?: ForgeKind | undefined;
  /** The host's name, or any address there. */
  readonly address: string;
  /** Of the application that the person made on the host. */
  readonly applicationId: string;
}

export interface ForgeKeySignIn {
  /** Needed only for a host that isn't known. */
  readonly kind?: ForgeKind;
  /** The host's name, or any address there. */
  readonly address: string;
  readonly key: string;
  /** Of the account that the key belongs to, for a host that asks for it. */
  readonly email?: string;
}

type SignedIn = { readonly ok: true; readonly host: string };
type NotSignedIn<Problem> = { readonly ok: false; readonly host: string; readonly problem: Problem };

/** "key": the host can't take it. "not-server": nothing there answers as a host of that kind. */
export type ForgeKeySignInResult = SignedIn | NotSignedIn<'key' | 'not-server'>;

/** "failed": the program has no sign-in to this host. "refused": the host doesn't take the program's. */
export type ForgeCliSignInResult = SignedIn | NotSignedIn<'missing' | 'failed' | 'refused' | 'not-server'>;

/** The app's own sign-ins to code hosts on this computer. */
export class ForgeSignIns {
  readonly #options: ForgeSignInsOptions;
  readonly #now: () => number;
  readonly #kept: KeptSignIns;

  constructor(options: ForgeSignInsOptions) {
    const { store, cli, now = Date.now } = options;
    this.#options = options;
    this.#now = now;
    this.#kept = new KeptSignIns({
      store,
      cli,
      now,
      providerOf: (host) => this.#providerOf(host),
      whoAmI: (host, token) => {
        const signIn = store.read(host);
        return this.#whoAmI(this.addressOf(host), sentToken(token, signIn), signIn?.kind);
      },
    });
    const push = () => options.push(this.view());
    this.#kept.health.onChange(push);
    this.#kept.onKept(push);
  }

  get onHealthChange() {
    return this.#kept.health.onChange;
  }

  get onRenewed() {
    return this.#kept.onRenewed;
  }

  /** Hears of each sign-in that was made, also in place of one that served. */
  get onSignedIn() {
    return this.#kept.onKept;
  }

  /** What to send to a host's API now, renewed where that is due; nothing without a sign-in that can be used. */
  readonly token = async (host: string): Promise<string | undefined> => {
    const token = await this.#kept.token(hostNameOf(host));
    return token === undefined ? undefined : sentToken(token, this.#options.store.read(hostNameOf(host)));
  };

  /** Renews the sign-in that git is about to read, where that is due. Git says itself what then still fails. */
  readonly freshen = async (host: string): Promise<void> => {
    try {
      await this.token(host);
    } catch (error) {
      console.error(`[forge] The sign-in to ${host} could not be renewed:`, error);
    }
  };

  /** How git signs in to a host now: by a name that some hosts look at, and the token. */
  readonly gitSignIn = async (
    host: string,
  ): Promise<{ readonly user: string; readonly token: string } | undefined> => {
    const token = await this.#kept.token(hostNameOf(host));
    const { gitUser, login } = this.#options.store.read(hostNameOf(host)) ?? {};
    return token === undefined ? undefined : { user: gitUser ?? login ?? TOKEN_USER, token };
  };

  /** The host refused the token of a request. */
  readonly rejected = (host: string): void => this.#kept.rejected(hostNameOf(host));

  stateOf(host: string): ForgeSignInState {
    return this.#kept.stateOf(hostNameOf(host));
  }

  loginOf(host: string): string | null {
    return this.#options.store.read(host)?.login ?? null;
  }

  /** Looks after every sign-in on file. */
  async checkHealth(): Promise<void> {
    await Promise.all(this.#options.store.hosts().map((host) => this.#kept.check(host)));
  }

  checkNow(host: string): Promise<void> {
    return this.#kept.check(hostNameOf(host));
  }

  /** Signs in to a public host by a code that the person types on its page. */
  async signInWithCode(host: string, flow: ForgeSignInFlow): Promise<void> {
    const provider = this.#providerOf(hostNameOf(host));
    if (provider === undefined) throw new Error(forgesKindMissing({ host: placeOf(host) }));
    const { applicationId, kind, gitUser } = this.#options.store.read(hostNameOf(host)) ?? {};
    const own = { applicationId, ...(kind && { kind }), ...(gitUser && { gitUser }) };
    await this.#signInOn(provider, flow, applicationId === undefined ? {} : own);
  }

  /** The same on any host of a kind, through an application that the person made there. */
  async signInWithBrowser(
    { kind: told, address, applicationId }: ForgeBrowserSignIn,
    flow: ForgeSignInFlow,
  ): Promise<void> {
    const given = hostIn(address);
    const host = hostNameOf(given);
    const kind = this.#kindOf(host, told);
    const application = kind && this.#options.applications?.[kind];
    const server = kind && this.#options.servers[kind]?.signIn(given);
    if (!application || !server) throw new Error(forgesKindMissing({ host: placeOf(host) }));
    if (kindOfHost(host, this.knownHosts()) === undefined && !(await server.isThere())) {
      throw new Error(forgesNotServer({ host: placeOf(host) }));
    }
    const id = applicationId.trim();
    await this.#signInOn(application(given, id), flow, {
      applicationId: id,
      ...(kindOfHost(host) === undefined && { kind }),
      ...(server.gitUser && { gitUser: server.gitUser }),
    });
  }

  async #signInOn(
    provider: ForgeSignInProvider,
    { showCode, stopped }: ForgeSignInFlow,
    fields: Partial<SavedSignIn>,
  ): Promise<void> {
    const code = await provider.start();
    stopped.throwIfAborted();
    showCode({ ...code, expiresAt: this.#now() + code.lifeMs });
    const answer = await provider.wait(code, stopped);
    const grantedAt = this.#now();
    const who = await provider.whoAmI(answer.token);
    stopped.throwIfAborted();
    if (who.state !== 'ok') throw new Error(forgesUnavailable({ host: provider.name }));
    const { login, status } = who;
    const lasting = lastingFields(answer, grantedAt);
    this.#kept.keep(
      provider.host,
      { ...fields, ...lasting, scopes: [...answer.scopes], login, createdAt: grantedAt },
      status,
    );
  }

  /** Signs in to GitHub or an Enterprise Server of it as its command-line program does. */
  async signInWithCli(addressOrHost: string): Promise<ForgeCliSignInResult> {
    const { cli } = this.#options;
    const given = hostIn(addressOrHost);
    const host = hostNameOf(given);
    const program = cli.find();
    if (program === undefined) return { ok: false, host, problem: 'missing' };
    const answer = await cli.token(host, program);
    if (answer.problem !== undefined) return { ok: false, host, problem: answer.problem };
    const who = await this.#whoAmI(given, answer.token, 'github');
    if (who?.state === 'rejected') return { ok: false, host, problem: 'refused' };
    if (who?.state !== 'ok') return { ok: false, host, problem: 'not-server' };
    this.#keepNew(given, who, { token: '', kind: 'github', way: 'cli', program, gitUser: TOKEN_USER });
    return { ok: true, host };
  }

  /** Signs in with a key that the person made on the host. What serves already stays when the host refuses the key. */
  async signInWithKey(asked: ForgeKeySignIn): Promise<ForgeKeySignInResult> {
    const { kind: told, key: typed } = asked;
    const given = hostIn(asked.address);
    const host = hostNameOf(given);
    const kind = this.#kindOf(host, told);
    const key = typed.trim();
    const server = kind && this.#options.servers[kind]?.signIn(given);
    const address = asked.email?.trim();
    const email = server?.gitUserWithEmail && address !== NO_EMAIL ? address : undefined;
    const isWhole = email === undefined || /^[\x21-\x39\x3b-\x7e]+@[\x21-\x39\x3b-\x7e]+$/.test(email);
    if (!isWhole || !/^[\x21-\x7e]+$/.test(key)) return { ok: false, host, problem: 'key' };
    // No stranger is shown the key.
    const isKnown = kindOfHost(host, this.knownHosts()) !== undefined;
    if (server && !isKnown && !(await server.isThere())) {
      return { ok: false, host, problem: 'not-server' };
    }
    const who = await this.#whoAmI(given, sentToken(key, { email }), kind);
    if (who === undefined) throw new Error(forgesKindMissing({ host: placeOf(host) }));
    if (who.state === 'rejected') return { ok: false, host, problem: 'key' };
    if (who.state === 'unavailable') return { ok: false, host, problem: 'not-server' };
    const gitUser = email ? server?.gitUserWithEmail : server?.gitUser;
    this.#keepNew(given, who, {
      token: key,
      ...(kind && kindOfHost(host) === undefined && { kind }),
      ...(gitUser && { gitUser }),
      ...(email && { email }),
    });
    return { ok: true, host };
  }

  /** Whether a person's own key serves at the host only with the e-mail address of their account. */
  asksForEmail(host: string, given?: ForgeKind): boolean {
    const kind = this.#kindOf(host, given);
    return (kind && this.#options.servers[kind]?.signIn(host).gitUserWithEmail) !== undefined;
  }

  /** How a host can be signed in to here; the kind is for one that isn't known. */
  waysOf(host: string, given?: ForgeKind): readonly ForgeSignInWay[] {
    const { applications = {}, cli, servers } = this.#options;
    const kind = this.#kindOf(host, given);
    return [
      ...(this.#providerOf(host) ? (['code'] as const) : []),
      ...(kind === 'github' && cli.find() !== undefined ? (['program'] as const) : []),
      ...(kind && servers[kind] ? (['key'] as const) : []),
      // On a public host a token is made faster than an application.
      ...(kind && applications[kind] && kindOfHost(hostNameOf(host)) === undefined
        ? (['browser'] as const)
        : []),
    ];
  }

  /** Where a person makes a key for the app, from the host's name on or whole. */
  newKeyPageOf(host: string, given?: ForgeKind): string {
    const kind = this.#kindOf(host, given);
    return (kind && this.#options.servers[kind]?.signIn(host).newKeyPage) ?? '/';
  }

  signOut(host: string): void {
    this.#kept.remove(hostNameOf(host));
  }

  /** The kind of each host with a sign-in. */
  readonly knownHosts = (): readonly KnownForgeHost[] =>
    this.#options.store.hosts().flatMap((host) => {
      const kind = this.#options.store.read(host)?.kind ?? kindOfHost(host);
      return kind === undefined ? [] : { host, kind };
    });

  /** The host with the port that it was signed in to at, where there is one. */
  addressOf(host: string): string {
    const port = this.#options.store.read(host)?.port;
    return port === undefined ? host : `${hostNameOf(host)}:${port}`;
  }

  /** The hosts where git signs in as the app does, each with its port when it has one. */
  gitHosts(): readonly string[] {
    return this.#options.store.hosts().map((host) => this.addressOf(host));
  }

  view(): ForgesView {
    const { store, servers } = this.#options;
    const kinds = forgeKindSchema.options.filter((kind) => servers[kind] !== undefined);
    return {
      signIns: store.hosts().map((host) => {
        const { login, kind = kindOfHost(host) } = store.read(host) ?? {};
        return {
          ...{ host, name: placeOf(host), state: this.stateOf(host) },
          ...(kind && { kind }),
          ...(login && { login }),
        };
      }),
      hosts: kinds.map(publicHostOf).map((host) => ({ host, name: placeOf(host) })),
      servers: kinds.map((kind) => ({ kind })),
    };
  }

  #keepNew(
    host: string,
    { login, scopes = [], status }: Extract<WhoAmI, { readonly state: 'ok' }>,
    fields: Pick<SavedSignIn, 'token'> & Partial<SavedSignIn>,
  ): void {
    this.#kept.keep(host, { scopes: [...scopes], login, createdAt: this.#now(), ...fields }, status);
  }

  #kindOf(host: string, given?: ForgeKind): ForgeKind | undefined {
    return kindOfHost(host, this.knownHosts()) ?? given;
  }

  #providerOf(host: string): ForgeSignInProvider | undefined {
    const { applications = {}, providers, store } = this.#options;
    const { applicationId, kind = kindOfHost(host) } = store.read(host) ?? {};
    const own = applicationId !== undefined && kind && applications[kind];
    return own
      ? own(this.addressOf(host), applicationId)
      : providers.find((provider) => provider.host === host);
  }

  #whoAmI(host: string, token: string, kind = kindOfHost(host)): Promise<WhoAmI> | undefined {
    const server = kind && this.#options.servers[kind];
    return server ? server.signIn(host).whoAmI(token) : this.#providerOf(host)?.whoAmI(token);
  }
}

/** The host that an address names, with its port; an address can be the host's name alone. */
export function hostIn(address: string): string {
  const typed = address.trim().toLowerCase();
  const isWeb = /^https?:\/\//.test(typed);
  const isBare = /^[^\s/@:]+(?::\d+)?(?:\/|$)/.test(typed);
  const host = isWeb || isBare ? URL.parse(isWeb ? typed : `https://${typed}`)?.host : hostOfAddress(typed);
  return host ?? typed;
}

function placeOf(host: string): string {
  return forgePlace({ host }) ?? host;
}
