import { type Answer, namedIn } from './answer.ts';
import type { HostedRepository, NewProject } from './hostedRepository.ts';
import { type HostRequest, LoopbackHost } from './loopbackHost.ts';

/** What a host's routes need of it. */
export type HostServer<Project extends HostedRepository<Project>> = Pick<
  KeyedHost<Project>,
  'all' | 'make' | 'nextId'
>;

/** One request to a route, by somebody who is signed in. */
export interface Asked<Server, Sent> {
  readonly server: Server;
  readonly login: string;
  /** What the words in braces stand for. */
  readonly named: Readonly<Record<string, string>>;
  readonly url: URL;
  readonly query: URLSearchParams;
  readonly sent: Sent;
  readonly bytes: Buffer;
}

/** By method and path, as the host's own description writes them; the first that fits answers. */
export type Routes<Server, Sent> = Readonly<Record<string, (asked: Asked<Server, Sent>) => Answer>>;

/** A code host whose accounts each sign in with a key. */
export abstract class KeyedHost<Project extends HostedRepository<Project>> extends LoopbackHost<Project> {
  /** Whose each valid key is. */
  readonly logins = new Map<string, string>();

  account(login: string, key = `key-of-${login}`): string {
    this.logins.set(key, login);
    return key;
  }

  make(fullName: string, made: NewProject = {}, parent?: Project): Project {
    const project = this.hosted(this.nextId(), fullName, made, parent);
    this.all.push(project);
    return project;
  }

  protected abstract hosted(id: number, fullName: string, made: NewProject, parent?: Project): Project;

  protected loginOf(key: string | undefined): string | undefined {
    return this.logins.get(key ?? '');
  }

  protected keyOf({ headers }: HostRequest): string | undefined {
    return /^Bearer (.+)$/.exec(headers.authorization ?? '')?.[1];
  }

  /** The answer of the route that fits a path, or nothing. */
  protected routed<Server, Sent>(
    routes: Routes<Server, Sent>,
    server: Server,
    login: string,
    path: string,
    { method, url, headers, body, bytes }: HostRequest,
  ): Answer | undefined {
    for (const [template, answer] of Object.entries(routes)) {
      const named = namedIn(template, `${method} ${path}`);
      if (named === undefined) continue;
      const sent = headers['content-type'] === 'application/json' && body !== '' ? JSON.parse(body) : {};
      return answer({ server, login, named, url, query: url.searchParams, sent, bytes });
    }
    return undefined;
  }
}
