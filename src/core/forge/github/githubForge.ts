/*
 * Serves the app's forge operations for one GitHub repository: finding, opening, editing, closing
 * and merging pull requests, and reading checks, rules, files and comments. The constructor works
 * out the host, the repository path and one API client, and most methods go through that client,
 * with answers parsed by the schemas below. Reads that prepare a write run under `beforeWriting`
 * and the write itself under `#answers.writing`, so a failure can be told apart by which side of
 * the write it fell on. Answers about a pull request are checked against the number or branch that
 * was asked about before they are used. When the location has a `source`, branches belong to the
 * fork's owner while pull requests are still opened in the main repository.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { z } from 'zod';
import {
  type ForgeProject,
  GITHUB_COM,
  type MergeWay,
  type MergeWays,
} from '../../../shared/forge/forgeKinds.ts';
import { branchComparePage, encodedPath, forgePlace } from '../../../shared/forge/forgeOf.ts';
import type { StoryDestination } from '../../../shared/words/storyDestination.ts';
import type { NamingRule } from '../../git/naming.ts';
import type { ForgeApi } from '../api/forgeApi.ts';
import { ChangeAnswers } from '../changeAnswers.ts';
import { ForgeError } from '../failures.ts';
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
  PullComment,
  PutInResult,
} from '../forge.ts';
import type { ForgeClientOptions, ForgeRequest } from '../forgeClient.ts';
import { listPagedProjects } from '../listings/listPagedProjects.ts';
import { type ForgeRule, waysUnderRules } from '../mergeRules.ts';
import { requireNamedTitle } from '../namedTitle.ts';
import { PAGE_LENGTH } from '../pagedClient.ts';
import type { ProviderOptions } from '../providerOptions.ts';
import { mergeOrder } from '../sendMerge.ts';
import { TEAM_QUEUE_FILES } from '../teamQueue.ts';
import { unlessNotFound } from '../unlessNotFound.ts';
import { beforeWriting } from '../writeOutcome.ts';
import { githubApi } from './githubApi.ts';
import { GITHUB_API_URL, GITHUB_UPLOAD_URL } from './githubApiBase.ts';
import { GitHubAttachments } from './githubAttachments.ts';
import { readGitHubChecks } from './githubChecks.ts';
import { GitHubClient } from './githubClient.ts';
import { readPullComments } from './githubComments.ts';
import { githubContributions } from './githubContributions.ts';
import { GitHubMerges } from './githubMerge.ts';
import {
  changeOf,
  forgeProjectOf,
  forgePullOf,
  type GitHubProject,
  type GitHubPull,
  listedPullSchema,
  projectSchema,
  pullSchema,
} from './githubRecords.ts';
import { githubWorkflows, isStorageOf } from './githubWorkflows.ts';

/** GitHub tells this many of a commit's files at once. */
const FILES_A_PAGE = 300;

/**
 * Tested against the error message in `isBeyondPlan`. The middle part accepts any plan name made
 * of word characters and spaces, so both "Pro" and "Team" match, and the leading colon means the
 * sentence has to follow some other text.
 */
const BEYOND_PLAN = /: Upgrade to GitHub [\w ]+ or make this repository public/;

const refSchema = z.object({ object: z.object({ sha: z.string() }) });
const pullsSchema = z.array(listedPullSchema);
const projectsSchema = z.array(projectSchema);
const filesSchema = z.object({
  files: z
    .array(z.object({ filename: z.string().optional(), previous_filename: z.string().optional() }))
    .optional(),
});
/**
 * `ruleset_id` is required because `#rulesets` groups by it. `parameters` stays unknown here,
 * since its shape differs with the rule's type.
 */
const rulesSchema = z.array(
  z.object({
    type: z.string(),
    parameters: z.record(z.string(), z.unknown()).optional(),
    ruleset_id: z.number(),
  }),
);
const rulesetSchema = z.object({ name: z.string(), current_user_can_bypass: z.string().optional() });
const queueSchema = z.object({
  repository: z.object({ pullRequest: z.object({ isInMergeQueue: z.boolean() }) }),
});
const readySchema = z.object({
  markPullRequestReadyForReview: z.object({
    pullRequest: z.object({ number: z.number(), isDraft: z.boolean() }),
  }),
});

/**
 * The queue state is asked through GraphQL by owner, name and number, so this query does not use
 * the REST path the other reads share.
 */
const IN_QUEUE = `query ($owner: String!, $name: String!, $number: Int!) {
  repository(owner: $owner, name: $name) { pullRequest(number: $number) { isInMergeQueue } }
}`;
const MARK_READY = `mutation ($id: ID!) {
  markPullRequestReadyForReview(input: { pullRequestId: $id }) { pullRequest { number isDraft } }
}`;

export interface GitHubForgeOptions extends ProviderOptions, Pick<ForgeClientOptions, 'knownAnswers'> {
  /** The public GitHub's where there is none. */
  readonly apiBaseUrl?: string;
  readonly sleep?: (ms: number) => Promise<unknown>;
  /** Whether logs and archives may be fetched from an address that the host names; its usual storage by default. */
  readonly trustsStorage?: (address: URL) => boolean;
}

/** The public GitHub, or an Enterprise Server of the person's own. */
export class GitHubForge implements Forge {
  readonly kind = 'github';
  readonly place: string;
  readonly host: string;
  readonly location: ForgeLocation;
  readonly contributions: ForgeContributions;
  readonly workflows: ForgeWorkflows;
  /** An Enterprise Server has none, and what a fork's change shows stays on its card. */
  readonly attachments?: ForgeAttachments;
  readonly api: ForgeApi;
  readonly #answers: ChangeAnswers;
  readonly #client: GitHubClient;
  readonly #merges: GitHubMerges;
  /**
   * Kept as a function and called whenever a title is written, so a rule changed during the
   * session applies to the next title without building a new forge.
   */
  readonly #namingRule: () => NamingRule | null;
  readonly #owner: string;
  readonly #name: string;
  /** The project's path in the API. */
  readonly #path: string;

  /**
   * The order matters: `place` is needed by the answers and the clients, and `#path` and `#client`
   * by the merges, contributions and workflows built from them. A missing owner or name becomes an
   * empty string, which suits `listProjects` and `findProject`, as neither uses `#path`.
   */
  constructor(location: ForgeLocation, options: GitHubForgeOptions) {
    const { host = GITHUB_COM, owner = '', name = '' } = location;
    const { apiBaseUrl = GITHUB_API_URL, namingRule = () => null, ...others } = options;
    this.location = location;
    this.host = host;
    this.place = forgePlace({ kind: this.kind, host }) ?? host;
    this.#answers = new ChangeAnswers({ place: this.place, request: 'pull request', sign: '#' });
    this.#owner = owner;
    this.#name = name;
    this.#path = `/repos/${encodeURIComponent(owner)}/${encodeURIComponent(name)}`;
    this.#namingRule = namingRule;
    // `others` is spread first so that the place, host and base worked out here win over anything
    // of the same name in the options.
    this.#client = new GitHubClient({ ...others, place: this.place, host, apiBase: apiBaseUrl });
    this.#merges = new GitHubMerges(this.#client, this.#path, options.sleep ?? sleep);
    this.contributions = githubContributions(this.#client, {
      place: this.place,
      owner,
      name,
      path: this.#path,
    });
    const { fetch, trustsStorage = (address: URL) => isStorageOf(host, address) } = options;
    this.workflows = githubWorkflows(this.#client, {
      ...{ place: this.place, path: this.#path, trustsStorage, fetch },
    });
    const uploads = this.#uploads(apiBaseUrl, others);
    if (host === GITHUB_COM && name !== '' && !location.source) this.attachments = this.#attachments(uploads);
    this.api = githubApi(this.#client, uploads, { place: this.place, apiBase: apiBaseUrl, owner, name });
  }

  label(change: { readonly number?: number | undefined; readonly branch?: string }): string {
    return this.#answers.label(change);
  }

  /**
   * Gives the open pull request of a branch, or null. The list is filtered by "owner:branch", so
   * after the repository has moved to another owner the configured name finds nothing; the second
   * try takes the current owner's login from the project itself. That try is left out for a fork,
   * whose owner comes from `source`.
   */
  async changeFor(branch: string): Promise<ForgeChange | null> {
    let pull = await this.#listedFrom(this.#headOwner(), branch);
    if (pull === undefined && this.#client.hasMoved && this.location.source === undefined) {
      pull = await this.#listedFrom((await this.#project()).owner.login, branch);
    }
    if (pull === undefined) return null;
    // The filter's answer is not taken on its word: the branch name must match exactly and the
    // head must come from the expected repository, otherwise the branch counts as having no
    // change.
    return pull.head.ref === branch && this.#isFromHere(pull) ? changeOf(pull) : null;
  }

  /**
   * The title is checked and the base branch found before the POST, so a failure in either leaves
   * nothing created. For a fork the head carries its owner, as in "ann:fix-1"; within one
   * repository it is just "fix-1". `draft` is sent only when true.
   */
  async openChange({ branch, title, body, base, draft }: NewChange): Promise<ForgeChange> {
    const named = requireNamedTitle(title, this.#namingRule());
    const onto = base ?? (await beforeWriting(this.defaultBranch()));
    const head = this.location.source ? `${this.#headOwner()}:${branch}` : branch;
    const opening = { head, base: onto, title: named, body, ...(draft && { draft }) };
    return this.#answers.writing(async () => {
      const path = `${this.#path}/pulls`;
      const pull = await this.#client.read({ method: 'POST', path, body: opening }, pullSchema);
      // An answer about some other branch is treated as no answer, so the caller never records a
      // pull request that belongs to different work.
      if (pull.head.ref === branch) return changeOf(pull);
      throw new ForgeError('transient', `${this.place} gave no answer about ${branch}`);
    });
  }

  async updateChangeBody(change: ForgeChange, body: string, title?: string): Promise<void> {
    const path = this.#pullPath(change);
    // Without a title the field is left out of the PATCH altogether, and GitHub then keeps the
    // present one.
    const named = title === undefined ? {} : { title: requireNamedTitle(title, this.#namingRule()) };
    const now = await beforeWriting(this.#pull(change));
    // The pull request is read afresh and compared with the change the caller holds, because the
    // PATCH replaces the whole body and would otherwise overwrite an edit made in the meantime.
    this.#answers.requireAsRead(change, changeOf(now), now.state === 'open');
    await this.#answers.writing(async () => {
      await this.#pullFrom(change, { method: 'PATCH', path, body: { body, ...named } });
    });
  }

  /**
   * The GraphQL mutation takes the node id, not the number, hence the read first. `sending` is
   * handed on to the client with the mutation. Success needs an answer that names the same number
   * and is no longer a draft.
   */
  async markReady(change: ForgeChange, sending: () => void): Promise<void> {
    const { node_id: id } = await beforeWriting(this.#pull(change));
    await this.#answers.writing(async () => {
      const answer = await this.#client.graphql(MARK_READY, { id }, readySchema, sending);
      const { number, isDraft } = answer.markPullRequestReadyForReview.pullRequest;
      if (number !== change.number || isDraft) throw this.#answers.unreadable(change);
    });
  }

  async close(change: ForgeChange, note?: string): Promise<void> {
    const path = this.#pullPath(change);
    await this.#answers.writing(async () => {
      const closing = { method: 'PATCH', path, body: { state: 'closed' } };
      const { state } = await this.#pullFrom(change, closing);
      if (state !== 'closed') throw this.#answers.unreadable(change);
    });
    // The note is written only once the answer says closed. If the comment then fails, the call
    // rejects although the pull request stays closed.
    if (note !== undefined) await this.writeComment(this.#answers.numberOf(change), note);
  }

  async pull(number: number): Promise<ForgePull> {
    return forgePullOf(await this.#pull({ number }));
  }

  async checks(
    change: Pick<ForgeChange, 'number' | 'branch' | 'headSha' | 'headRepo'>,
    head?: string,
  ): Promise<ForgeChecks> {
    // An explicit `head` wins over the sha stored in the change, which lets a caller ask about a
    // version newer than the one it recorded.
    const version = head ?? change.headSha;
    const source = change.headRepo ?? this.location.source?.fullName;
    return readGitHubChecks(this.#client, this.#path, version, source);
  }

  async putIn(
    change: ForgeChange,
    head: string,
    way: MergeWay | undefined,
    lastCheck?: LastCheck,
  ): Promise<PutInResult> {
    return this.#merges.merge(mergeOrder(this.label(change), change, head, way, lastCheck));
  }

  async putInSkippingRules(
    change: ForgeChange,
    head: string,
    { way, lastCheck }: { readonly way: MergeWay; readonly lastCheck?: LastCheck },
  ): Promise<PutInResult> {
    // The final `true` is the one difference from `putIn` in what is sent to the merges; here a
    // way must also be given.
    return this.#merges.merge(mergeOrder(this.label(change), change, head, way, lastCheck), true);
  }

  async mergeWays(): Promise<MergeWays> {
    const project = await this.#project();
    const { allow_squash_merge: squash, allow_rebase_merge: rebase, allow_merge_commit: merge } = project;
    // A flag that is missing differs from one that is false: GitHub leaves these out for a sign-in
    // with too little access. Reading a missing flag as "not allowed" would report that no merge
    // is possible, so it is raised as a permission failure.
    if (squash === undefined || rebase === undefined || merge === undefined) {
      const words = `${this.place} does not show this sign-in which merges ${project.full_name} allows`;
      throw new ForgeError('permission', words);
    }
    return waysUnderRules({ squash, rebase, merge }, await this.#rulesets(project.default_branch));
  }

  async inHostQueue(number: number): Promise<boolean> {
    const asked = { owner: this.#owner, name: this.#name, number };
    const { repository } = await this.#client.graphql(IN_QUEUE, asked, queueSchema);
    return repository.pullRequest.isInMergeQueue;
  }

  mergeTaskRefused(number: number, mergeTask: string): Promise<boolean> {
    return this.#merges.refused(number, mergeTask);
  }

  async branchHead(branch: string): Promise<string> {
    try {
      const { object } = await this.#client.read(
        { path: `${this.#path}/git/ref/heads/${encodedPath(branch)}` },
        refSchema,
      );
      return object.sha;
    } catch (error) {
      // Only a missing branch is reworded as a refusal, with the original kept as the cause.
      // Network, sign-in and other failures pass through unchanged.
      if (!(error instanceof ForgeError) || error.failure !== 'not-found') throw error;
      throw new ForgeError('refused', `${this.place} has no branch ${branch}`, { cause: error });
    }
  }

  async branchPage(branch: string): Promise<string | null> {
    const head = this.location.source ? `${this.#headOwner()}:${branch}` : branch;
    const place = { kind: this.kind, host: this.host, owner: this.#owner, name: this.#name } as const;
    return branchComparePage(place, await this.defaultBranch(), head);
  }

  async defaultBranch(): Promise<string> {
    return (await this.#project()).default_branch;
  }

  /**
   * Collects names page by page until one holds fewer than 300 files. A commit of 650 files takes
   * three requests (300, 300, 50); one of exactly 300 takes two, the second coming back empty. The
   * first page is asked for without a query.
   */
  async commitFiles(commit: string): Promise<readonly string[]> {
    const path = `${this.#path}/commits/${encodeURIComponent(commit)}`;
    const names: string[] = [];
    for (let page = 1; ; page += 1) {
      const asked = page === 1 ? path : `${path}?page=${page}`;
      const { files = [] } = await this.#client.read({ path: asked }, filesSchema);
      // A renamed file gives both its old and its new name, old first. An absent name becomes an
      // empty array, which `flat` drops.
      names.push(...files.flatMap((file) => [file.previous_filename ?? [], file.filename ?? []].flat()));
      if (files.length < FILES_A_PAGE) return names;
    }
  }

  async teamQueueLeftovers(): Promise<{ readonly files: readonly string[] }> {
    const found = await Promise.all(TEAM_QUEUE_FILES.github.map((file) => this.#hasFile(file)));
    // `Promise.all` keeps the order of its input, so `found[index]` belongs to the file at the
    // same index.
    return { files: TEAM_QUEUE_FILES.github.filter((_file, index) => found[index]) };
  }

  async branchChecks(): Promise<{ readonly sha: string; readonly checks: ForgeChecks }> {
    const branch = await this.defaultBranch();
    // The sha is read once and used for the checks, so the returned pair belongs together even if
    // the branch moves between the two requests.
    const sha = await this.branchHead(branch);
    return { sha, checks: await readGitHubChecks(this.#client, this.#path, sha) };
  }

  async storyDestination(): Promise<StoryDestination> {
    const project = await this.#project();
    return {
      host: this.host,
      fullName: project.full_name,
      format: this.kind,
      visibility: project.private ? 'private' : 'public',
      ...(this.location.source && { media: 'card-only' }),
    };
  }

  comments(number: number): Promise<readonly PullComment[]> {
    return readPullComments(this.#client, this.#path, number);
  }

  /**
   * Creates a comment, or edits one when `commentId` is given. Conversation comments on a pull
   * request live under GitHub's issues path, and an edit is addressed by the comment's id alone,
   * so `number` plays no part in it.
   */
  async writeComment(number: number, body: string, commentId?: number): Promise<void> {
    const comments = `${this.#path}/issues`;
    const request =
      commentId === undefined
        ? { method: 'POST', path: `${comments}/${number}/comments`, body: { body } }
        : { method: 'PATCH', path: `${comments}/comments/${commentId}`, body: { body } };
    await this.#answers.writing(() => this.#client.json(request));
  }

  listProjects(): Promise<{ readonly projects: readonly ForgeProject[]; readonly complete: boolean }> {
    const pages = this.#client.pages('/user/repos?sort=pushed', projectsSchema, (page) => page);
    return listPagedProjects(pages, forgeProjectOf);
  }

  async findProject(fullName: string): Promise<ForgeProject | null> {
    const path = `/repos/${encodedPath(fullName)}`;
    const project = await unlessNotFound(this.#client.read({ path }, projectSchema));
    return project ? forgeProjectOf(project) : null;
  }

  /** Files have an address of their own, on an Enterprise Server beside "/api/v3". */
  #uploads(apiBaseUrl: string, options: Pick<GitHubForgeOptions, 'token' | 'fetch'>): GitHubClient {
    const { place, host } = this;
    // A base ending in "/api/v3" becomes "/api/uploads". The pattern is anchored at the end, so a
    // base with any other ending is left as it is.
    const apiBase = host === GITHUB_COM ? GITHUB_UPLOAD_URL : apiBaseUrl.replace(/\/v3$/, '/uploads');
    // Whether the sign-in itself was refused is asked first.
    return new GitHubClient({ ...options, place, host, apiBase, onSignInRejected() {} });
  }

  #attachments(client: GitHubClient): ForgeAttachments {
    return new GitHubAttachments(client, {
      place: this.place,
      // These are passed as functions, so the project is read when an attachment needs it and not
      // while the forge is being built.
      destination: () => this.storyDestination(),
      readRepository: () => this.#project(),
      // Tells a rejected sign-in from a missing permission by asking for the signed-in user with
      // the main client. The `catch` turns a failure into a value; only a sign-in failure gives
      // 'sign-in', while a successful answer or any other failure gives 'permission'.
      unauthorized: async () => {
        const error = await this.#client.json({ path: '/user' }).catch((failed: unknown) => failed);
        return error instanceof ForgeError && error.failure === 'sign-in' ? 'sign-in' : 'permission';
      },
    });
  }

  #project(): Promise<GitHubProject> {
    return this.#client.read({ path: this.#path }, projectSchema);
  }

  async #listedFrom(owner: string, branch: string) {
    // Owner and branch are encoded together, so "ann:fix/1" is sent as "ann%3Afix%2F1". With only
    // open ones asked for, a closed pull request counts as absent, and an empty list gives
    // undefined.
    const query = `head=${encodeURIComponent(`${owner}:${branch}`)}&state=open&per_page=1`;
    const [pull] = await this.#client.read({ path: `${this.#path}/pulls?${query}` }, pullsSchema);
    return pull;
  }

  async #pull(change: Pick<ForgeChange, 'number'>): Promise<GitHubPull> {
    return this.#pullFrom(change, { path: this.#pullPath(change) });
  }

  /** A request that is answered with the change's pull request. */
  async #pullFrom(change: Pick<ForgeChange, 'number'>, request: ForgeRequest): Promise<GitHubPull> {
    const pull = await this.#client.read(request, pullSchema);
    this.#answers.requireAbout(change, pull.number);
    return pull;
  }

  #pullPath(change: Pick<ForgeChange, 'number'>): string {
    return `${this.#path}/pulls/${this.#answers.numberOf(change)}`;
  }

  /** Whose branches changes are opened from. */
  #headOwner(): string {
    return this.location.source?.fullName.split('/')[0] ?? this.#owner;
  }

  /** An owner can have a fork of the project beside it, with branches of the same names. */
  #isFromHere({ head, base }: Pick<GitHubPull, 'head' | 'base'>): boolean {
    const { source } = this.location;
    // Without a source, head and base must be the same repository, compared by id so that a rename
    // does not matter. `head.repo` is null once a fork has been deleted, and that counts as not
    // from here.
    if (source === undefined) return head.repo !== null && head.repo.id === base.repo?.id;
    const owner = head.user?.login ?? head.repo?.full_name.split('/')[0];
    // With a source only the owner is compared, ignoring case as GitHub logins do, so "Ann" and
    // "ann" are the same. An unknown owner gives false.
    return owner?.toLowerCase() === this.#headOwner().toLowerCase();
  }

  /**
   * Groups the branch's rules by ruleset, then reads each ruleset once for its name and bypass.
   * Rules from rulesets 7, 7 and 9 give two entries, the first with two rules, and cost two
   * further reads. One failed ruleset read fails the whole call, so merge ways are never worked
   * out from part of the rules.
   */
  async #rulesets(branch: string) {
    const path = `${this.#path}/rules/branches/${encodedPath(branch)}`;
    const rules = new Map<number, ForgeRule[]>();
    try {
      for await (const page of this.#client.pages(path, rulesSchema, (items) => items)) {
        for (const { ruleset_id: id, ...rule } of page) rules.set(id, [...(rules.get(id) ?? []), rule]);
        // A page that is not full must be the last, so stopping here saves asking for an empty
        // one.
        if (page.length < PAGE_LENGTH) break;
      }
    } catch (error) {
      if (isBeyondPlan(error)) return [];
      throw error;
    }
    return Promise.all(
      [...rules].map(async ([id, ofSet]) => {
        const set = await this.#client.read({ path: `${this.#path}/rulesets/${id}` }, rulesetSchema);
        // When GitHub does not say whether the user can bypass the set, it is taken as 'never',
        // the stricter reading.
        return { id, name: set.name, bypass: set.current_user_can_bypass ?? 'never', rules: ofSet };
      }),
    );
  }

  async #hasFile(file: string): Promise<boolean> {
    const path = `${this.#path}/contents/${encodedPath(file)}`;
    return (await unlessNotFound(this.#client.json({ path }))) !== undefined;
  }
}

/** A private project has no rules where its owner's plan has none, and GitHub refuses to tell them. */
function isBeyondPlan(error: unknown): boolean {
  // Status and wording must both match. Other 403 answers, such as one for a missing permission,
  // have to reach the caller, or a protected branch would look as if it had no rules.
  return error instanceof ForgeError && error.status === 403 && BEYOND_PLAN.test(error.message);
}
