import { randomBytes } from 'node:crypto';
import type { Answer } from '../hosts/answer.ts';

interface DeviceAsk {
  readonly userCode: string;
  login?: string;
  isRefused?: boolean;
}

interface RenewalKey {
  readonly login: string;
  readonly token: string;
}

const REFRESH_LIFE_S = 15_897_600;

/** The accounts of the stand-in, and how an app signs in to one: by a code that a person types on GitHub's page. */
export class HostedSignIns {
  /** Whose each valid token is. */
  readonly logins = new Map<string, string>();
  /** How many seconds a new token lives; for ever when nothing is set. */
  tokenLifeS: number | undefined;
  readonly #asks = new Map<string, DeviceAsk>();
  readonly #renewals = new Map<string, RenewalKey>();

  loginOf(token: string | undefined): string | undefined {
    return this.logins.get(token ?? '');
  }

  /** The person types the code and lets the app in, or refuses. */
  typeCode(userCode: string, login: string | 'refused'): void {
    const ask = [...this.#asks.values()].find((one) => one.userCode === userCode);
    if (ask === undefined) throw new Error(`No app shows the code ${userCode}.`);
    if (login === 'refused') ask.isRefused = true;
    else ask.login = login;
  }

  /** The person takes the app's access away. */
  revoke(login: string): void {
    for (const [token, whose] of this.logins) if (whose === login) this.logins.delete(token);
    for (const [key, renewal] of this.#renewals) if (renewal.login === login) this.#renewals.delete(key);
  }

  /** Answers as the sign-in pages do, where a refusal too has the status 200. */
  answer(path: string, sent: URLSearchParams): Answer | undefined {
    if (path === '/login/device/code') return told(this.#newCode());
    if (path !== '/login/oauth/access_token') return undefined;
    if (sent.get('grant_type') === 'refresh_token') return told(this.#renewed(sent.get('refresh_token')));
    return told(this.#signedIn(sent.get('device_code')));
  }

  #newCode() {
    const letters = randomBytes(4).toString('hex').toUpperCase();
    const ask = { userCode: `${letters.slice(0, 4)}-${letters.slice(4)}` };
    const code = randomBytes(20).toString('hex');
    this.#asks.set(code, ask);
    return {
      device_code: code,
      user_code: ask.userCode,
      verification_uri: 'https://github.com/login/device',
      expires_in: 900,
      interval: 1,
    };
  }

  #signedIn(code: string | null) {
    const ask = this.#asks.get(code ?? '');
    if (ask === undefined) return refusal('incorrect_device_code');
    if (ask.isRefused) return refusal('access_denied');
    if (ask.login === undefined) return refusal('authorization_pending');
    this.#asks.delete(code ?? '');
    return this.#newToken(ask.login);
  }

  #renewed(key: string | null) {
    const renewal = this.#renewals.get(key ?? '');
    if (renewal === undefined) return refusal('bad_refresh_token');
    this.#renewals.delete(key ?? '');
    this.logins.delete(renewal.token);
    return this.#newToken(renewal.login);
  }

  #newToken(login: string) {
    const token = `ghu_${randomBytes(18).toString('hex')}`;
    this.logins.set(token, login);
    const answer = { access_token: token, token_type: 'bearer', scope: 'repo,workflow' };
    if (this.tokenLifeS === undefined) return answer;
    const key = `ghr_${randomBytes(18).toString('hex')}`;
    this.#renewals.set(key, { login, token });
    return {
      ...answer,
      expires_in: this.tokenLifeS,
      refresh_token: key,
      refresh_token_expires_in: REFRESH_LIFE_S,
    };
  }
}

function told(body: unknown): Answer {
  return { status: 200, body };
}

function refusal(error: string) {
  return { error, error_description: `The request was refused: ${error}.` };
}
