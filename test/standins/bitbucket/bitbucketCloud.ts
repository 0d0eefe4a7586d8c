import type { Answer } from '../hosts/answer.ts';
import type { NewProject } from '../hosts/hostedRepository.ts';
import { KeyedHost } from '../hosts/keyedHost.ts';
import type { HostRequest } from '../hosts/loopbackHost.ts';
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
export class BitbucketCloud extends KeyedHost<HostedProject> implements Cloud {
  hasMovedLists = false;

  static async start(t: { readonly after: (end: () => unknown) => void }): Promise<BitbucketCloud> {
    const bitbucket = new BitbucketCloud();
    await bitbucket.listen(t, [HOST, API_HOST]);
    return bitbucket;
  }

  protected hosted(id: number, fullName: string, made: NewProject, parent?: HostedProject): HostedProject {
    return new HostedProject(id, this.root, fullName, made, parent);
  }

  protected override gitLoginOf(user: string, key: string | undefined): string | undefined {
    return user === GIT_USER ? this.loginOf(key) : undefined;
  }

  protected answer(request: HostRequest): Answer {
    const { host, url } = request;
    const login = this.loginOf(this.keyOf(request));
    if (host !== API_HOST || !url.pathname.startsWith(`${API}/`)) return missing();
    if (login === undefined)
      return refused(401, 'Token is invalid, expired, or not supported for this endpoint.');
    const given = this.routed(CLOUD_ROUTES, this, login, url.pathname.slice(API.length), request);
    if (given?.status !== 200) return given ?? missing();
    return { ...given, body: withFields(given.body, url.searchParams.get('fields')) };
  }
}
