import { type Answer, ok } from '../hosts/answer.ts';
import type { NewProject } from '../hosts/hostedRepository.ts';
import { KeyedHost } from '../hosts/keyedHost.ts';
import type { HostRequest } from '../hosts/loopbackHost.ts';
import { DATA_CENTER_ROUTES, missing, refused, type Server } from './dataCenterRoutes.ts';
import { HostedProject } from './hostedProject.ts';

const PROPERTIES = '/rest/api/latest/application-properties';

/**
 * A Bitbucket Data Center server on loopback: its API over bare repositories that it really merges, and git itself behind
 * the sign-in. It refuses what names an older version of a pull request, and single things with a 401. A project is made
 * by its clone address, such as "scm/shop/web".
 */
export class DataCenter extends KeyedHost<HostedProject> implements Server {
  readonly host: string;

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

  protected hosted(id: number, fullName: string, made: NewProject, parent?: HostedProject): HostedProject {
    return new HostedProject(id, this.root, fullName, made, parent);
  }

  protected override gitLoginOf(user: string, key: string | undefined): string | undefined {
    const login = this.loginOf(key);
    return user === login ? login : undefined;
  }

  protected answer(request: HostRequest): Answer {
    const { method, url } = request;
    const key = this.keyOf(request);
    const login = this.loginOf(key);
    if (key !== undefined && login === undefined) return refused(401, 'Authentication failed.');
    const told = login === undefined ? {} : { 'x-ausername': encodeURIComponent(login) };
    if (`${method} ${url.pathname}` === `GET ${PROPERTIES}`) {
      return { ...ok({ version: '9.4.0', displayName: 'Bitbucket' }), headers: told };
    }
    if (login === undefined) return refused(401, 'You are not permitted to access this resource');
    const given = this.routed(DATA_CENTER_ROUTES, this, login, url.pathname, request);
    return { ...(given ?? missing()), headers: told };
  }
}
