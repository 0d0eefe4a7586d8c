import { z } from 'zod';
import { hostEnv } from '../../processes/hostEnv.ts';
import { outputOf } from '../../processes/runProgram.ts';
import { environmentOf, textIn } from '../access/bedrockKeys.ts';
import {
  type CertificateFiles,
  type CollectorSignal,
  collectorAgent,
  postOtlpGrpc,
  postOtlpHttp,
} from './collector.ts';

type Environment = Readonly<Record<string, unknown>>;
export type OtlpProtocol = 'grpc' | 'http/protobuf' | 'http/json';

interface Destination {
  readonly url: string;
  readonly protocol: OtlpProtocol;
  readonly headers: Readonly<Record<string, string>>;
}

/** Where a company has the client send its reports. */
export interface CompanyCollector {
  readonly logs?: Destination;
  readonly metrics?: Destination;
  /** A command that prints further headers as a JSON object. */
  readonly headersHelper?: string;
  readonly certificates: CertificateFiles;
}

/**
 * The collector that the client would report to; nothing when it reports to none. "client-only" when it reports in
 * a way that only the client itself can.
 */
export function companyCollector(
  settings: unknown,
  inherited: Environment,
): CompanyCollector | 'client-only' | undefined {
  const env = { ...inherited, ...environmentOf(settings) };
  if (!/^(1|true|yes|on)$/i.test(textIn(env, 'CLAUDE_CODE_ENABLE_TELEMETRY') ?? '')) return undefined;
  const exporters = [exportersIn(env, 'OTEL_LOGS_EXPORTER'), exportersIn(env, 'OTEL_METRICS_EXPORTER')];
  if (exporters.flat().some((exporter) => exporter !== 'otlp')) return 'client-only';
  const [logs, metrics] = exporters.map((names) => names.length > 0);
  if (!logs && !metrics) return undefined;
  const certificates = {
    authority: textIn(env, 'OTEL_EXPORTER_OTLP_CERTIFICATE'),
    certificate: textIn(env, 'OTEL_EXPORTER_OTLP_CLIENT_CERTIFICATE'),
    key: textIn(env, 'OTEL_EXPORTER_OTLP_CLIENT_KEY'),
  };
  const headersHelper = textIn(Object(settings), 'otelHeadersHelper');
  return {
    ...(logs && { logs: destination(env, 'logs') }),
    ...(metrics && { metrics: destination(env, 'metrics') }),
    ...(headersHelper && { headersHelper }),
    certificates: Object.fromEntries(Object.entries(certificates).filter(([, file]) => file !== undefined)),
  };
}

function exportersIn(env: Environment, name: string): readonly string[] {
  const names = (textIn(env, name) ?? '').split(',').map((exporter) => exporter.trim());
  return names.filter((exporter) => exporter !== '' && exporter !== 'none');
}

/** A signal's own values come before those for every signal. */
function destination(env: Environment, signal: CollectorSignal): Destination {
  const own = (name: string) => textIn(env, `OTEL_EXPORTER_OTLP_${signal.toUpperCase()}_${name}`);
  const common = (name: string) => textIn(env, `OTEL_EXPORTER_OTLP_${name}`);
  const protocol = own('PROTOCOL') ?? common('PROTOCOL');
  const isGrpc = protocol === 'grpc';
  const base = (common('ENDPOINT') ?? `http://localhost:${isGrpc ? 4_317 : 4_318}`).replace(/\/$/, '');
  return {
    url: own('ENDPOINT') ?? (isGrpc ? base : `${base}/v1/${signal}`),
    protocol: isGrpc ? 'grpc' : protocol === 'http/json' ? 'http/json' : 'http/protobuf',
    headers: headersIn(own('HEADERS') ?? common('HEADERS') ?? ''),
  };
}

/** Such as "authorization=Bearer%20abc,x-team=heron". */
function headersIn(text: string): Readonly<Record<string, string>> {
  const pairs = text.split(',').flatMap((pair) => {
    const [name = '', ...value] = pair.split('=');
    return name.trim() === '' ? [] : [[name.trim().toLowerCase(), decoded(value.join('=').trim())] as const];
  });
  return Object.fromEntries(pairs);
}

function decoded(value: string): string {
  try {
    return decodeURIComponent(value);
  } catch {
    return value;
  }
}

const HELPER_LIMIT_MS = 30_000;
/** How long the helper's headers hold, as the client itself keeps them. */
const HELPER_HEADERS_MS = 29 * 60_000;
const helperHeaders = z.record(z.string(), z.string());

/** Sends on to a company's collector what the client would have sent it, with the company's own authorization. */
export class ClaudeReportForward {
  readonly #collector: CompanyCollector;
  readonly #now: () => number;
  #helped: { readonly at: number; readonly headers: Readonly<Record<string, string>> } | undefined;

  constructor(collector: CompanyCollector, now: () => number = Date.now) {
    this.#collector = collector;
    this.#now = now;
  }

  /** How the client has to write a signal's exports, so that they can go on as they came. */
  formatOf(signal: CollectorSignal): 'http/protobuf' | 'http/json' | undefined {
    const { [signal]: destination } = this.#collector;
    return destination && (destination.protocol === 'http/json' ? 'http/json' : 'http/protobuf');
  }

  async send(signal: CollectorSignal, body: Buffer): Promise<void> {
    const { [signal]: destination, certificates } = this.#collector;
    if (destination === undefined) return;
    const { url, protocol } = destination;
    const headers = { ...destination.headers, ...(await this.#helperHeaders()) };
    if (protocol === 'grpc') return postOtlpGrpc({ url, signal, body, headers, certificates });
    const contentType = protocol === 'http/json' ? 'application/json' : 'application/x-protobuf';
    return postOtlpHttp({ url, body, contentType, headers, agent: collectorAgent(certificates) });
  }

  /** Sends an export of the app's own, which is JSON whatever the client speaks; none where only gRPC is taken. */
  async sendJson(signal: CollectorSignal, body: string): Promise<void> {
    const { [signal]: destination, certificates } = this.#collector;
    if (destination === undefined || destination.protocol === 'grpc') return;
    const headers = { ...destination.headers, ...(await this.#helperHeaders()) };
    await postOtlpHttp({ url: destination.url, body, headers, agent: collectorAgent(certificates) });
  }

  async #helperHeaders(): Promise<Readonly<Record<string, string>>> {
    const { headersHelper } = this.#collector;
    if (headersHelper === undefined) return {};
    const at = this.#now();
    if (this.#helped === undefined || at - this.#helped.at >= HELPER_HEADERS_MS) {
      const [program, flag] = process.platform === 'win32' ? ['cmd.exe', '/c'] : ['/bin/sh', '-c'];
      const args = [flag, headersHelper];
      const printed = await outputOf({ program, args, env: hostEnv(), limitMs: HELPER_LIMIT_MS });
      this.#helped = { at, headers: helperHeaders.parse(JSON.parse(printed)) };
    }
    return this.#helped.headers;
  }
}
