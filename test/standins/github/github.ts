/*
 * Answers as GitHub on loopback and chooses by host name between the API, the uploads, the storage
 * and the sign-in pages. A call to the API has to pass the sign-in, the version check and the
 * redirect for renamed projects before the first route that fits answers it. The list of projects,
 * the tokens and the uploads are kept on the one object, so what one call changes is there for the
 * next, and the test can read it.
 */
import { createHash } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import { type Answer, namedIn } from '../hosts/answer.ts';
import type { NewProject } from '../hosts/hostedRepository.ts';
import { type HostRequest, LoopbackHost } from '../hosts/loopbackHost.ts';
import { answerGraphql } from './graphql.ts';
import { HostedLargeFiles } from './hostedLargeFiles.ts';
import { HostedProject } from './hostedProject.ts';
import { STORAGE, stored } from './hostedRuns.ts';
import { HostedSignIns } from './hostedSignIns.ts';
import { missing, type Projects, ROUTES, refused } from './restRoutes.ts';

const GITHUB = 'github.com';
const API = 'api.github.com';
const UPLOADS = 'uploads.github.com';

/**
 * The public GitHub on loopback, for this process and its children: its API over bare repositories that it really
 * merges, git itself behind the sign-in, and the pages that an app signs in with.
 */
export class GitHub extends LoopbackHost<HostedProject> implements Projects {
  readonly signIns = new HostedSignIns();
  readonly largeFiles = new HostedLargeFiles();
  /** The pictures and recordings that it keeps, by their addresses. */
  readonly uploads = new Map<string, Buffer>();
  /** The versions of the API that it speaks. */
  versions: readonly string[] = ['2022-11-28', '2026-03-10'];

  static async start(t: { readonly after: (end: () => unknown) => void }): Promise<GitHub> {
    const github = new GitHub();
    // Listening comes before the test gets the object, so its first request already has a host to
    // answer.
    await github.listen(t, [GITHUB, API, UPLOADS, STORAGE]);
    return github;
  }

  account(login: string, token = `ghp_${login}`): string {
    // The token is the key, so a login can have several at once; ada's is ghp_ada unless the test
    // names another.
    this.signIns.logins.set(token, login);
    return token;
  }

  /** A project such as "acme/web", with one commit on "main". */
  make(fullName: string, made: NewProject = {}, parent?: HostedProject): HostedProject {
    const project = new HostedProject(this.nextId(), this.root, fullName, made, parent);
    this.all.push(project);
    return project;
  }

  protected loginOf(token: string | undefined): string | undefined {
    return this.signIns.loginOf(token);
  }

  protected answer(request: HostRequest): Answer {
    const { host, url, headers, body } = request;
    const [, password] = /^Basic (.+)$/.exec(headers.authorization ?? '') ?? [];
    // Basic credentials hold name:password, and git's password is the token: ada:ghp_ada gives
    // ghp_ada. The name before the colon isn't looked at.
    const token = password && Buffer.from(password, 'base64').toString().split(':')[1];
    // Asked before the host is looked at; whatever it gives no answer to goes on to the choice
    // below.
    const largeFile = this.largeFiles.answer(request, this.all, this.loginOf(token));
    if (largeFile) return largeFile;
    if (host === STORAGE) return stored(this.all, url, headers);
    const answer =
      host === API
        ? this.#answerApi(request)
        : host === UPLOADS
          ? this.#answerUpload(request)
          : (this.signIns.answer(url.pathname, formOf(body)) ?? missing());
    return markedAnswer(request, answer);
  }

  #answerUpload({ headers, url, bytes }: HostRequest): Answer {
    if (this.#bearerOf(headers) === undefined) return refused('Bad credentials', 401);
    const asset = /^\/repos\/([^/]+\/[^/]+)\/releases\/\d+\/assets$/.exec(url.pathname)?.[1];
    // A release's file needs a project that has this name now; a former name isn't followed here
    // and ends as missing.
    if (asset !== undefined && this.all.some(({ fullName }) => fullName === asset)) {
      const name = url.searchParams.get('name') ?? '';
      this.uploads.set(name, bytes);
      return { status: 201, body: { id: this.nextId(), name, size: bytes.length, state: 'uploaded' } };
    }
    if (url.pathname !== '/user-attachments/assets') return missing();
    const address = `https://${GITHUB}/user-attachments/assets/${crypto.randomUUID()}`;
    this.uploads.set(address, bytes);
    return { status: 201, body: { url: address } };
  }

  #bearerOf({ authorization = '' }: IncomingMessage['headers']): string | undefined {
    return this.loginOf(/^(?:Bearer|token) (.+)$/i.exec(authorization)?.[1]);
  }

  /** A project's old name leads to the address that it has by its number, with a status that keeps a write a write. */
  #movedTo(method: string, { origin, pathname, search }: URL): Answer | undefined {
    const [, name = '', rest = ''] = /^\/repos\/([^/]+\/[^/]+)(.*)$/.exec(pathname) ?? [];
    // A project that has the name now comes before one that once had it.
    if (this.all.some(({ fullName }) => fullName === name)) return undefined;
    const project = this.all.find(({ formerNames }) => formerNames.includes(name));
    if (project === undefined) return undefined;
    // If the renamed project has number 7, /repos/acme/old/pulls?state=open leads to
    // /repositories/7/pulls?state=open.
    const location = `${origin}/repositories/${project.id}${rest}${search}`;
    // Clients may turn a POST into a GET after a 301, but have to keep method and body after a
    // 307.
    const [status, message] = method === 'GET' ? [301, 'Moved Permanently'] : [307, 'Temporary Redirect'];
    return { status, headers: { location }, body: { message, url: location } };
  }

  #answerApi({ method, headers, url, body }: HostRequest): Answer {
    const login = this.#bearerOf(headers);
    if (login === undefined) return refused('Bad credentials', 401);
    const version = headers['x-github-api-version'];
    // A call that names no version passes; just one that names a version outside the list is
    // refused.
    if (version !== undefined && !this.versions.includes(String(version))) {
      return { status: 400, body: { message: 'Bad Request', errors: [`Unsupported version: ${version}`] } };
    }
    if (url.pathname === '/graphql') return answerGraphql(this.all, login, JSON.parse(body));
    // Turns a numbered address back into a named one, so the routes need a single form:
    // /repositories/7/pulls becomes /repos/acme/web/pulls if that project has number 7.
    const path = url.pathname.replace(/^\/repositories\/(\d+)/, (_all, id) => {
      return `/repos/${this.all.find((project) => String(project.id) === id)?.fullName ?? '-/-'}`;
    });
    // Takes the address as it was asked, not the rewritten path, so a numbered address, where a
    // redirect leads, isn't redirected again.
    const moved = this.#movedTo(method, url);
    if (moved) return moved;
    // The first template that fits answers, so the order of ROUTES counts where two fit the same
    // path.
    for (const [template, answer] of Object.entries(ROUTES)) {
      const named = namedIn(template, `${method} ${path}`, ['branch', 'ref', 'path']);
      if (named === undefined) continue;
      // JSON.parse throws on an empty string, so a call without a body counts as one that sent no
      // fields.
      const sent = body === '' ? {} : JSON.parse(body);
      return answer({ projects: this, login, named, query: url.searchParams, sent });
    }
    return missing();
  }
}

/** GitHub marks each answer to a read, and sends none that the asker says it knows. */
function markedAnswer({ method, headers }: HostRequest, answer: Answer): Answer {
  const marks = { 'x-github-request-id': crypto.randomUUID(), ...answer.headers };
  if (method !== 'GET' || answer.status !== 200) return { ...answer, headers: marks };
  // Made from the body alone, so an unchanged body keeps its tag although the request id differs
  // each time.
  const etag = `"${createHash('sha256').update(JSON.stringify(answer.body)).digest('hex')}"`;
  const marked = { ...marks, etag };
  return headers['if-none-match'] === etag
    ? { status: 304, headers: marked }
    : { ...answer, headers: marked };
}

/** Sign-in requests come as a form or as JSON. */
function formOf(body: string): URLSearchParams {
  // A leading brace tells JSON from a form, which would write that character as %7B.
  return new URLSearchParams(body.startsWith('{') ? JSON.parse(body) : body);
}
