import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { answerFor } from './outsideFetch.ts';

/** How a vendor sees the account that a credential belongs to. */
export interface VendorAccount {
  /** What is left, in percent; of the week where a second figure is given. Nothing where the vendor doesn't tell. */
  readonly left?: readonly [number, number?];
  /** It refuses instead. */
  readonly refusal?: { readonly status: number; readonly retryAfter?: string };
  readonly credits?: boolean;
  readonly savedResets?: number;
  /** How long it takes to answer. */
  readonly takesMs?: number;
}

const HOUR_S = 3_600;

/**
 * The vendors' usage addresses on loopback, each in its own form, and one that renews sign-ins. A credential that no account has is refused, as one that
 * was revoked.
 */
export class Vendors {
  /** By credential. */
  readonly accounts = new Map<string, VendorAccount>();
  /** Each request as its host and credential. */
  readonly asked: string[] = [];
  /** Nobody can be reached. */
  isDown = false;
  readonly #closing: (() => void)[] = [];

  static async start(t: { readonly after: (end: () => unknown) => void }): Promise<Vendors> {
    const vendors = new Vendors();
    t.after(() => vendors.close());
    for (const [host, answer] of Object.entries(USAGE)) {
      const server = createServer(
        (request, response) => void vendors.#serve(host, answer, request, response),
      );
      await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
      const { port } = server.address() as AddressInfo;
      vendors.#closing.push(answerFor(host, `http://127.0.0.1:${port}`), () => {
        server.closeAllConnections();
        server.close();
      });
    }
    return vendors;
  }

  close(): void {
    for (const close of this.#closing) close();
  }

  async #serve(
    host: string,
    { path, bodyOf }: Usage,
    { url, headers }: IncomingMessage,
    response: ServerResponse,
  ): Promise<void> {
    if (this.isDown) {
      response.destroy();
      return;
    }
    const credential = headers.authorization?.replace('Bearer ', '') ?? '';
    this.asked.push(`${host} ${credential}`);
    const account = this.accounts.get(credential);
    if (account?.takesMs !== undefined) {
      await new Promise((resolve) => setTimeout(resolve, account.takesMs));
    }
    const { status, retryAfter } = account?.refusal ?? { status: account ? 200 : 401 };
    const isThere = url === path;
    response.writeHead(isThere ? status : 404, {
      'content-type': 'application/json',
      ...(retryAfter !== undefined && { 'retry-after': retryAfter }),
    });
    response.end(JSON.stringify(isThere && status === 200 ? bodyOf(account ?? {}) : { error: 'refused' }));
  }
}

interface Usage {
  readonly path: string;
  readonly bodyOf: (account: VendorAccount) => unknown;
}

const USAGE: Readonly<Record<string, Usage>> = {
  // Whoever asks for a new sign-in is refused.
  'auth.openai.com': { path: '/oauth/token', bodyOf: () => ({}) },
  'chatgpt.com': {
    path: '/backend-api/wham/usage',
    bodyOf: ({ left: [session = 100, week = 100] = [], credits, savedResets }) => ({
      plan_type: 'plus',
      rate_limit: {
        allowed: session > 0,
        limit_reached: session === 0,
        primary_window: {
          used_percent: 100 - session,
          limit_window_seconds: 5 * HOUR_S,
          reset_after_seconds: 2 * HOUR_S,
        },
        secondary_window: {
          used_percent: 100 - week,
          limit_window_seconds: 168 * HOUR_S,
          reset_after_seconds: 100 * HOUR_S,
        },
      },
      ...(savedResets !== undefined && { rate_limit_reset_credits: { available_count: savedResets } }),
      ...(credits !== undefined && { credits: { has_credits: credits, unlimited: false, balance: null } }),
    }),
  },
  'api.anthropic.com': {
    path: '/api/oauth/usage',
    bodyOf: ({ left: [session = 100, week = 100] = [], credits = false }) => {
      const window = (left: number, hours: number) => ({
        utilization: 100 - left,
        resets_at: new Date(Date.now() + hours * HOUR_S * 1000).toISOString(),
      });
      return {
        five_hour: window(session, 2),
        seven_day: window(week, 100),
        seven_day_opus: null,
        iguana: window(50, 9),
        extra_usage: { is_enabled: credits, utilization: credits ? 0 : null },
        limits: [{ kind: 'session', percent: 100 - session }],
      };
    },
  },
  'api.x.ai': {
    path: '/v1/api-key',
    bodyOf: ({ left }) => ({
      name: 'ambrovex',
      api_key_blocked: false,
      ...(left && { remaining_credits: left[0] * 2, credit_limit: 200 }),
    }),
  },
};
