import { mkdtempSync, rmSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { type Answer, send } from './answer.ts';
import { serveGit } from './gitBackend.ts';
import type { HostedRepository, NewProject } from './hostedRepository.ts';
import { type PublicHosts, standForHosts } from './publicHost.ts';

/** What a meeting carries out when it lets git answer a fetch or a push. */
const GIT_ANSWERS: Answer = { status: 200 };
const GIT_PATH = /^\/(.+?)(?:\.git)?(\/(?:info\/refs|git-(?:upload|receive)-pack))$/;

export interface SeenRequest {
  /** Method and path with its query, such as "GET /repos/acme/web". */
  readonly asked: string;
  readonly headers: IncomingMessage['headers'];
  readonly body: string;
}

/** One request to one of the names that the host answers under. */
export interface HostRequest {
  readonly host: string;
  readonly url: URL;
  readonly method: string;
  readonly headers: IncomingMessage['headers'];
  readonly bytes: Buffer;
  readonly body: string;
}

/**
 * Meets one request in the host's place. `carryOut` does what was asked and says what the host would answer; what the
 * meeting gives back is sent, and for nothing the connection breaks off.
 */
type Meeting = (carryOut: () => Answer) => Answer | undefined | Promise<Answer | undefined>;

/** A code host on loopback, for this process and its children: its API over bare repositories, and git itself. */
export abstract class LoopbackHost<Project extends HostedRepository<Project>> {
  readonly all: Project[] = [];
  /** Every request but git's own, in order. */
  readonly requests: SeenRequest[] = [];
  /** It can't be reached. */
  isDown = false;
  protected readonly root = mkdtempSync(join(tmpdir(), 'ambrovex-host-'));
  readonly #meetings: { readonly fits: RegExp; readonly meeting: Meeting }[] = [];
  readonly #before = new Map<string, string | undefined>();
  #hosts: PublicHosts | undefined;
  #lastId = 0;

  /** An account with a token of its own. */
  abstract account(login: string, token?: string): string;
  /** A project with one commit on "main". */
  abstract make(fullName: string, made?: NewProject, parent?: Project): Project;
  /** Whose a token is. */
  protected abstract loginOf(token: string | undefined): string | undefined;
  /** Who signs in to git so; some hosts take a token only with a certain name. */
  protected gitLoginOf(_user: string, token: string | undefined): string | undefined {
    return this.loginOf(token);
  }
  protected abstract answer(request: HostRequest): Answer;

  nextId(): number {
    this.#lastId += 1;
    return this.#lastId;
  }

  /** The next request whose method and path fit is met so, once. */
  meet(fits: RegExp, meeting: Meeting): void {
    this.#meetings.push({ fits, meeting });
  }

  /** Answers under these names, the first of which has the projects' own addresses. */
  protected async listen(
    t: { readonly after: (end: () => unknown) => void },
    names: readonly string[],
  ): Promise<void> {
    t.after(() => this.close());
    this.#hosts = await standForHosts(names, (host, request, response) => {
      this.#serve(host, host === names[0], request, response).catch((error) => {
        process.stderr.write(`The stand-in of ${names[0]} failed: ${error?.stack}\n`);
        response.destroy();
      });
    });
    for (const [name, value] of Object.entries(this.#hosts.env)) {
      this.#before.set(name, process.env[name]);
      process.env[name] = value;
    }
  }

  close(): void {
    this.#hosts?.close();
    for (const [name, value] of this.#before) {
      if (value === undefined) delete process.env[name];
      else process.env[name] = value;
    }
    rmSync(this.root, { recursive: true, force: true, maxRetries: 5 });
  }

  async #serve(
    host: string,
    hasProjects: boolean,
    request: IncomingMessage,
    response: ServerResponse,
  ): Promise<void> {
    if (this.isDown) return void response.destroy();
    const { method = 'GET', headers } = request;
    const url = new URL(request.url ?? '/', `https://${host}`);
    const asked = `${method} ${url.pathname}${url.search}`;
    const met = this.#meetingOf(asked);
    const repository = hasProjects ? GIT_PATH.exec(url.pathname) : null;
    if (repository) {
      const answer = met ? await met(() => GIT_ANSWERS) : GIT_ANSWERS;
      if (answer === GIT_ANSWERS) return this.#serveGit(repository, url, request, response);
      return answer === undefined ? void response.destroy() : send(request, response, url, answer);
    }
    const bytes = await buffer(request);
    const body = bytes.toString();
    this.requests.push({ asked, headers, body });
    const carryOut = () => this.answer({ host, url, method, headers, bytes, body });
    const answer = met ? await met(carryOut) : carryOut();
    if (answer === undefined) return void response.destroy();
    send(request, response, url, answer);
  }

  #meetingOf(asked: string): Meeting | undefined {
    const index = this.#meetings.findIndex(({ fits }) => fits.test(asked));
    return index < 0 ? undefined : this.#meetings.splice(index, 1)[0]?.meeting;
  }

  #serveGit(
    [, path = '', rest = '']: RegExpExecArray,
    url: URL,
    request: IncomingMessage,
    response: ServerResponse,
  ): void {
    const [user = '', password] = Buffer.from(
      request.headers.authorization?.replace(/^Basic /, '') ?? '',
      'base64',
    )
      .toString()
      .split(/:(.*)/s);
    const login = this.gitLoginOf(user, password);
    const project = this.all.find(({ fullName }) => fullName.toLowerCase() === path.toLowerCase());
    const moved = project ? undefined : this.all.find(({ formerNames }) => formerNames.includes(path));
    if (moved) {
      const location = `${url.origin}/${moved.fullName}.git${rest}${url.search}`;
      return void response.writeHead(301, { location }).end();
    }
    const pushes = `${rest}${url.search}`.includes('git-receive-pack');
    if (login === undefined && (pushes || !project || project.isPrivate)) {
      response.writeHead(401, { 'www-authenticate': 'Basic realm="Code host"' }).end();
    } else if (!project?.permissionOf(login)) {
      response.writeHead(404).end('Repository not found.');
    } else if (pushes && !project.mayPush(login)) {
      response.writeHead(403).end(`Permission to ${project.fullName}.git denied to ${login}.`);
    } else {
      project.updatedAt = Date.now();
      const served = { root: this.root, path: `/${relative(this.root, project.dir)}${rest}`, login };
      serveGit({ ...served, query: url.search.slice(1) }, request, response);
    }
  }
}
