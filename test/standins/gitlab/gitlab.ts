import { type Answer, namedIn } from '../hosts/answer.ts';
import type { NewProject } from '../hosts/hostedRepository.ts';
import { type HostRequest, LoopbackHost } from '../hosts/loopbackHost.ts';
import { HostedProject } from './hostedProject.ts';
import { missing, ROUTES, refused, type Server, STORAGE } from './routes.ts';

const API = '/api/v4';

/**
 * The public GitLab on loopback, or a server of somebody's own: its API over bare repositories that it really merges,
 * and git itself behind the sign-in. It carries out the commands in descriptions and comments.
 */
export class GitLab extends LoopbackHost<HostedProject> implements Server {
  readonly host: string;
  readonly hasStorage: boolean;
  /** Whose each valid key is. */
  readonly logins = new Map<string, string>();

  private constructor(host: string) {
    super();
    this.host = host;
    this.hasStorage = host === 'gitlab.com';
  }

  static async start(
    t: { readonly after: (end: () => unknown) => void },
    host = 'gitlab.com',
  ): Promise<GitLab> {
    const gitlab = new GitLab(host);
    await gitlab.listen(t, [host, ...(gitlab.hasStorage ? [STORAGE] : [])]);
    return gitlab;
  }

  account(login: string, key = `glpat-${login}`): string {
    this.logins.set(key, login);
    return key;
  }

  /** A project such as "acme/team/web", with one commit on "main". */
  make(fullName: string, made: NewProject = {}, parent?: HostedProject): HostedProject {
    const project = new HostedProject(this.nextId(), this.root, fullName, made, parent);
    this.all.push(project);
    return project;
  }

  protected loginOf(key: string | undefined): string | undefined {
    return this.logins.get(key ?? '');
  }

  protected answer({ host, url, method, headers, bytes, body }: HostRequest): Answer {
    if (host === STORAGE) return this.#stored(url, headers.authorization);
    const told = { 'x-request-id': crypto.randomUUID(), 'ratelimit-remaining': '1999' };
    const login = this.loginOf(/^Bearer (.+)$/.exec(headers.authorization ?? '')?.[1]);
    if (!url.pathname.startsWith(`${API}/`)) return missing();
    if (login === undefined) return { ...refused(401, '401 Unauthorized'), headers: told };
    const asked = `${method} ${url.pathname.slice(API.length)}`;
    for (const [template, answer] of Object.entries(ROUTES)) {
      const named = namedIn(template, asked);
      if (named === undefined) continue;
      const sent = headers['content-type'] === 'application/json' && body !== '' ? JSON.parse(body) : {};
      const given = answer({ server: this, login, named, query: url.searchParams, sent, bytes });
      return { ...given, headers: { ...told, ...given.headers } };
    }
    return missing();
  }

  #stored({ pathname, search }: URL, authorization: string | undefined): Answer {
    const jobs = this.all.flatMap(({ pipelines }) => pipelines).flatMap((pipeline) => pipeline.jobs);
    const archive = jobs.find(({ id }) => `/${id}?sig=signed` === pathname + search)?.archive;
    return archive && authorization === undefined ? { status: 200, bytes: archive } : { status: 403 };
  }
}
