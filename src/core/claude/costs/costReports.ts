import { randomBytes } from 'node:crypto';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { BodyTooLargeError, readBoundedBody } from '../../common/boundedBody.ts';
import type { ChildEnvironment } from '../../processes/hostEnv.ts';
import type { ClaudeCallCost } from './callCost.ts';
import type { CollectorSignal } from './collector.ts';
import type { ClaudeReportForward } from './companyCollector.ts';
import { readReportedCosts } from './otlpLogs.ts';

/** The largest export that is taken in. */
export const CLAUDE_COST_REPORT_BODY_MAX = 4 * 1_024 * 1_024;

export interface CostSubscriber {
  readonly sessionId: string;
  readonly onCost: (cost: ClaudeCallCost) => void;
  /** Where else the client's reports belong. */
  readonly forward?: ClaudeReportForward | undefined;
  readonly log: (line: string) => void;
}

export interface CostSubscription {
  /** What makes a client report here. */
  readonly env: ChildEnvironment;
  end(): void;
}

/**
 * Takes the cost reports of the clients that the app started, on this computer alone. Each client gets an address
 * of its own that nobody can guess; the receiver runs only while one of them reports.
 */
export class ClaudeCostReports {
  readonly #subscribers = new Map<string, CostSubscriber>();
  #listening: Promise<Server> | undefined;

  /** Rejects when the receiver cannot run. */
  async subscribe(subscriber: CostSubscriber): Promise<CostSubscription> {
    const key = randomBytes(24).toString('base64url');
    this.#subscribers.set(key, subscriber);
    try {
      this.#listening ??= listen((request, response) => void this.#receive(request, response));
      const address = (await this.#listening).address();
      if (address === null || typeof address === 'string') throw new Error('The receiver has no port.');
      const env = reportingEnvironment(`http://127.0.0.1:${address.port}/${key}`, subscriber.forward);
      return { env, end: () => this.#leave(key) };
    } catch (error) {
      this.#leave(key);
      throw error;
    }
  }

  #leave(key: string): void {
    if (!this.#subscribers.delete(key) || this.#subscribers.size > 0) return;
    void this.#listening?.then(
      (server) => server.close(),
      () => {},
    );
    this.#listening = undefined;
  }

  async #receive(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const [, key = '', , signal] = (request.url ?? '').split('/');
    const subscriber = this.#subscribers.get(key);
    if (subscriber === undefined || request.method !== 'POST' || !isSignal(signal)) {
      response.writeHead(404).end();
      return;
    }
    const { 'content-type': contentType = '' } = request.headers;
    try {
      const body = await readBoundedBody(request, CLAUDE_COST_REPORT_BODY_MAX);
      if (signal === 'logs') tellCosts(subscriber, body, contentType);
      response.writeHead(200, { 'content-type': contentType }).end(contentType.includes('json') ? '{}' : '');
      await subscriber.forward?.send(signal, body);
    } catch (error) {
      if (!response.headersSent) {
        response.writeHead(error instanceof BodyTooLargeError ? 413 : 400, { connection: 'close' }).end();
      }
      subscriber.log(`a report of the client did not go through: ${String(error)}`);
    }
  }
}

/** A cost belongs to the session that its record names, and to no other. */
function tellCosts({ sessionId, onCost }: CostSubscriber, body: Buffer, contentType: string): void {
  for (const reported of readReportedCosts(body, contentType)) {
    if (reported.sessionId === sessionId) onCost(reported.cost);
  }
}

function isSignal(signal: string | undefined): signal is CollectorSignal {
  return signal === 'logs' || signal === 'metrics';
}

/** The client batches its exports; a short wait lets most of them come before their turn has ended. */
function reportingEnvironment(address: string, forward: ClaudeReportForward | undefined): ChildEnvironment {
  return {
    CLAUDE_CODE_ENABLE_TELEMETRY: '1',
    OTEL_LOGS_EXPORTER: 'otlp',
    OTEL_LOGS_EXPORT_INTERVAL: '1000',
    OTEL_EXPORTER_OTLP_LOGS_ENDPOINT: `${address}/v1/logs`,
    OTEL_EXPORTER_OTLP_LOGS_PROTOCOL: forward?.formatOf('logs') ?? 'http/protobuf',
    OTEL_METRICS_EXPORTER: forward?.formatOf('metrics') ? 'otlp' : 'none',
    OTEL_EXPORTER_OTLP_METRICS_ENDPOINT: `${address}/v1/metrics`,
    OTEL_EXPORTER_OTLP_METRICS_PROTOCOL: forward?.formatOf('metrics') ?? 'http/protobuf',
    // The company's authorization is for its own collector.
    OTEL_EXPORTER_OTLP_HEADERS: '',
    OTEL_EXPORTER_OTLP_LOGS_HEADERS: '',
    OTEL_EXPORTER_OTLP_METRICS_HEADERS: '',
    OTEL_EXPORTER_OTLP_COMPRESSION: 'none',
  };
}

async function listen(
  onRequest: (request: IncomingMessage, response: ServerResponse) => void,
): Promise<Server> {
  const server = createServer(onRequest);
  await new Promise<void>((resolve, reject) => {
    server.on('error', reject).listen(0, '127.0.0.1', resolve);
  });
  server.unref();
  return server;
}
