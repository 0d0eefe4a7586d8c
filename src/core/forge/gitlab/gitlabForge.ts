import { basename, dirname } from 'node:path/posix';
import { z } from 'zod';
import {
  type ForgeProject,
  GITLAB_COM,
  type MergeWay,
  type MergeWays,
} from '../../../shared/forge/forgeKinds.ts';
import { branchComparePage, forgePlace } from '../../../shared/forge/forgeOf.ts';
import type { StoryDestination } from '../../../shared/words/storyDestination.ts';
import type { NamingRule } from '../../git/naming.ts';
import type { ForgeApi } from '../api/forgeApi.ts';
import { ChangeAnswers } from '../changeAnswers.ts';
import { ForgeError, ForgeWriteError } from '../failures.ts';
import type {
  Forge,
  ForgeAttachments,
  ForgeChange,
  ForgeChecks,
  ForgeContributions,
  ForgeLocation,
  ForgePull,
  ForgeWorkflows,
  LastCheck,
  NewChange,
  PutInResult,
} from '../forge.ts';
import type { ForgeRequest } from '../forgeClient.ts';
import { listPagedProjects, type ProjectListing } from '../listings/listPagedProjects.ts';
import { requireNamedTitle } from '../namedTitle.ts';
import { PAGE_LENGTH } from '../pagedClient.ts';
import type { ProviderOptions } from '../providerOptions.ts';
import { mergeOrder, refuseContribution } from '../sendMerge.ts';
import { TEAM_QUEUE_FILES } from '../teamQueue.ts';
import { unlessNotFound } from '../unlessNotFound.ts';
import { beforeWriting } from '../writeOutcome.ts';
import { gitlabApi } from './gitlabApi.ts';
import { GitLabAttachments, gitlabStoryDestination } from './gitlabAttachments.ts';
import { readGitLabChecks } from './gitlabChecks.ts';
import { GitLabClient } from './gitlabClient.ts';
import { gitlabContributions } from './gitlabContributions.ts';
import { mergeAtGitLab } from './gitlabMerge.ts';
import {
  changeOf,
  forgeProjectOf,
  forgePullOf,
  type GitLabMergeRequest,
  type GitLabProject,
  isFromItsProject,
  type ListedRequest,
  listedProjectSchema,
  listedRequestSchema,
  markedTitle,
  projectSchema,
} from './gitlabRecords.ts';
import { gitlabWorkflows } from './gitlabWorkflows.ts';
import { withoutQuickActions } from './quickActions.ts';

const branchSchema = z.object({ commit: z.object({ id: z.string() }) });
const listedRequestsSchema = z.array(listedRequestSchema);
const projectsSchema = z.array(listedProjectSchema);
const treeSchema = z.array(z.object({ path: z.string() }));
const diffsSchema = z.array(z.object({ old_path: z.string(), new_path: z.string() }));

/** A rebase is never offered: GitLab makes none as it merges. */
const WAYS: Readonly<Record<NonNullable<GitLabProject['squash_option']>, MergeWays>> = {
  default_off: { squash: true, rebase: false, merge: true },
  default_on: { squash: true, rebase: false, merge: true },
  always: { squash: true, rebase: false, merge: false },
  never: { squash: false, rebase: false, merge: true },
};

export interface GitLabForgeOptions extends ProviderOptions {
  readonly apiBaseUrl: string;
}

/** The public GitLab, or a server of the person's own. */
export class GitLabForge implements Forge {
  readonly kind = 'gitlab';
  readonly place: string;
  readonly host: string;
  readonly location: ForgeLocation;
  readonly contributions: ForgeContributions;
  readonly workflows: ForgeWorkflows;
  /** Only the public GitLab has them, and what a fork's change shows stays on its card. */
  readonly attachments?: ForgeAttachments;
  readonly api: ForgeApi;
  readonly #answers: ChangeAnswers;
  readonly #client: GitLabClient;
  readonly #namingRule: () => NamingRule | null;
  readonly #fullName: string;
  /** The project's path in the API. */
  readonly #path: string;

  constructor(location: ForgeLocation, options: GitLabForgeOptions) {
    const { host = GITLAB_COM, owner = '', name = '' } = location;
    const { apiBaseUrl: apiBase, namingRule = () => null, ...others } = options;
    this.location = location;
    this.host = host;
    this.place = forgePlace({ kind: this.kind, host }) ?? host;
    this.#answers = new ChangeAnswers({ place: this.place, request: 'merge request', sign: '!' });
    this.#fullName = `${owner}/${name}`;
    this.#path = pathOf(this.#fullName);
    this.#namingRule = namingRule;
    const { place } = this;
    this.#client = new GitLabClient({ ...others, place, host, apiBase });
    this.contributions = gitlabContributions(this.#client, place, this.#path);
    this.workflows = gitlabWorkflows(this.#client, { place, path: this.#path, fetch: options.fetch });
    if (host === GITLAB_COM && name !== '' && !location.source) {
      const readProject = () => this.#project();
      this.attachments = new GitLabAttachments(this.#client, { place, host, path: this.#path, readProject });
    }
    this.api = gitlabApi(this.#client, { place, apiBase, fullName: name ? this.#fullName : undefined });
  }

  label(change: { readonly number?: number | undefined; readonly branch?: string }): string {
    return this.#answers.label(change);
  }

  async changeFor(branch: string): Promise<ForgeChange | null> {
    const query = new URLSearchParams({ state: 'opened', source_branch: branch });
    const path = `${this.#path}/merge_requests?${query}`;
    // Anybody's fork can have a branch of the same name, and more of them than a page holds.
    for await (const page of this.#client.pages(path, listedRequestsSchema, (found) => found)) {
      const own = page.find((request) => request.source_branch === branch && this.#isFromHere(request));
      if (own) return changeOf(await this.#request({ number: own.iid }));
      if (page.length < PAGE_LENGTH) break;
    }
    return null;
  }

  async openChange({ branch, title, body, base, draft = false }: NewChange): Promise<ForgeChange> {
    const named = requireNamedTitle(title, this.#namingRule());
    const { source } = this.location;
    const project = base === undefined || source ? await beforeWriting(this.#project()) : undefined;
    const opening = {
      source_branch: branch,
      target_branch: base ?? this.#defaultBranchOf(project),
      title: markedTitle(named, draft),
      description: withoutQuickActions(body),
      // A fork's merge request is opened in the fork.
      ...(source && { target_project_id: project?.id }),
    };
    const path = `${source ? `/projects/${source.id}` : this.#path}/merge_requests`;
    return this.#answers.writing(async () => {
      const request = await this.#client.mergeRequest({ method: 'POST', path, body: opening });
      if (request.source_branch === branch) return changeOf(request);
      throw new ForgeError('transient', `${this.place} gave no answer about ${branch}`);
    });
  }

  async updateChangeBody(change: ForgeChange, body: string, title?: string): Promise<void> {
    const named = title === undefined ? undefined : requireNamedTitle(title, this.#namingRule());
    const now = await beforeWriting(this.#request(change));
    // GitLab may hold them as the app wrote them, or as a person did.
    const plain = (one: ForgeChange) => ({ ...one, body: withoutQuickActions(one.body) });
    this.#answers.requireAsRead(
      plain(change),
      plain(changeOf(now)),
      now.state === 'opened',
      named !== undefined,
    );
    await this.#write(change, {
      description: withoutQuickActions(body),
      ...(named !== undefined && { title: markedTitle(named, now.draft) }),
    });
  }

  async markReady(change: ForgeChange, sending: () => void): Promise<void> {
    const { title } = changeOf(await beforeWriting(this.#request(change)));
    await this.#write(change, { title }, ({ draft }) => !draft, sending);
  }

  async close(change: ForgeChange, note?: string): Promise<void> {
    await this.#write(change, { state_event: 'close' }, ({ state }) => state === 'closed');
    if (note !== undefined) await this.writeComment(this.#answers.numberOf(change), note);
  }

  async pull(number: number): Promise<ForgePull> {
    return forgePullOf(await this.#request({ number }), this.#fullName);
  }

  checks(
    { number, headSha }: Pick<ForgeChange, 'number' | 'branch' | 'headSha'>,
    head: string = headSha,
  ): Promise<ForgeChecks> {
    return readGitLabChecks(this.#client, { path: this.#path, version: head, number });
  }

  async putIn(
    change: ForgeChange,
    head: string,
    way: MergeWay | undefined,
    lastCheck?: LastCheck,
  ): Promise<PutInResult> {
    refuseContribution(this.location);
    const offered = way === 'rebase' ? undefined : way;
    const order = mergeOrder(this.label(change), change, head, offered, lastCheck);
    return mergeAtGitLab(this.#client, { place: this.place, path: this.#requestPath(change) }, order);
  }

  async mergeWays(): Promise<MergeWays> {
    const { squash_option: option } = await this.#project();
    if (option) return WAYS[option];
    const words = `${this.place} does not show this sign-in which merges ${this.#fullName} allows`;
    throw new ForgeError('permission', words);
  }

  async branchHead(branch: string): Promise<string> {
    const path = `${this.#path}/repository/branches/${encodeURIComponent(branch)}`;
    const found = await unlessNotFound(this.#client.read({ path }, branchSchema));
    if (found) return found.commit.id;
    throw new ForgeError('refused', `${this.place} has no branch ${branch}`);
  }

  async branchPage(branch: string): Promise<string | null> {
    const fullName = this.location.source?.fullName ?? this.#fullName;
    const [owner, name] = [dirname(fullName), basename(fullName)];
    const place = { kind: this.kind, host: this.host, owner, name } as const;
    return branchComparePage(place, await this.defaultBranch(), branch);
  }

  async defaultBranch(): Promise<string> {
    return this.#defaultBranchOf(await this.#project());
  }

  async commitFiles(commit: string): Promise<readonly string[]> {
    const path = `${this.#path}/repository/commits/${encodeURIComponent(commit)}/diff`;
    const names: string[] = [];
    for await (const page of this.#client.pages(path, diffsSchema, (found) => found)) {
      names.push(...page.flatMap((file) => [...new Set([file.old_path, file.new_path])]));
      if (page.length < PAGE_LENGTH) break;
    }
    return names;
  }

  async teamQueueLeftovers(): Promise<{ readonly files: readonly string[] }> {
    const ref = await this.defaultBranch();
    const found = await Promise.all(
      TEAM_QUEUE_FILES.gitlab.map(async (file) => {
        const query = new URLSearchParams({ ref, path: dirname(file), per_page: '100' });
        const path = `${this.#path}/repository/tree?${query}`;
        // A folder that isn't there is not found.
        const entries = await unlessNotFound(this.#client.read({ path }, treeSchema));
        return entries?.some((entry) => entry.path === file);
      }),
    );
    return { files: TEAM_QUEUE_FILES.gitlab.filter((_file, index) => found[index]) };
  }

  async branchChecks(): Promise<{ readonly sha: string; readonly checks: ForgeChecks }> {
    const sha = await this.branchHead(await this.defaultBranch());
    return { sha, checks: await readGitLabChecks(this.#client, { path: this.#path, version: sha }) };
  }

  async storyDestination(): Promise<StoryDestination> {
    const destination = gitlabStoryDestination(this.host, await this.#project());
    return this.location.source ? { ...destination, media: 'card-only' } : destination;
  }

  async writeComment(number: number, body: string, commentId?: number): Promise<void> {
    const notes = `${this.#path}/merge_requests/${number}/notes`;
    const target =
      commentId === undefined
        ? { method: 'POST', path: notes }
        : { method: 'PUT', path: `${notes}/${commentId}` };
    await this.#answers.writing(() =>
      this.#client.json({ ...target, body: { body: withoutQuickActions(body) } }),
    );
  }

  listProjects(): Promise<ProjectListing> {
    const path = '/projects?membership=true&simple=true&order_by=last_activity_at&sort=desc';
    return listPagedProjects(
      this.#client.pages(path, projectsSchema, (page) => page),
      forgeProjectOf,
    );
  }

  async findProject(fullName: string): Promise<ForgeProject | null> {
    const found = await unlessNotFound(this.#client.read({ path: pathOf(fullName) }, listedProjectSchema));
    return found ? forgeProjectOf(found) : null;
  }

  #project(): Promise<GitLabProject> {
    return this.#client.read({ path: this.#path }, projectSchema);
  }

  #defaultBranchOf(project: GitLabProject | undefined): string {
    if (project?.default_branch) return project.default_branch;
    throw new ForgeWriteError(
      'failed',
      'refused',
      `${this.#fullName} has no default branch on ${this.place}`,
    );
  }

  /** How the merge request stands, after fields of it were changed where there are any. */
  async #request(
    change: Pick<ForgeChange, 'number'>,
    changed: Pick<ForgeRequest, 'method' | 'body' | 'beforeSend'> = {},
  ): Promise<GitLabMergeRequest> {
    const request = await this.#client.mergeRequest({ path: this.#requestPath(change), ...changed });
    this.#answers.requireAbout(change, request.iid);
    return request;
  }

  /** Changes fields of a merge request, and has its answer say that they are. */
  #write(
    change: ForgeChange,
    body: Readonly<Record<string, string>>,
    isDone?: (request: GitLabMergeRequest) => boolean,
    sending?: () => void,
  ): Promise<void> {
    const request = { method: 'PUT', body, ...(sending && { beforeSend: sending }) };
    return this.#answers.changing(change, () => this.#request(change, request), isDone);
  }

  #requestPath(change: Pick<ForgeChange, 'number'>): string {
    return `${this.#path}/merge_requests/${this.#answers.numberOf(change)}`;
  }

  /** Changes come from the project's own branches, or all from the person's fork. */
  #isFromHere(request: ListedRequest): boolean {
    const { source } = this.location;
    return source ? request.source_project_id === source.id : isFromItsProject(request);
  }
}

/** A project in the API: its full name is one segment. */
function pathOf(fullName: string): string {
  return `/projects/${encodeURIComponent(fullName)}`;
}
