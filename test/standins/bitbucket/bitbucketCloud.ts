import { type Answer, namedIn } from '../hosts/answer.ts';
import type { NewProject } from '../hosts/hostedRepository.ts';
import { type HostRequest, LoopbackHost } from '../hosts/loopbackHost.ts';
import { withFields } from './cloudAnswers.ts';
import { CLOUD_ROUTES, type Cloud, missing, refused } from './cloudRoutes.ts';
import { HostedProject } from './hostedProject.ts';

const HOST = 'bitbucket.org';
const API_HOST = `api.${HOST}`;
const API = '/2.0';
/** The one name under which git is let in with a token. */
const GIT_USER = 'x-bitbucket-api-token-auth';

/**
 * Bitbucket Cloud on loopback: its API over bare repositories that it really merges, and git itself behind the sign-in.
 * It names commits by the beginning of their ids, answers only the fields asked for, and merges what a branch holds.
 */
export class BitbucketCloud extends LoopbackHost<HostedProject> implements Cloud {
  /** Whose each valid key is. */
  readonly logins = new Map<string, string>();
  hasMovedLists = false;

  static async start(t: { readonly after: (end: () => unknown) => void }): Promise<BitbucketCloud> {
    const bitbucket = new BitbucketCloud();
    await bitbucket.listen(t, [HOST, API_HOST]);
    return bitbucket;
  }

  account(login: string, key = `ATATT-${login}`): string {
    this.logins.set(key, login);
    return key;
  }

  /** A project such as "acme/web", with one commit on "main". */
  make(fullName: string, made: NewProject = {}, parent?: HostedProject): HostedProject {
    const project = new HostedProject(this.nextId(), this.root, fullName, made, parent);
    this.all.push(project);
    return project;
  }

  protected loginOf(key: string | undefined): string | undefined {
    return this.logins.get(key ?? '');
  }

  protected override gitLoginOf(user: string, key: string | undefined): string | undefined {
    return user === GIT_USER ? this.loginOf(key) : undefined;
  }

  protected answer({ host, url, method, headers, bytes, body }: HostRequest): Answer {
    const login = this.loginOf(/^Bearer (.+)$/.exec(headers.authorization ?? '')?.[1]);
    if (host !== API_HOST || !url.pathname.startsWith(`${API}/`)) return missing();
    if (login === undefined)
      return refused(401, 'Token is invalid, expired, or not supported for this endpoint.');
    const asked = `${method} ${url.pathname.slice(API.length)}`;
    for (const [template, answer] of Object.entries(CLOUD_ROUTES)) {
      const named = namedIn(template, asked);
      if (named === undefined) continue;
      const sent = headers['content-type'] === 'application/json' && body !== '' ? JSON.parse(body) : {};
      const query = url.searchParams;
      const given = answer({ server: this, login, named, query, url, sent, bytes });
      return given.status === 200 ? { ...given, body: withFields(given.body, query.get('fields')) } : given;
    }
    return missing();
  }
}
