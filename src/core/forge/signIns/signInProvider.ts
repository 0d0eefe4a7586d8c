/** What a host says of whom a token belongs to. Only "rejected" proves that the host doesn't take the token. */
export type WhoAmI =
  | {
      readonly state: 'ok';
      readonly status: number;
      readonly login: string;
      readonly scopes?: readonly string[];
    }
  | { readonly state: 'rejected'; readonly status: number }
  | { readonly state: 'unavailable'; readonly status?: number; readonly reason?: string };

/** What the person types on the host's page, and what the host is asked with meanwhile. */
export interface DeviceCode {
  readonly userCode: string;
  readonly verificationUri: string;
  readonly deviceCode: string;
  /** The time between two questions that the host asked for. */
  readonly intervalMs: number;
  readonly lifeMs: number;
}

export interface TokenAnswer {
  readonly token: string;
  readonly scopes: readonly string[];
  /** The lives of a token that ends by itself, and of what renews it. */
  readonly lifeMs?: number;
  readonly refreshToken?: string;
  readonly refreshLifeMs?: number;
}

export type Renewal =
  | { readonly state: 'renewed'; readonly answer: TokenAnswer }
  /** The host's word for why, such as "bad_refresh_token". */
  | { readonly state: 'refused'; readonly error: string }
  | { readonly state: 'unavailable'; readonly reason: string };

/** A public host that signs in by a code. */
export interface ForgeSignInProvider {
  readonly host: string;
  /** What a person calls the host. */
  readonly name: string;
  start(): Promise<DeviceCode>;
  /** Waits until the person has let the app in; throws when they refuse, and once the signal aborts. */
  wait(code: DeviceCode, signal: AbortSignal): Promise<TokenAnswer>;
  whoAmI(token: string): Promise<WhoAmI>;
  renew(refreshToken: string): Promise<Renewal>;
}

/** Signs in to any host of a kind through an application that the person made there. */
export type ForgeApplicationSignIn = (address: string, applicationId: string) => ForgeSignInProvider;

/** The hosts of one kind, each of which takes a key. */
export interface ForgeServerSignIn {
  signIn(host: string): {
    /** The page where a person makes a key that serves here, from the host's name on or whole; the answers are filled in. */
    readonly newKeyPage: string;
    /** The name that git gives with a key; the login where there is none. */
    readonly gitUser?: string;
    /** The same for a person's own key, where the host takes that only with the e-mail address of their account. */
    readonly gitUserWithEmail?: string;
    whoAmI(key: string): Promise<WhoAmI>;
    /** Whether a host of this kind answers at the address, which is not given a key to find out. */
    isThere(): Promise<boolean>;
  };
}
