import { settingFrom } from '../../shared/common/environment.ts';
import { parseUrl } from '../../shared/common/parseUrl.ts';
import type { BuildSharing } from '../../shared/records/sharing.ts';
import { settledWithin } from '../common/settledWithin.ts';

/** How long the endpoint may take to answer. */
const SEND_LIMIT_MS = 10_000;
const EVENTS_PATH = '/api/send';

export interface TelemetryConfig {
  readonly enabled: boolean;
  /** Where events go; nothing in a build that sends none. */
  readonly endpoint: string | undefined;
  readonly websiteId: string;
}

export interface TelemetryClient {
  /** Whether the endpoint took it. */
  send(body: object): Promise<boolean>;
  /** Lets what is on its way finish, for so long. */
  close(ms: number): Promise<void>;
}

/** A build without a website id sends nothing, nor does one whose environment says so. */
export function resolveTelemetryConfig(
  env: Readonly<Record<string, string | undefined>>,
  build: BuildSharing | undefined,
): TelemetryConfig {
  const websiteId = build?.websiteId ?? '';
  const endpoint = websiteId === '' ? undefined : endpointOf(build?.host ?? '');
  const enabled = endpoint !== undefined && settingFrom(env, 'TELEMETRY') !== 'off';
  return { enabled, endpoint: enabled ? endpoint : undefined, websiteId };
}

function endpointOf(host: string): string | undefined {
  const url = parseUrl(host.trim());
  if (url === undefined || url.hostname === '') return undefined;
  const path = url.pathname.replace(/\/+$/, '');
  return `${url.origin}${path.endsWith(EVENTS_PATH) ? path : `${path}${EVENTS_PATH}`}`;
}

/** Posts events to the build's endpoint. A request names the build and nobody. */
export function telemetryClient(
  { endpoint }: Pick<TelemetryConfig, 'endpoint'>,
  version: string,
): TelemetryClient {
  if (endpoint === undefined) return { send: async () => false, close: async () => {} };
  const sending = new Set<Promise<boolean>>();
  const closing = new AbortController();
  const post = async (body: object): Promise<boolean> => {
    try {
      const answer = await fetch(endpoint, {
        method: 'POST',
        headers: {
          'content-type': 'application/json',
          'user-agent': `steerwright-3000/${version} telemetry`,
        },
        body: JSON.stringify(body),
        redirect: 'error',
        signal: AbortSignal.any([closing.signal, AbortSignal.timeout(SEND_LIMIT_MS)]),
      });
      await answer.body?.cancel();
      return answer.ok;
    } catch {
      return false;
    }
  };
  return {
    async send(body) {
      const sent = post(body);
      sending.add(sent);
      return sent.finally(() => sending.delete(sent));
    },
    async close(ms) {
      await settledWithin(Promise.all(sending), ms);
      closing.abort();
    },
  };
}
