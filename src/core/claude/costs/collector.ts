import { readFileSync } from 'node:fs';
import { request as httpRequest } from 'node:http';
import { Agent, request as httpsRequest } from 'node:https';
import type { LookupFunction } from 'node:net';
import { getCACertificates } from 'node:tls';

/** How long a collector may take to answer. */
const COLLECTOR_LIMIT_MS = 10_000;

/** A company's certificate authority, and the certificate and key that the person shows its collector. */
export interface CertificateFiles {
  readonly authority?: string;
  readonly certificate?: string;
  readonly key?: string;
}

export type CollectorSignal = 'logs' | 'metrics';

export interface OtlpPost {
  /** The signal's whole address. */
  readonly url: string;
  readonly body: Buffer | string;
  readonly contentType?: 'application/json' | 'application/x-protobuf';
  readonly headers?: Readonly<Record<string, string>>;
  readonly agent?: Agent | undefined;
  /** The connection's own name lookup, which can refuse where it leads. */
  readonly lookup?: LookupFunction | undefined;
}

/** An agent that trusts the company's authority beside the usual ones, and shows the person's certificate. */
export function collectorAgent(files: CertificateFiles): Agent {
  return new Agent(certificatesOf(files));
}

/** Posts one export over OTLP/HTTP; rejects when the collector can't be reached or refuses it. */
export function postOtlpHttp({ url, body, contentType, headers, agent, lookup }: OtlpPost): Promise<void> {
  const isSecure = new URL(url).protocol === 'https:';
  return new Promise((resolve, reject) => {
    const request = (isSecure ? httpsRequest : httpRequest)(url, {
      method: 'POST',
      headers: { ...headers, 'content-type': contentType ?? 'application/json' },
      timeout: COLLECTOR_LIMIT_MS,
      ...(isSecure && agent ? { agent } : {}),
      ...(lookup && { lookup }),
    });
    request.on('timeout', () => request.destroy(new Error('The collector did not answer in time.')));
    request.on('error', reject).on('response', (response) => {
      const { statusCode = 0 } = response.resume();
      if (statusCode >= 200 && statusCode < 300) resolve();
      else reject(new Error(`The collector answered ${statusCode}.`));
    });
    request.end(body);
  });
}

const GRPC_PATHS: Readonly<Record<CollectorSignal, string>> = {
  logs: '/opentelemetry.proto.collector.logs.v1.LogsService/Export',
  metrics: '/opentelemetry.proto.collector.metrics.v1.MetricsService/Export',
};

export interface GrpcPost {
  /** The collector's address, whatever the signal. */
  readonly url: string;
  readonly signal: CollectorSignal;
  readonly body: Buffer;
  readonly headers: Readonly<Record<string, string>>;
  readonly certificates: CertificateFiles;
}

/** Calls a collector's gRPC service with one export; rejects as the HTTP form does. */
export async function postOtlpGrpc({ url, signal, body, headers, certificates }: GrpcPost): Promise<void> {
  // Hardly any company's collector needs it, and every start of the core would pay for it.
  const { connect } = await import('node:http2');
  const collector = connect(new URL(url).origin, certificatesOf(certificates));
  const call = new Promise<void>((resolve, reject) => {
    collector.on('error', reject);
    const stream = collector.request({
      ...headers,
      ':method': 'POST',
      ':path': GRPC_PATHS[signal],
      'content-type': 'application/grpc',
      te: 'trailers',
    });
    const settle = ({ 'grpc-status': status }: { 'grpc-status'?: string | string[] | undefined }) => {
      if (status === '0') resolve();
      else if (status !== undefined)
        reject(new Error(`The collector answered with the gRPC status ${status}.`));
    };
    // A refusal without a body has its status among the headers.
    stream.on('response', settle).on('trailers', settle).on('error', reject).resume();
    stream.on('end', () => reject(new Error('The collector gave no status.')));
    stream.setTimeout(COLLECTOR_LIMIT_MS, () => reject(new Error('The collector did not answer in time.')));
    const prefix = Buffer.alloc(5);
    prefix.writeUInt32BE(body.length, 1);
    stream.end(Buffer.concat([prefix, body]));
  });
  await call.finally(() => collector.destroy());
}

function certificatesOf({ authority, certificate, key }: CertificateFiles) {
  return {
    ...(authority && { ca: [...getCACertificates('default'), readFileSync(authority, 'utf8')] }),
    ...(certificate && { cert: readFileSync(certificate) }),
    ...(key && { key: readFileSync(key) }),
  };
}
