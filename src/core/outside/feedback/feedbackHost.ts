import { hostname, release, userInfo } from 'node:os';
import { z } from 'zod';
import { jsonIn } from '../../../shared/common/jsonIn.ts';
import { GITHUB_COM } from '../../../shared/forge/forgeKinds.ts';
import type { RepoView } from '../../../shared/records/repo.ts';
import type { AccountVault } from '../../accounts/accountVault.ts';
import type { ForgeApi } from '../../forge/api/forgeApi.ts';
import type { ForgeSignIns } from '../../forge/signIns/forgeSignIns.ts';
import type { HostApp, HostPlatform } from '../../host.ts';
import { APP_REPOSITORY, ambrovexProject } from '../../selfSource/ownProject.ts';
import { readSelfSourceIdentity } from '../../selfSource/sourceIdentity.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { HeldOf } from '../heldCalls.ts';
import { type HeldFact, withoutHeldFacts } from './heldFacts.ts';

/** What a piece of feedback is: a new issue of one of two kinds, or words under one that is there. */
export type FeedbackAskFacts = Pick<HeldOf<'feedback'>, 'what' | 'issue'>;

export interface FeedbackWrite {
  readonly path: string;
  readonly body: string;
  readonly facts: FeedbackAskFacts;
}

export type Diagnostics = { readonly facts: readonly string[] } | { readonly unknownTask: string };

const FOUND_MAX = 10;
const foundSchema = z.object({
  items: z.array(z.object({ number: z.int(), title: z.string(), state: z.string() })),
});

export interface FeedbackHostOptions {
  readonly app: Pick<HostApp, 'packaged' | 'platform' | 'userDataDir' | 'version'>;
  readonly tasks: Pick<TaskService, 'resolve'>;
  readonly accounts: Pick<AccountVault, 'list'>;
  readonly projects: () => readonly RepoView[];
  readonly signIns: Pick<ForgeSignIns, 'knownHosts' | 'loginOf' | 'stateOf'>;
  /** The captain's sign-in at the public host. */
  readonly api: () => ForgeApi | undefined;
  readonly keep: (taskId: string, write: FeedbackWrite) => string;
}

/** What the feedback command needs of the app. */
export class FeedbackHost {
  /** Owner and name of where feedback goes. */
  readonly repository = APP_REPOSITORY;
  readonly keep: FeedbackHostOptions['keep'];
  readonly #options: FeedbackHostOptions;

  constructor(options: FeedbackHostOptions) {
    this.#options = options;
    this.keep = options.keep;
  }

  /** The facts that an issue carries, in English, whatever language the app speaks. */
  diagnostics(taskKey?: string): Diagnostics {
    const { app, tasks } = this.#options;
    const { version, commit, mutable } = readSelfSourceIdentity(app);
    const facts = [
      `Ambrovex ${version}${mutable ? ', run from source' : ''}${commit ? ` (${commit.slice(0, 7)})` : ''}`,
      `${app.platform}, ${systemVersion(app.platform)}, ${process.arch}`,
    ];
    if (taskKey === undefined) return { facts };
    const task = tasks.resolve(taskKey);
    if (task === undefined) return { unknownTask: taskKey };
    const { status, activity, model } = task;
    return { facts: [...facts, `Task: ${activity ?? status}, on ${model ?? 'no model'}`] };
  }

  /** What the app knows of the captain, and nobody reads in an issue. */
  async held(): Promise<readonly HeldFact[]> {
    const { accounts, projects, signIns, app } = this.#options;
    const own = ambrovexProject(projects());
    const others = projects().filter(({ id }) => id !== own?.id);
    return [
      ...signIns.knownHosts().map(({ host }) => ({ kind: 'sign-in', value: signIns.loginOf(host) ?? '' })),
      ...accounts.list().map(({ label }) => ({ kind: 'account', value: label })),
      { kind: 'computer', value: hostname() },
      { kind: 'folder', value: userInfo().homedir },
      { kind: 'folder', value: app.userDataDir },
      { kind: 'user', value: userInfo().username },
      ...others.flatMap(({ name, path, origin }) => [
        { kind: 'folder', value: path },
        { kind: 'project', value: origin ?? '' },
        { kind: 'project', value: name },
      ]),
    ];
  }

  signedIn(): boolean {
    return this.#options.signIns.stateOf(GITHUB_COM) !== 'none';
  }

  /**
   * Issues that the feedback may belong under. Their titles are strangers' words. The search leaves without anybody's
   * click, so it carries plain words alone, and none that the app knows of the captain.
   */
  async searchIssues(text: string): Promise<z.infer<typeof foundSchema>['items']> {
    const api = this.#options.api();
    const words = searchWords(withoutHeldFacts(text, await this.held()).text);
    if (api === undefined || words === '') return [];
    const asked = new URLSearchParams({
      q: `repo:${this.repository} is:issue ${words}`,
      per_page: String(FOUND_MAX),
    });
    const { status, body } = await api.call('GET', `/search/issues?${asked}`);
    if (status !== 200) throw new Error(`GitHub answered ${status}.`);
    return foundSchema.parse(jsonIn(body)).items;
  }
}

/** Without the marks of what was taken out, and without anything that GitHub would read as more than a word. */
function searchWords(text: string): string {
  const words = text
    .replace(/\[[^\]]*\]/g, ' ')
    .toLowerCase()
    .match(/[\p{L}\p{N}]+/gu);
  return (words ?? []).join(' ');
}

/** A kernel's number is no version that a person knows their system by, so it says what it is. */
export function systemVersion(platform: HostPlatform, ofShell?: () => string | undefined): string {
  const own = platform === 'linux' ? undefined : ofShell?.();
  return own ?? `kernel ${release()}`;
}
