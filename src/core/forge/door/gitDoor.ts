import { randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { Agent, request as sendRequest } from 'node:https';
import { getCACertificates } from 'node:tls';
import {
  END_OF_LINES,
  type PushCommands,
  packetLine,
  readPushCommands,
  refusedPush,
} from './pushCommands.ts';

export const TASK_KEY_HEADER = 'x-ambrovex-task';
/** A host that the captain's settings exempt from every proxy is known to git by a name that they can't mean. */
export const EXEMPT_SUFFIX = '.ambrovex.invalid';
/** The lines before a pack: thousands of refs fit. */
const COMMANDS_BYTES = 4 * 1024 * 1024;
const DEFAULT_BRANCH_MS = 60_000;

const BRANCH_ANSWER_MS = 10_000;
/** The first line of what a host has names its default branch. */
const BRANCH_ANSWER_BYTES = 64 * 1024;
/** All that git and its large files ask a host for. A host's API may lie beside it, and take the same sign-in. */
const GITS_OWN = /\/(?:info\/refs|git-(?:upload|receive)-pack|info\/lfs(?:\/[\w./-]*)?)$/;

const DEFAULT_BRANCH = 'the default branch moves by the merge card alone';
const MERGES_BY_OPTION = /^merge_request\.(?:merge_when_pipeline_succeeds|auto_merge)(?:=|$)/;

/** Where a task may write, on whatever host. */
export interface DoorGrant {
  /** The project's address on its host, as "github.com/acme/web", and the captain's fork of it. */
  readonly writesTo: () => readonly string[];
  /** As far as this computer knows it, for a host that tells none. */
  readonly defaultBranch: () => Promise<string>;
}

export interface GitDoorOptions {
  /** How git signs in to a host; nothing where the app doesn't. */
  readonly signIn: (host: string) => Promise<{ readonly user: string; readonly token: string } | undefined>;
  /** The host with its port, where it has one. */
  readonly addressOf: (host: string) => string;
  readonly now: () => number;
}

interface Granted extends DoorGrant {
  readonly task: string;
  /** What it could write to before: a project's new address leaves the tasks under way with the old one. */
  readonly before: Set<string>;
  /** The default branch of each place. */
  readonly branches: Map<string, { readonly name: string; readonly at: number }>;
}

/**
 * Through which the crewmates' git reaches the code hosts. It signs in for them, so that no token ever stands in a shell,
 * and reads what a push moves before it passes it on.
 */
export class GitDoor {
  readonly #options: GitDoorOptions;
  readonly #grants = new Map<string, Granted>();
  readonly #server: Server;
  readonly #agent: Agent;
  #port: Promise<number> | undefined;

  constructor(options: GitDoorOptions) {
    this.#options = options;
    // It goes out as the captain's own git does.
    this.#agent = new Agent({ keepAlive: true, proxyEnv: process.env, ca: trusted() } as Agent['options']);
    this.#server = createServer((request, response) => {
      this.#serve(request, response).catch(() => {
        if (!response.headersSent) response.writeHead(502);
        response.end('The code host could not be reached.\n');
      });
    });
    this.#server.requestTimeout = 0;
  }

  /** The key by which a task's git is known here, and the port. What a task started earlier goes on with the same key. */
  async grant(task: string, grant: DoorGrant): Promise<{ readonly key: string; readonly port: number }> {
    const [held, before] = [...this.#grants].find(([, one]) => one.task === task) ?? [];
    const key = held ?? randomBytes(24).toString('hex');
    const places = new Set([...(before?.before ?? []), ...grant.writesTo()]);
    this.#grants.set(key, { ...grant, task, before: places, branches: before?.branches ?? new Map() });
    this.#port ??= this.#listen();
    return { key, port: await this.#port };
  }

  withdraw(task: string): void {
    for (const [key, grant] of this.#grants) if (grant.task === task) this.#grants.delete(key);
  }

  close(): void {
    this.#server.close();
    this.#server.closeAllConnections();
    this.#agent.destroy();
  }

  async #listen(): Promise<number> {
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    this.#server.once('error', reject);
    this.#server.listen(0, '127.0.0.1', resolve);
    await promise;
    this.#server.unref();
    const address = this.#server.address();
    return typeof address === 'object' && address ? address.port : 0;
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // Large files' own program gives it once more with each redirect that it follows.
    const [key = ''] = String(request.headers[TASK_KEY_HEADER] ?? '').split(', ');
    const grant = this.#grants.get(key);
    const url = URL.parse(request.url ?? '');
    if (!grant || url?.protocol !== 'http:') {
      request.resume();
      response.writeHead(407).end('This task has ended, or the address is none of a code host.\n');
      return;
    }
    const host = url.hostname.replace(EXEMPT_SUFFIX, '');
    const signIn = GITS_OWN.test(url.pathname) ? await this.#options.signIn(host) : undefined;
    const isWrite =
      /\/git-receive-pack$/.test(url.pathname) || url.search.includes('service=git-receive-pack');
    // Large files are written beside a push, and by the same rule.
    const isLfsWrite = request.method !== 'GET' && url.pathname.includes('/info/lfs/');
    const place = placeOf(host, url.pathname);
    if ((isWrite || isLfsWrite) && !this.#mayWrite(grant, place)) {
      if (isWrite && request.method === 'GET') return refuseAdvertised(response, place);
      if (isWrite || !(await isLfsDownload(request))) {
        request.resume();
        response.writeHead(403).end(`This task does not write to ${place}.\n`);
        return;
      }
    }
    if (isWrite && request.method === 'POST')
      return this.#push(request, response, { grant, host, url, signIn });
    const body = isLfsWrite ? (bodies.get(request) ?? request) : request;
    await this.#pass(request, response, { grant, host, url, signIn }, body);
  }

  #mayWrite({ writesTo, before }: Granted, place: string): boolean {
    const own = [...writesTo(), ...before].map((address) => address.toLowerCase().replace(/\.git$/, ''));
    return own.includes(place.toLowerCase());
  }

  /** Reads what would move, and then lets the whole push through, or none of it. */
  async #push(request: IncomingMessage, response: ServerResponse, to: Target): Promise<void> {
    const { head, commands } = await pushHead(request);
    const reasonOf = commands === 'unreadable' ? undefined : await this.#refusals(to, commands);
    if (commands === 'unreadable' || commands.refs.some((ref) => reasonOf?.(ref))) {
      // Git reports what it is told only once its whole pack was taken.
      for await (const _ of request);
      const answer = commands === 'unreadable' ? undefined : refusedPush(commands, (ref) => reasonOf?.(ref));
      if (answer === undefined) response.writeHead(400).end('This push can not be read.\n');
      else response.writeHead(200, { 'content-type': 'application/x-git-receive-pack-result' }).end(answer);
      return;
    }
    async function* whole() {
      yield head;
      for await (const piece of request) yield piece as Buffer;
    }
    await this.#pass(request, response, to, whole());
  }

  async #refusals(to: Target, { refs, options }: PushCommands): Promise<(ref: string) => string | undefined> {
    const merging = options.find((option) => MERGES_BY_OPTION.test(option));
    // Git first tries a large push with an empty one.
    const branch = refs.length > 0 ? await this.#defaultBranch(to) : undefined;
    return (ref) => {
      if (merging !== undefined) return `${merging} merges, which the merge card alone does`;
      return ref === `refs/heads/${branch}` ? DEFAULT_BRANCH : undefined;
    };
  }

  async #defaultBranch(to: Target): Promise<string> {
    const { grant, host, url } = to;
    const now = this.#options.now();
    const place = placeOf(host, url.pathname);
    const known = grant.branches.get(place);
    if (known && now - known.at <= DEFAULT_BRANCH_MS) return known.name;
    // What the folder here says of it can be old, and a crewmate can write it.
    const name = (await this.#toldBranch(to)) ?? (await grant.defaultBranch());
    grant.branches.set(place, { name, at: now });
    return name;
  }

  /** The default branch as the host names it to whoever fetches; nothing where it names none. */
  async #toldBranch({ host, url, signIn }: Target): Promise<string | undefined> {
    const project = url.pathname.replace(GITS_OWN, '');
    const address = `https://${this.#options.addressOf(host)}${project}/info/refs?service=git-upload-pack`;
    const asked = sendRequest(address, {
      agent: this.#agent,
      headers: signIn && { authorization: basicOf(signIn) },
      signal: AbortSignal.timeout(BRANCH_ANSWER_MS),
    });
    try {
      const { promise, resolve, reject } = Promise.withResolvers<IncomingMessage>();
      asked.on('response', resolve).on('error', reject).end();
      let told = '';
      for await (const piece of await promise) {
        told += (piece as Buffer).toString('latin1');
        const [, name] = /[ \0]symref=HEAD:refs\/heads\/([^ \n]+)[ \n]/.exec(told) ?? [];
        if (name !== undefined) return Buffer.from(name, 'latin1').toString('utf8');
        if (told.length > BRANCH_ANSWER_BYTES) break;
      }
    } catch {
      // The push itself then tells what is wrong with the host.
    } finally {
      asked.destroy();
    }
    return undefined;
  }

  async #pass(
    request: IncomingMessage,
    response: ServerResponse,
    { grant, host, url, signIn }: Target,
    body: AsyncIterable<Buffer>,
  ): Promise<void> {
    const {
      [TASK_KEY_HEADER]: _,
      'proxy-connection': __,
      host: ___,
      authorization,
      ...headers
    } = request.headers;
    const sentSignIn = signIn ? basicOf(signIn) : authorization;
    const { promise, resolve, reject } = Promise.withResolvers<IncomingMessage>();
    const sent = sendRequest(`https://${this.#options.addressOf(host)}${url.pathname}${url.search}`, {
      method: request.method,
      agent: this.#agent,
      headers: {
        ...headers,
        ...(sentSignIn && { authorization: sentSignIn }),
      },
    });
    sent.on('error', reject);
    sent.on('response', resolve);
    response.on('close', () => sent.destroy());
    const sending = (async () => {
      for await (const piece of body) {
        if (!sent.write(piece)) await new Promise((drained) => sent.once('drain', drained));
      }
      sent.end();
    })();
    sending.catch((error: Error) => sent.destroy(error));
    const answer = await promise;
    const location = this.#followed(answer, grant, host, url);
    response.writeHead(answer.statusCode ?? 502, { ...answer.headers, ...(location && { location }) });
    answer.on('error', () => response.destroy());
    answer.pipe(response);
  }

  /** A renamed project's new address goes through here as well, and stays the task's own. */
  #followed(
    { statusCode = 0, headers }: IncomingMessage,
    grant: Granted,
    host: string,
    from: URL,
  ): string | undefined {
    const to =
      statusCode >= 300 && statusCode < 400 ? URL.parse(headers.location ?? '', `https://${host}`) : null;
    if (to?.hostname !== host) return;
    if (this.#mayWrite(grant, placeOf(host, from.pathname))) grant.before.add(placeOf(host, to.pathname));
    return `http://${from.host}${to.pathname}${to.search}`;
  }
}

interface Target {
  readonly grant: Granted;
  readonly host: string;
  readonly url: URL;
  readonly signIn: { readonly user: string; readonly token: string } | undefined;
}

function basicOf({ user, token }: NonNullable<Target['signIn']>): string {
  return `Basic ${Buffer.from(`${user}:${token}`).toString('base64')}`;
}

/** The project that a path of git's leads to. */
function placeOf(host: string, path: string): string {
  const project = decodeURIComponent(path).replace(
    /(?:\.git)?\/(?:info\/(?:refs|lfs).*|git-(?:upload|receive)-pack)$/,
    '',
  );
  return `${host}${project.replace(/\/$/, '').replace(/\.git$/, '')}`;
}

function refuseAdvertised(response: ServerResponse, place: string): void {
  const service = packetLine('# service=git-receive-pack\n');
  const error = packetLine(`ERR This task does not write to ${place}.\n`);
  response
    .writeHead(200, { 'content-type': 'application/x-git-receive-pack-advertisement' })
    .end(Buffer.concat([service, END_OF_LINES, error]));
}

/** Everything up to the pack, as it came. */
async function pushHead(
  request: IncomingMessage,
): Promise<{ readonly head: Buffer; readonly commands: PushCommands | 'unreadable' }> {
  let head = Buffer.alloc(0);
  // A compressed push would have to be unpacked first, and git sends none.
  if (request.headers['content-encoding'] !== undefined) return { head, commands: 'unreadable' };
  for await (const piece of request.iterator({ destroyOnReturn: false })) {
    head = Buffer.concat([head, piece as Buffer]);
    const commands = readPushCommands(head);
    if (commands !== undefined) return { head, commands };
    if (head.length > COMMANDS_BYTES) break;
  }
  return { head, commands: 'unreadable' };
}

/** Requests whose body was read already, to see what they ask for. */
const bodies = new WeakMap<IncomingMessage, AsyncIterable<Buffer>>();

/** Reading large files is asked for by a POST too. */
async function isLfsDownload(request: IncomingMessage): Promise<boolean> {
  const pieces: Buffer[] = [];
  let size = 0;
  for await (const piece of request) {
    size += (piece as Buffer).length;
    if (size > COMMANDS_BYTES) return false;
    pieces.push(piece as Buffer);
  }
  const body = Buffer.concat(pieces);
  bodies.set(
    request,
    (async function* () {
      yield body;
    })(),
  );
  try {
    const asked: unknown = JSON.parse(body.toString('utf8'));
    return (
      typeof asked === 'object' && asked !== null && 'operation' in asked && asked.operation === 'download'
    );
  } catch {
    return false;
  }
}

function trusted(): string[] {
  const named = process.env.GIT_SSL_CAINFO;
  try {
    return [...getCACertificates('default'), ...(named ? [readFileSync(named, 'utf8')] : [])];
  } catch {
    return getCACertificates('default');
  }
}
