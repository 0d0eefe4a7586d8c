import {
  BITBUCKET_ORG,
  type ForgeKind,
  GITHUB_COM,
  GITLAB_COM,
  type KnownForgeHost,
  kindOfHost,
} from '../../shared/forge/forgeKinds.ts';
import type { NamingRule } from '../git/naming.ts';
import { BitbucketForge } from './bitbucket/bitbucketForge.ts';
import { DataCenterForge } from './dataCenter/dataCenterForge.ts';
import type { Forge, ForgeLocation } from './forge.ts';
import { githubApiBaseFor } from './github/githubApiBase.ts';
import { GitHubForge } from './github/githubForge.ts';
import { gitlabApiBaseFor } from './gitlab/gitlabApiBase.ts';
import { GitLabForge } from './gitlab/gitlabForge.ts';
import { KnownAnswers } from './knownAnswers.ts';

/** What the forges need of the sign-ins to code hosts. */
export interface ForgeSignInSource {
  /** The sign-in to send now, renewed where that was due. */
  token(host: string): Promise<string | undefined>;
  /** The host refused the sign-in. */
  rejected(host: string): void;
  /** The host with its port, where it has one. */
  addressOf(host: string): string;
  /** The servers of the person's own; the public hosts are known anyway. */
  knownHosts(): readonly KnownForgeHost[];
}

export interface HomeForgesOptions {
  /** Every request is sent with these; where there is none, nothing leaves. */
  readonly signIns: ForgeSignInSource;
  /** Where the APIs of the public hosts live. */
  readonly endpoints: { readonly github: string; readonly gitlab: string; readonly bitbucket: string };
  readonly namingRule: () => NamingRule | null;
  /** What the acts that can't be taken back wait for. */
  readonly beforeAct: () => Promise<void>;
  readonly fetch?: typeof fetch;
}

/** Every code host of the home: one forge for a project's location, or for an account without a project. */
export class HomeForges {
  readonly #options: HomeForgesOptions;
  readonly #knownAnswers = new KnownAnswers();

  constructor(options: HomeForgesOptions) {
    this.#options = options;
  }

  /** The kind of a host that the app can list projects of. */
  kindOf(host: string): ForgeKind | undefined {
    return kindOfHost(host, this.#options.signIns.knownHosts());
  }

  forgeAt(location: ForgeLocation): Forge {
    return settledFirst(this.#providers[location.kind](location), this.#options.beforeAct);
  }

  /** For what concerns no project. The kind of a host that isn't known is GitHub's. */
  accountForge(host: string = GITHUB_COM): Forge {
    const kind = this.kindOf(host) ?? 'github';
    return this.forgeAt({ kind, host, dir: '' });
  }

  readonly #providers: Readonly<Record<ForgeKind, (location: ForgeLocation) => Forge>> = {
    github: (location) => this.#githubForge(location),
    gitlab: (location) => this.#gitlabForge(location),
    bitbucket: (location) => this.#bitbucketForge(location),
  };

  #githubForge(location: ForgeLocation): GitHubForge {
    const { host = GITHUB_COM } = location;
    const apiBaseUrl = githubApiBaseFor(this.#options.signIns.addressOf(host), this.#options.endpoints);
    return new GitHubForge(location, {
      ...this.#optionsFor(host),
      apiBaseUrl,
      knownAnswers: this.#knownAnswers,
    });
  }

  #gitlabForge(location: ForgeLocation): GitLabForge {
    const { host = GITLAB_COM } = location;
    const apiBaseUrl = gitlabApiBaseFor(this.#options.signIns.addressOf(host), this.#options.endpoints);
    return new GitLabForge(location, { ...this.#optionsFor(host), apiBaseUrl });
  }

  /** Every other host than the public one is a Data Center server. */
  #bitbucketForge(location: ForgeLocation): Forge {
    const { host = BITBUCKET_ORG } = location;
    const options = this.#optionsFor(host);
    if (host === BITBUCKET_ORG) {
      return new BitbucketForge(location, { ...options, apiBaseUrl: this.#options.endpoints.bitbucket });
    }
    const serverUrl = `https://${this.#options.signIns.addressOf(host)}`;
    return new DataCenterForge(location, { ...options, serverUrl });
  }

  /** What every provider needs of its host's sign-in. */
  #optionsFor(host: string) {
    const { namingRule, fetch, signIns } = this.#options;
    return {
      token: () => signIns.token(host),
      onSignInRejected: () => signIns.rejected(host),
      namingRule,
      ...(fetch && { fetch }),
    };
  }
}

const ACTS: ReadonlySet<PropertyKey> = new Set<keyof Forge>(['openChange', 'putIn', 'putInSkippingRules']);

/** The same forge, whose acts that can't be taken back wait first. No read waits. */
export function settledFirst(forge: Forge, beforeAct: () => Promise<void>): Forge {
  return new Proxy(forge, {
    get(target, name) {
      const member: unknown = Reflect.get(target, name, target);
      if (typeof member !== 'function') return member;
      if (!ACTS.has(name)) return member.bind(target);
      return async (...args: readonly unknown[]) => {
        await beforeAct();
        return member.apply(target, args);
      };
    },
  });
}
