/*
 * Decides who handles a request by its host and path: the storage hands out archives, the sign-in
 * paths go to HostedSignIns, and the rest of the API goes through ROUTES with the login that its
 * key stands for. Each token that a sign-in grants is passed to account.
 */
import type { Answer } from '../hosts/answer.ts';
import type { NewProject } from '../hosts/hostedRepository.ts';
import { KeyedHost } from '../hosts/keyedHost.ts';
import type { HostRequest } from '../hosts/loopbackHost.ts';
import { HostedProject } from './hostedProject.ts';
import { HostedSignIns } from './hostedSignIns.ts';
import { missing, ROUTES, refused, type Server, STORAGE } from './routes.ts';

const API = '/api/v4';

/**
 * The public GitLab on loopback, or a server of somebody's own: its API over bare repositories that it really merges,
 * and git itself behind the sign-in. It carries out the commands in descriptions and comments.
 */
export class GitLab extends KeyedHost<HostedProject> implements Server {
  readonly host: string;
  readonly hasStorage: boolean;
  readonly signIns = new HostedSignIns((login, key) => void this.account(login, key));

  private constructor(host: string) {
    super();
    this.host = host;
    // Under another host name the artifacts route sends the bytes itself instead of redirecting.
    this.hasStorage = host === 'gitlab.com';
  }

  static async start(
    t: { readonly after: (end: () => unknown) => void },
    host = 'gitlab.com',
  ): Promise<GitLab> {
    const gitlab = new GitLab(host);
    // The storage is a second name for the same server, which answer tells apart by the request's
    // host.
    await gitlab.listen(t, [host, ...(gitlab.hasStorage ? [STORAGE] : [])]);
    return gitlab;
  }

  protected hosted(id: number, fullName: string, made: NewProject, parent?: HostedProject): HostedProject {
    return new HostedProject(id, this.root, fullName, made, parent);
  }

  protected answer(request: HostRequest): Answer {
    const { host, url, headers } = request;
    if (host === STORAGE) return this.#stored(url, headers.authorization);
    const told = { 'x-request-id': crypto.randomUUID(), 'ratelimit-remaining': '1999' };
    const login = this.loginOf(this.keyOf(request));
    // Sign-ins come before the check of the login, because an application asking for its first
    // token has none to show.
    const signIn = this.signIns.answer(url.pathname, new URLSearchParams(request.body));
    if (signIn) return signIn;
    if (!url.pathname.startsWith(`${API}/`)) return missing();
    if (login === undefined) return { ...refused(401, '401 Unauthorized'), headers: told };
    // `/api/v4/projects/7` becomes `/projects/7`, the form that the keys of ROUTES have.
    const given = this.routed(ROUTES, this, login, url.pathname.slice(API.length), request);
    return given ? { ...given, headers: { ...told, ...given.headers } } : missing();
  }

  #stored({ pathname, search }: URL, authorization: string | undefined): Answer {
    const jobs = this.all.flatMap(({ pipelines }) => pipelines).flatMap((pipeline) => pipeline.jobs);
    // The link must match what the artifacts route redirects to, such as `/12?sig=signed`.
    const archive = jobs.find(({ id }) => `/${id}?sig=signed` === pathname + search)?.archive;
    // The signature alone opens an archive: a client that still sends its authorization after the
    // redirect gets 403.
    return archive && authorization === undefined ? { status: 200, bytes: archive } : { status: 403 };
  }
}
