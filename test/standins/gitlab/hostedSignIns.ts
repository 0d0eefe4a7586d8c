/*
 * Signs people in with a device code and renews their tokens. An application first asks for a
 * code, allow then ties a login to it, and the next request for a token trades it for an access
 * token and a renewal token. The application's id has to be in applications beforehand, or both
 * paths refuse it.
 */
import type { Answer } from '../hosts/answer.ts';

const LIFE_SECONDS = 7_200;

/** GitLab's sign-ins by a code, for the applications that people made there without a secret. */
export class HostedSignIns {
  readonly applications = new Set<string>();
  readonly #account: (login: string, key: string) => void;
  /** Who let each code in, by the code that the application asks with. */
  readonly #codes = new Map<string, { readonly userCode: string; login?: string }>();
  readonly #renewable = new Map<string, string>();
  /**
   * Codes and grants share this count, so a first code `device-1` is followed by `token-2` and
   * `renewing-2`.
   */
  #count = 0;

  constructor(account: (login: string, key: string) => void) {
    this.#account = account;
  }

  /** Somebody typed the code on the page, and let the application in. */
  allow(userCode: string, login: string): void {
    // The entry is changed in place, so the application's next request finds the login. A user
    // code that nobody was given changes nothing.
    for (const code of this.#codes.values()) if (code.userCode === userCode) code.login = login;
  }

  answer(path: string, sent: URLSearchParams): Answer | undefined {
    // Undefined tells the caller that the path is not a sign-in's, and that it should go on.
    if (path !== '/oauth/authorize_device' && path !== '/oauth/token') return undefined;
    if (!this.applications.has(sent.get('client_id') ?? '')) return refusal('invalid_client', 401);
    if (path === '/oauth/authorize_device') return this.#newCode();
    if (sent.get('grant_type') === 'refresh_token') {
      const renewing = sent.get('refresh_token') ?? '';
      const login = this.#renewable.get(renewing);
      // Each renews once.
      this.#renewable.delete(renewing);
      return login === undefined ? refusal('invalid_grant') : this.#grant(login);
    }
    const deviceCode = sent.get('device_code') ?? '';
    const code = this.#codes.get(deviceCode);
    if (code === undefined) return refusal('invalid_grant');
    // The code stays in the map while it waits, so the application can ask again.
    if (code.login === undefined) return refusal('authorization_pending');
    // A code is good for one grant; asking with it again gets invalid_grant.
    this.#codes.delete(deviceCode);
    return this.#grant(code.login);
  }

  #newCode(): Answer {
    this.#count += 1;
    const userCode = `CODE-${this.#count}`;
    this.#codes.set(`device-${this.#count}`, { userCode });
    return {
      status: 200,
      body: {
        device_code: `device-${this.#count}`,
        user_code: userCode,
        verification_uri: 'https://gitlab.example/oauth/device',
        expires_in: 300,
        interval: 5,
      },
    };
  }

  #grant(login: string): Answer {
    this.#count += 1;
    const [token, renewing] = [`token-${this.#count}`, `renewing-${this.#count}`];
    // The login and its token are handed over before the application hears of the token.
    this.#account(login, token);
    this.#renewable.set(renewing, login);
    return {
      status: 200,
      body: {
        access_token: token,
        token_type: 'Bearer',
        expires_in: LIFE_SECONDS,
        refresh_token: renewing,
        scope: 'api',
        created_at: 1_700_000_000,
      },
    };
  }
}

function refusal(error: string, status = 400): Answer {
  return { status, body: { error, error_description: 'As the standard says.' } };
}
