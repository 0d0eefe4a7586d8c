import { type Answer, namedIn, ok } from '../hosts/answer.ts';
import type { NewProject } from '../hosts/hostedRepository.ts';
import { type HostRequest, LoopbackHost } from '../hosts/loopbackHost.ts';
import { DATA_CENTER_ROUTES, missing, refused, type Server } from './dataCenterRoutes.ts';
import { HostedProject } from './hostedProject.ts';

const PROPERTIES = '/rest/api/latest/application-properties';

/**
 * A Bitbucket Data Center server on loopback: its API over bare repositories that it really merges, and git itself behind
 * the sign-in. It refuses what names an older version of a pull request, and single things with a 401.
 */
export class DataCenter extends LoopbackHost<HostedProject> implements Server {
  readonly host: string;
  /** Whose each valid key is. */
  readonly logins = new Map<string, string>();

  private constructor(host: string) {
    super();
    this.host = host;
  }

  static async start(
    t: { readonly after: (end: () => unknown) => void },
    host = 'bits.acme.test',
  ): Promise<DataCenter> {
    const server = new DataCenter(host);
    await server.listen(t, [host]);
    return server;
  }

  account(login: string, key = `BBDC-${login}`): string {
    this.logins.set(key, login);
    return key;
  }

  /** A project as its clone address names it, such as "scm/shop/web", with one commit on "main". */
  make(fullName: string, made: NewProject = {}, parent?: HostedProject): HostedProject {
    const project = new HostedProject(this.nextId(), this.root, fullName, made, parent);
    this.all.push(project);
    return project;
  }

  protected loginOf(key: string | undefined): string | undefined {
    return this.logins.get(key ?? '');
  }

  protected override gitLoginOf(user: string, key: string | undefined): string | undefined {
    const login = this.loginOf(key);
    return user === login ? login : undefined;
  }

  protected answer({ url, method, headers, body }: HostRequest): Answer {
    const key = /^Bearer (.+)$/.exec(headers.authorization ?? '')?.[1];
    const login = this.loginOf(key);
    if (key !== undefined && login === undefined) return refused(401, 'Authentication failed.');
    const told = login === undefined ? {} : { 'x-ausername': encodeURIComponent(login) };
    const asked = `${method} ${url.pathname}`;
    if (asked === `GET ${PROPERTIES}`) {
      return { ...ok({ version: '9.4.0', displayName: 'Bitbucket' }), headers: told };
    }
    if (login === undefined) return refused(401, 'You are not permitted to access this resource');
    for (const [template, answer] of Object.entries(DATA_CENTER_ROUTES)) {
      const named = namedIn(template, asked);
      if (named === undefined) continue;
      const sent = headers['content-type'] === 'application/json' && body !== '' ? JSON.parse(body) : {};
      return { ...answer({ server: this, login, named, query: url.searchParams, sent }), headers: told };
    }
    return missing();
  }
}
