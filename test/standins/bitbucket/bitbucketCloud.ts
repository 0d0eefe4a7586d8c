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
/** The names under which git is let in, with a person's API token and with the access token of a repository. */
const GIT_USER = 'x-bitbucket-api-token-auth';
const GIT_USER_OF_ACCESS_TOKEN = 'x-token-auth';

/**
 * Bitbucket Cloud on loopback: its API over bare repositories that it really merges, and git itself behind the sign-in.
 * It names commits by the beginning of their ids, answers only the fields asked for, and merges what a branch holds.
 */
export class BitbucketCloud extends KeyedHost<HostedProject> implements Cloud {
  hasMovedLists = false;
  readonly #accessTokens = new Set<string>();

  static async start(t: { readonly after: (end: () => unknown) => void }): Promise<BitbucketCloud> {
    const bitbucket = new BitbucketCloud();
    await bitbucket.listen(t, [HOST, API_HOST]);
    return bitbucket;
  }

  protected hosted(id: number, fullName: string, made: NewProject, parent?: HostedProject): HostedProject {
    return new HostedProject(id, this.root, fullName, made, parent);
  }

  /** Answers what the API takes: an API token goes with the e-mail address of its account. */
  override account(login: string, key = `key-of-${login}`): string {
    return `${this.emailOf(login)}:${super.account(login, key)}`;
  }

  emailOf(login: string): string {
    return `${login}@acme.test`;
  }

  /** A token of a repository or a workspace, which is no person's. */
  accessToken(login: string): string {
    const token = `access-token-of-${login}`;
    this.#accessTokens.add(token);
    this.logins.set(token, login);
    return token;
  }

  protected override gitLoginOf(user: string, key = ''): string | undefined {
    const name = this.#accessTokens.has(key) ? GIT_USER_OF_ACCESS_TOKEN : GIT_USER;
    return user === name ? this.loginOf(key) : undefined;
  }

  /** Only access tokens are taken as Bearer. */
  protected override keyOf(request: HostRequest): string | undefined {
    const bearer = super.keyOf(request) ?? '';
    if (this.#accessTokens.has(bearer)) return bearer;
    const [, basic = ''] = /^Basic (.+)$/.exec(request.headers.authorization ?? '') ?? [];
    const [email, key] = Buffer.from(basic, 'base64').toString().split(/:(.*)/s);
    return email === this.emailOf(this.loginOf(key) ?? '') ? key : undefined;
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
