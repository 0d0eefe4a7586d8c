import { createHash } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { serveGit } from './gitBackend.ts';
import { answerGraphql } from './graphql.ts';
import { HostedProject, type NewProject } from './hostedProject.ts';
import { STORAGE, serveStored } from './hostedRuns.ts';
import { HostedSignIns } from './hostedSignIns.ts';
import { type PublicHosts, standForHosts } from './publicHost.ts';
import { type Answer, missing, type Projects, ROUTES, refused } from './restRoutes.ts';

const GITHUB = 'github.com';
const API = 'api.github.com';
const UPLOADS = 'uploads.github.com';

/** What a meeting carries out when it lets git answer a fetch or a push. */
const GIT_ANSWERS: Answer = { status: 200 };

export interface SeenRequest {
  /** Method and path with its query, such as "GET /repos/acme/web". */
  readonly asked: string;
  readonly headers: IncomingMessage['headers'];
  readonly body: string;
}

/**
 * Meets one request in GitHub's place. `carryOut` does what was asked and says what GitHub would answer; what the
 * meeting gives back is sent, and for nothing the connection breaks off.
 */
type Meeting = (carryOut: () => Answer) => Answer | undefined | Promise<Answer | undefined>;

/**
 * The public GitHub on loopback, for this process and its children: its API over bare repositories that it really
 * merges, git itself behind the sign-in, and the pages that an app signs in with.
 */
export class GitHub implements Projects {
  readonly signIns = new HostedSignIns();
  readonly all: HostedProject[] = [];
  /** Every request but git's own, in order. */
  readonly requests: SeenRequest[] = [];
  /** The pictures and recordings that it keeps, by their addresses. */
  readonly uploads = new Map<string, Buffer>();
  /** It can't be reached. */
  isDown = false;
  /** The versions of the API that it speaks. */
  versions: readonly string[] = ['2022-11-28', '2026-03-10'];
  readonly #root = mkdtempSync(join(tmpdir(), 'ambrovex-github-'));
  readonly #meetings: { readonly fits: RegExp; readonly meeting: Meeting }[] = [];
  readonly #before = new Map<string, string | undefined>();
  #hosts: PublicHosts | undefined;
  #lastId = 0;

  static async start(t: { readonly after: (end: () => unknown) => void }): Promise<GitHub> {
    const github = new GitHub();
    t.after(() => github.close());
    github.#hosts = await standForHosts([GITHUB, API, UPLOADS, STORAGE], (host, request, response) => {
      github.#serve(host, request, response).catch((error) => {
        process.stderr.write(`The stand-in of GitHub failed: ${error?.stack}\n`);
        response.destroy();
      });
    });
    for (const [name, value] of Object.entries(github.#hosts.env)) {
      github.#before.set(name, process.env[name]);
      process.env[name] = value;
    }
    return github;
  }

  /** An account with a token of its own. */
  account(login: string, token = `ghp_${login}`): string {
    this.signIns.logins.set(token, login);
    return token;
  }

  /** A project such as "acme/web", with one commit on "main". */
  make(fullName: string, made: NewProject = {}, parent?: HostedProject): HostedProject {
    const project = new HostedProject(this.nextId(), this.#root, fullName, made, parent);
    this.all.push(project);
    return project;
  }

  nextId(): number {
    this.#lastId += 1;
    return this.#lastId;
  }

  /** The next request whose method and path fit is met so, once. */
  meet(fits: RegExp, meeting: Meeting): void {
    this.#meetings.push({ fits, meeting });
  }

  close(): void {
    this.#hosts?.close();
    for (const [name, value] of this.#before) {
      if (value === undefined) delete process.env[name];
      else process.env[name] = value;
    }
    rmSync(this.#root, { recursive: true, force: true, maxRetries: 5 });
  }

  async #serve(host: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (this.isDown) return void response.destroy();
    const url = new URL(request.url ?? '/', `https://${host}`);
    const repository = /^(\/[^/]+\/[^/]+?)(?:\.git)?(\/(?:info\/refs|git-(?:upload|receive)-pack))$/.exec(
      url.pathname,
    );
    const asked = `${request.method} ${url.pathname}${url.search}`;
    const met = this.#meetingOf(asked);
    if (host === GITHUB && repository) {
      const answer = met ? await met(() => GIT_ANSWERS) : GIT_ANSWERS;
      if (answer === GIT_ANSWERS) return this.#serveGit(repository, url, request, response);
      return answer === undefined ? void response.destroy() : send(response, url, answer);
    }
    const bytes = await buffer(request);
    const body = bytes.toString();
    this.requests.push({ asked, headers: request.headers, body });
    const carryOut = () => {
      if (host === API) return this.#answerApi(request, url, body);
      if (host === UPLOADS) return this.#answerUpload(request, url, bytes);
      return this.signIns.answer(url.pathname, formOf(body)) ?? missing();
    };
    if (host === STORAGE && !met) return serveStored(this.all, request, response);
    const answer = met ? await met(carryOut) : carryOut();
    if (answer === undefined) return void response.destroy();
    send(response, url, markedAnswer(request, answer));
  }

  #meetingOf(asked: string): Meeting | undefined {
    const index = this.#meetings.findIndex(({ fits }) => fits.test(asked));
    return index < 0 ? undefined : this.#meetings.splice(index, 1)[0]?.meeting;
  }

  #answerUpload({ headers }: IncomingMessage, url: URL, bytes: Buffer): Answer {
    if (this.#loginOf(headers) === undefined) return refused('Bad credentials', 401);
    if (url.pathname !== '/user-attachments/assets') return missing();
    const address = `https://${GITHUB}/user-attachments/assets/${crypto.randomUUID()}`;
    this.uploads.set(address, bytes);
    return { status: 201, body: { url: address } };
  }

  #loginOf({ authorization = '' }: IncomingMessage['headers']): string | undefined {
    return this.signIns.loginOf(/^(?:Bearer|token) (.+)$/i.exec(authorization)?.[1]);
  }

  #answerApi({ method, headers }: IncomingMessage, url: URL, body: string): Answer {
    const login = this.#loginOf(headers);
    if (login === undefined) return refused('Bad credentials', 401);
    const version = headers['x-github-api-version'];
    if (version !== undefined && !this.versions.includes(String(version))) {
      return { status: 400, body: { message: 'Bad Request', errors: [`Unsupported version: ${version}`] } };
    }
    if (url.pathname === '/graphql') return answerGraphql(this.all, login, JSON.parse(body));
    const path = url.pathname.replace(/^\/repositories\/(\d+)/, (_all, id) => {
      return `/repos/${this.all.find((project) => String(project.id) === id)?.fullName ?? '-/-'}`;
    });
    for (const [template, answer] of Object.entries(ROUTES)) {
      const named = namedIn(template, `${method} ${path}`);
      if (named === undefined) continue;
      const sent = body === '' ? {} : JSON.parse(body);
      return answer({ projects: this, login, named, query: url.searchParams, sent });
    }
    return missing();
  }

  #serveGit(
    [, path = '', rest = '']: RegExpExecArray,
    url: URL,
    request: IncomingMessage,
    response: ServerResponse,
  ): void {
    const [, password] = Buffer.from(request.headers.authorization?.replace(/^Basic /, '') ?? '', 'base64')
      .toString()
      .split(/:(.*)/s);
    const login = this.signIns.loginOf(password);
    const project = this.all.find(({ fullName }) => `/${fullName}`.toLowerCase() === path.toLowerCase());
    const pushes = `${rest}${url.search}`.includes('git-receive-pack');
    if (login === undefined && (pushes || !project || project.isPrivate)) {
      response.writeHead(401, { 'www-authenticate': 'Basic realm="GitHub"' }).end();
    } else if (!project?.permissionOf(login)) {
      response.writeHead(404).end('Repository not found.');
    } else if (pushes && !project.mayPush(login)) {
      response.writeHead(403).end(`Permission to ${project.fullName}.git denied to ${login}.`);
    } else {
      project.updatedAt = Date.now();
      const served = { root: this.#root, path: `/${project.fullName}.git${rest}`, login };
      serveGit({ ...served, query: url.search.slice(1) }, request, response);
    }
  }
}

/** What the words in braces stand for in a request that the template fits. */
function namedIn(template: string, asked: string): Readonly<Record<string, string>> | undefined {
  const pattern = template.replace(/\{(\w+)\}/g, (_all, name: string) =>
    // A branch, a reference and a file's path can have slashes of their own.
    ['branch', 'ref', 'path'].includes(name) ? `(?<${name}>.+)` : `(?<${name}>[^/]+)`,
  );
  const found = new RegExp(`^${pattern}$`).exec(asked);
  if (found === null) return undefined;
  return Object.fromEntries(
    Object.entries(found.groups ?? {}).map(([name, value]) => [name, decodeURIComponent(value)]),
  );
}

/** GitHub marks each answer to a read, and sends none that the asker says it knows. */
function markedAnswer({ method, headers }: IncomingMessage, answer: Answer): Answer {
  if (method !== 'GET' || answer.status !== 200) return answer;
  const etag = `"${createHash('sha256').update(JSON.stringify(answer.body)).digest('hex')}"`;
  const marked = { ...answer.headers, etag };
  return headers['if-none-match'] === etag
    ? { status: 304, headers: marked }
    : { ...answer, headers: marked };
}

function send(response: ServerResponse, url: URL, { status, body, headers = {} }: Answer): void {
  const { 'x-next-page': next, ...others } = headers;
  if (next !== undefined) {
    url.searchParams.set('page', next);
    Object.assign(others, { link: `<${url.href}>; rel="next"` });
  }
  response.writeHead(status, {
    'content-type': 'application/json; charset=utf-8',
    'x-github-request-id': crypto.randomUUID(),
    ...others,
  });
  response.end(status === 204 || body === undefined ? undefined : JSON.stringify(body));
}

/** Sign-in requests come as a form or as JSON. */
function formOf(body: string): URLSearchParams {
  return new URLSearchParams(body.startsWith('{') ? JSON.parse(body) : body);
}
