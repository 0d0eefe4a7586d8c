import { rmSync } from 'node:fs';
import { isIP } from 'node:net';
import { z } from 'zod';
import { errorWords } from '../../shared/common/errorWords.ts';
import { type ParsedUrl, parseUrl } from '../../shared/common/parseUrl.ts';
import {
  USAGE_REPORT_FORMATS,
  type UsageConnectionAnswer,
  type UsageConnectionProblem,
  type UsageConnectionSave,
  type UsageConnectionSaved,
  type UsageConnectionView,
} from '../../shared/records/usageConnection.ts';
import { postOtlpHttp } from '../claude/costs/collector.ts';
import { addressKind, neverReachable } from '../common/addressKind.ts';
import { checkedLookup, type Resolver, resolveBySystem } from '../common/checkedLookup.ts';
import { QueueOfOne } from '../common/queueOfOne.ts';
import { RecordFile } from '../common/recordFile.ts';
import { settledWithin } from '../common/settledWithin.ts';
import type { AppKeys } from '../secrets/contract.ts';
import { bodyOf, entriesOf, type Signal } from './otlp.ts';
import type { UsageReportDestination } from './usageReporter.ts';

/** The connection's file in the data folder. */
export const USAGE_CONNECTION_FILE = 'usage-connection.json';
/** What comes within this time goes out together. */
export const CONNECTION_SEND_MS = 10_000;
/** How long the last of it may hold up the app's end. */
export const QUIT_SEND_MS = 2_000;
/** Of what waits for a locked keyring, the newest entries of a signal. */
const WAITING_MAX = 2_000;

const SIGNALS: readonly Signal[] = ['metrics', 'traces', 'logs'];
const HEADER_NAME = /^[!#$%&'*+.^_`|~0-9a-z-]+$/i;
const HEADER_VALUE = /^[\t\x20-\x7e]+$/;
/** The request's own, and those that speak for somebody else. */
const NEVER_SENT =
  /^(?:host|connection|content-.*|transfer-encoding|te|trailer|upgrade|expect|keep-alive|cookie|proxy-.*|sec-.*)$/i;

const connectionSchema = z.object({
  endpoint: z.string(),
  format: z.enum(USAGE_REPORT_FORMATS),
  withWords: z.boolean(),
  /** Each header's value by its reference in Secrets. */
  headers: z.record(z.string(), z.string()),
});
type Connection = z.infer<typeof connectionSchema>;

/** The hosts that a company's own setup already reports to. */
export interface CompanyHosts {
  /** It has the work of every model. */
  readonly allWork: readonly string[];
  /** Claude's own client reports there. */
  readonly claudeWork?: string | undefined;
}

export interface UsageConnectionOptions {
  readonly file: string;
  readonly keys: Pick<AppKeys, 'offered' | 'keepHidden' | 'forgetHidden' | 'release'>;
  readonly resolve?: Resolver;
  readonly now?: () => number;
  readonly warn?: (line: string) => void;
}

/** Settles with the promise, or once the app's end has waited long enough. */
export async function withinQuit(work: Promise<unknown>): Promise<void> {
  await settledWithin(work, QUIT_SEND_MS);
}

/** The one collector of the captain's own, where their usage goes. Its headers' values lie in Secrets alone. */
export class UsageConnection {
  readonly #options: UsageConnectionOptions;
  readonly #file: RecordFile<Connection | null>;
  readonly #changes = new QueueOfOne();
  readonly #answers = new Map<Signal, UsageConnectionAnswer>();
  #connection: Connection | null;
  #isUnreadable: boolean;
  #waiting = new Map<Signal, readonly object[]>();
  /** Changes with whoever reads the reports, so that none reaches a reader that it wasn't written for. */
  #reader = Symbol();
  #timer: NodeJS.Timeout | undefined;
  /** As they were given out last; asked for again after a change. */
  #headers: Promise<Readonly<Record<string, string>> | 'locked' | 'gone'> | undefined;

  constructor(options: UsageConnectionOptions) {
    this.#options = options;
    this.#file = new RecordFile(options.file, connectionSchema.nullable(), null);
    const read = this.#read();
    this.#connection = read.connection;
    this.#isUnreadable = read.isUnreadable;
  }

  view(): UsageConnectionView {
    const { endpoint, format, headers = {}, withWords } = this.#connection ?? {};
    return {
      connection:
        endpoint !== undefined && format !== undefined && withWords !== undefined
          ? { endpoint, format, withWords, headers: Object.keys(headers) }
          : null,
      unreadable: this.#isUnreadable,
      answers: [...this.#answers.values()],
    };
  }

  /** Checks all of it before anything is kept. A refused save leaves the connection as it was. */
  save(wanted: UsageConnectionSave): Promise<UsageConnectionSaved> {
    return this.#changes.run(async (): Promise<UsageConnectionSaved> => {
      const refused = (problem: UsageConnectionProblem) => ({ saved: false, problem }) as const;
      const before = this.#connection;
      const url = parseUrl(wanted.endpoint.trim());
      if (url === undefined || !isUsable(url)) return refused('address');
      const endpoint = url.href.replace(/\/+$/, '');
      const problem = (await this.#placeProblem(url)) ?? headerProblem(wanted.headers);
      if (problem) return refused(problem);
      const kept = before?.endpoint === endpoint ? before.headers : {};
      if (wanted.headers.some(({ name, value }) => !value && keptFor(kept, name) === undefined)) {
        return refused('header-value');
      }
      const { keys } = this.#options;
      if (wanted.headers.some(({ value }) => value) && !keys.offered()) return refused('no-secrets');

      const fresh: string[] = [];
      let next: Connection;
      try {
        const headers = await this.#keepHeaders(wanted.headers, kept, fresh);
        if (headers === 'locked') {
          await this.#forget(fresh);
          return refused('secrets-locked');
        }
        next = { endpoint, format: wanted.format, withWords: wanted.withWords, headers };
        this.#file.write(next);
      } catch (error) {
        await this.#forget(fresh);
        throw error;
      }
      if (before && !isSameReader(before, next)) this.#drop();
      this.#connection = next;
      this.#headers = undefined;
      this.#answers.clear();
      const named = Object.values(next.headers);
      await this.#forget(Object.values(before?.headers ?? {}).filter((ref) => !named.includes(ref)));
      return { saved: true };
    });
  }

  remove(): Promise<null> {
    return this.#changes.run(async () => {
      const refs = Object.values(this.#connection?.headers ?? {});
      rmSync(this.#options.file, { force: true });
      this.#drop();
      this.#connection = null;
      this.#isUnreadable = false;
      this.#headers = undefined;
      this.#answers.clear();
      await this.#forget(refs);
      return null;
    });
  }

  /** The connection as a destination. It stands aside for a host that a company's setup already reports to. */
  destinations(company?: CompanyHosts): readonly UsageReportDestination[] {
    if (this.#connection === null) return [];
    const { endpoint, format, withWords } = this.#connection;
    const { host } = new URL(endpoint);
    if (company?.allWork.includes(host)) return [];
    const leavesOut = company?.claudeWork === host ? 'claude-client' : undefined;
    const reader = this.#reader;
    const post: UsageReportDestination['post'] = async (signal, body) => {
      if (reader === this.#reader) this.#take(signal, body);
    };
    return [{ format, withWords, leavesOut, post }];
  }

  /** Sends what waits, and takes no more time afterwards. */
  async stop(): Promise<void> {
    await this.#send();
    clearTimeout(this.#timer);
  }

  #read(): { readonly connection: Connection | null; readonly isUnreadable: boolean } {
    const connection = this.#file.read();
    return { connection, isUnreadable: connection === null && !this.#file.isReadable() };
  }

  #take(signal: Signal, body: object): void {
    const entries = entriesOf(signal, body);
    if (entries.length === 0) return;
    this.#waiting.set(signal, [...(this.#waiting.get(signal) ?? []), ...entries].slice(-WAITING_MAX));
    this.#sendLater();
  }

  #sendLater(): void {
    this.#timer ??= setTimeout(() => void this.#send(), CONNECTION_SEND_MS).unref();
  }

  #drop(): void {
    this.#reader = Symbol();
    this.#waiting.clear();
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }

  async #send(): Promise<void> {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    const connection = this.#connection;
    if (connection === null || this.#waiting.size === 0) return;
    this.#headers ??= this.#releaseHeaders(connection.headers);
    const headers = await this.#headers;
    // It was changed meanwhile: what waits goes where it is meant to now.
    if (connection !== this.#connection) return this.#send();
    if (headers === 'locked') {
      this.#headers = undefined;
      this.#sendLater();
      return;
    }
    const batches = this.#waiting;
    this.#waiting = new Map();
    await Promise.all(
      SIGNALS.map(async (signal) => {
        const entries = batches.get(signal);
        if (entries !== undefined) await this.#post(connection, headers, signal, entries);
      }),
    );
  }

  async #post(
    { endpoint }: Connection,
    headers: Readonly<Record<string, string>> | 'gone',
    signal: Signal,
    entries: readonly object[],
  ): Promise<void> {
    const { now = Date.now, warn = console.warn } = this.#options;
    let problem: string | null = null;
    try {
      if (headers === 'gone') throw new Error('A header of the connection is no longer in Secrets.');
      const url = new URL(endpoint);
      await postOtlpHttp({
        url: `${endpoint}/v1/${signal}`,
        body: JSON.stringify(bodyOf(signal, entries)),
        headers,
        lookup: checkedLookup(url.hostname.replace(/^\[|\]$/g, ''), this.#resolver, (addresses) => {
          const wrong = placeProblemOf(url.protocol, addresses);
          if (wrong) throw new Error('The address leads somewhere that the app does not connect to.');
        }),
      });
    } catch (error) {
      problem = errorWords(error);
      warn(`[usage report] ${collectorName(endpoint)} unreachable for a ${signal} batch`);
    }
    this.#answers.set(signal, { signal, at: now(), problem });
  }

  get #resolver(): Resolver {
    return this.#options.resolve ?? resolveBySystem;
  }

  async #placeProblem({ hostname, protocol }: ParsedUrl): Promise<UsageConnectionProblem | undefined> {
    const host = hostname.replace(/^\[|\]$/g, '');
    const addresses = isIP(host) ? [host] : await this.#resolver(host).catch(() => []);
    return addresses.length === 0 ? 'not-found' : placeProblemOf(protocol, addresses);
  }

  /** Keeps the new values, whose references it adds to `fresh`, and answers each header's reference. */
  async #keepHeaders(
    wanted: UsageConnectionSave['headers'],
    kept: Connection['headers'],
    fresh: string[],
  ): Promise<Connection['headers'] | 'locked'> {
    const headers: Record<string, string> = {};
    for (const { name, value } of wanted) {
      const ref = value
        ? await this.#options.keys.keepHidden(`Usage reporting: ${name}`, value, { keptFor: 'usage-report' })
        : keptFor(kept, name);
      if (ref === undefined) return 'locked';
      if (value) fresh.push(ref);
      headers[name] = ref;
    }
    return headers;
  }

  async #releaseHeaders(
    refs: Connection['headers'],
  ): Promise<Readonly<Record<string, string>> | 'locked' | 'gone'> {
    const headers: Record<string, string> = {};
    for (const [name, ref] of Object.entries(refs)) {
      const released = await this.#options.keys.release(ref, 'usage-report');
      if (released.kind !== 'value') return released.kind;
      headers[name] = Buffer.from(released.bytes).toString();
      released.bytes.fill(0);
    }
    return headers;
  }

  async #forget(refs: readonly string[]): Promise<void> {
    for (const ref of refs) await this.#options.keys.forgetHidden(ref);
  }
}

/** A collector as a log line names it. */
export function collectorName(address: string): string {
  const { hostname, port, protocol } = new URL(address);
  return `${hostname}:${port || (protocol === 'https:' ? 443 : 80)}`;
}

/** Whether what was written for one connection may go to the next: the same tool in the same place, told no less. */
function isSameReader(before: Connection, next: Connection): boolean {
  const isToldLess = before.withWords && !next.withWords;
  return before.endpoint === next.endpoint && before.format === next.format && !isToldLess;
}

function isUsable({ protocol, hostname, username, password, search, hash }: ParsedUrl): boolean {
  const isWeb = protocol === 'https:' || protocol === 'http:';
  return isWeb && hostname !== '' && username === '' && password === '' && search === '' && hash === '';
}

function placeProblemOf(
  protocol: string,
  addresses: readonly string[],
): 'destination' | 'plain-http' | undefined {
  if (addresses.some(neverReachable)) return 'destination';
  const isHere = addresses.every((address) => addressKind(address) === 'local');
  return protocol === 'http:' && !isHere ? 'plain-http' : undefined;
}

function headerProblem(headers: UsageConnectionSave['headers']): 'header' | undefined {
  const names = headers.map(({ name }) => name.toLowerCase());
  const isWrong = headers.some(
    ({ name, value }) =>
      !HEADER_NAME.test(name) || NEVER_SENT.test(name) || (value && !HEADER_VALUE.test(value)),
  );
  return isWrong || new Set(names).size < names.length ? 'header' : undefined;
}

/** Headers are the same in any case. */
function keptFor(kept: Readonly<Record<string, string>>, name: string): string | undefined {
  return Object.entries(kept).find(([one]) => one.toLowerCase() === name.toLowerCase())?.[1];
}
