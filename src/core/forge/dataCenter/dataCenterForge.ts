/*
 * Does for one Bitbucket Data Center project what the `Forge` interface asks: it opens, changes,
 * merges and closes pull requests, and reads checks, branches, comments and projects. The
 * constructor works out the project's path and which project has the branches, and makes the one
 * client that the methods and their helpers share. To change a pull request, a method first reads
 * it anew and sends the version it found, so that a change made in between is noticed. Merging,
 * reading comments, contributing and listing projects are handed to neighbouring modules, which
 * get the same client.
 */
import { z } from 'zod';
import type { ForgeProject, MergeWay, MergeWays } from '../../../shared/forge/forgeKinds.ts';
import { branchComparePage, forgePlace } from '../../../shared/forge/forgeOf.ts';
import type { StoryDestination } from '../../../shared/words/storyDestination.ts';
import type { NamingRule } from '../../git/naming.ts';
import type { ForgeApi } from '../api/forgeApi.ts';
import { ChangeAnswers } from '../changeAnswers.ts';
import { ForgeError } from '../failures.ts';
import type {
  Forge,
  ForgeChange,
  ForgeChecks,
  ForgeContributions,
  ForgeLocation,
  ForgePull,
  ForgeReadiness,
  ForgeWorkflows,
  LastCheck,
  NewChange,
  PullComment,
  PutInResult,
} from '../forge.ts';
import type { ForgeRequest } from '../forgeClient.ts';
import type { ProjectListing } from '../listings/listPagedProjects.ts';
import { requireNamedTitle } from '../namedTitle.ts';
import type { ProviderOptions } from '../providerOptions.ts';
import { readList } from '../readList.ts';
import { mergeOrder, refuseContribution } from '../sendMerge.ts';
import { beforeWriting } from '../writeOutcome.ts';
import { dataCenterApi } from './dataCenterApi.ts';
import { DataCenterClient } from './dataCenterClient.ts';
import { readPullComments } from './dataCenterComments.ts';
import { dataCenterContributions } from './dataCenterContributions.ts';
import { mergeAtDataCenter, STRATEGIES } from './dataCenterMerge.ts';
import { DataCenterProjects } from './dataCenterProjects.ts';
import {
  branchSchema,
  buildSchema,
  changeOf,
  checkOf,
  type DataCenterPull,
  fullNameOf,
  isOpen,
  isProject,
  type ProjectKey,
  pathOf,
  projectKeyOf,
  projectSchema,
  pullSchema,
} from './dataCenterRecords.ts';
import { keepsNone } from './keepsNone.ts';

const settingsSchema = z.object({
  mergeConfig: z.object({ strategies: z.array(z.object({ id: z.string(), enabled: z.boolean() })) }),
});
/**
 * The default branch is read for its name alone; its head is looked up by `branchHead`.
 */
const defaultBranchSchema = branchSchema.omit({ latestCommit: true });
/**
 * All of it may be missing, and what is missing counts as no conflict and no veto.
 */
const mergeabilitySchema = z.object({
  conflicted: z.boolean().optional(),
  outcome: z.string().optional(),
  vetoes: z.array(z.unknown()).optional(),
});
const pathSchema = z.object({ components: z.array(z.string()) });
/**
 * `srcPath` is where a file was before, when the change tells of such a place.
 */
const changedFileSchema = z.object({ path: pathSchema, srcPath: pathSchema.nullish() });
/**
 * An edit of a comment has to name the version that it replaces.
 */
const commentSchema = z.object({ id: z.number(), version: z.number() });

export interface DataCenterForgeOptions extends ProviderOptions {
  /** The server's web origin. */
  readonly serverUrl: string;
}

/** A Bitbucket Data Center server of the person's own. */
export class DataCenterForge implements Forge {
  readonly kind = 'bitbucket';
  readonly place: string;
  readonly host: string;
  readonly location: ForgeLocation;
  readonly contributions: ForgeContributions;
  readonly workflows: ForgeWorkflows;
  readonly api: ForgeApi;
  readonly #answers: ChangeAnswers;
  readonly #client: DataCenterClient;
  readonly #projects: DataCenterProjects;
  /**
   * Asked at each title that is checked, so a rule that has changed since the forge was made
   * applies at once.
   */
  readonly #namingRule: () => NamingRule | null;
  /**
   * The project that pull requests go into, even when the branches are in a fork.
   */
  readonly #key: ProjectKey;
  /** The project that has the branches: this one, or the person's fork. */
  readonly #source: ProjectKey;
  /** The project's path on the server. */
  readonly #path: string;

  constructor(location: ForgeLocation, options: DataCenterForgeOptions) {
    // Owner and name may be missing: a forge without a project can still list and find projects.
    const { host, owner = '', name = '' } = location;
    // There is no default server to fall back on, so this fails before a client exists.
    if (!host) {
      const words = 'a Bitbucket Data Center project names its server';
      throw new ForgeError('not-found', words, { beforeSend: true });
    }
    const { serverUrl, namingRule = () => null, ...others } = options;
    this.location = location;
    this.host = host;
    this.place = forgePlace({ kind: this.kind, host }) ?? host;
    this.#answers = new ChangeAnswers({ place: this.place, request: 'pull request', sign: '#' });
    this.#key = projectKeyOf(owner, name);
    // A source "~bob/web" gives "~bob" and "web". Without a source the two stay empty and unused,
    // and `#source` is `#key` itself.
    const [forkOwner = '', forkName = ''] = location.source?.fullName.split('/') ?? [];
    this.#source = location.source ? projectKeyOf(forkOwner, forkName) : this.#key;
    this.#path = pathOf(this.#key);
    this.#namingRule = namingRule;
    const { place } = this;
    this.#client = new DataCenterClient({ ...others, place, host, apiBase: serverUrl });
    this.#projects = new DataCenterProjects(this.#client, serverUrl);
    this.contributions = dataCenterContributions(this.#client, { place, serverUrl, path: this.#path });
    // None of these gets the client, only the place's name. Being async, they would pass on a
    // throw as a rejected promise.
    this.workflows = {
      run: async () => keepsNone(place),
      jobLog: async () => keepsNone(place),
      artifact: async () => keepsNone(place),
    };
    // Half a name is no project. With `undefined` here, the raw API counts no path as the
    // project's own.
    const project = owner && name ? this.#key : undefined;
    this.api = dataCenterApi(this.#client, { place, serverUrl, project });
  }

  label(change: { readonly number?: number | undefined; readonly branch?: string }): string {
    return this.#answers.label(change);
  }

  async changeFor(branch: string): Promise<ForgeChange | null> {
    // Asked of the project that has the branch, and so for pull requests that go out from it; for
    // a contribution that is the fork.
    const query = new URLSearchParams({ state: 'OPEN', direction: 'OUTGOING', at: `refs/heads/${branch}` });
    const { items } = await readList(
      this.#client,
      `${pathOf(this.#source)}/pull-requests?${query}`,
      pullSchema,
    );
    // A fork's branch may also have a pull request into some other project, so both ends are
    // compared and not just the branch.
    const own = items.find(
      ({ fromRef, toRef }) =>
        fromRef.displayId === branch &&
        isProject(fromRef.repository, this.#source) &&
        isProject(toRef.repository, this.#key),
    );
    // No open pull request is an ordinary answer, told as `null`.
    return own ? changeOf(own) : null;
  }

  async openChange({ branch, title, body, base, draft = false }: NewChange): Promise<ForgeChange> {
    // The title is checked first, so one that breaks the naming rule costs no request.
    const named = requireNamedTitle(title, this.#namingRule());
    const target = base ?? (await beforeWriting(this.defaultBranch()));
    // Each end names its repository, since the branch may be in the fork while the target is in
    // the project.
    const refOf = (name: string, { key, slug }: ProjectKey) => ({
      id: `refs/heads/${name}`,
      repository: { slug, project: { key } },
    });
    const opening = {
      title: named,
      description: body,
      fromRef: refOf(branch, this.#source),
      toRef: refOf(target, this.#key),
      ...(draft && { draft }),
    };
    return this.#answers.writing(async () => {
      const request = { method: 'POST', path: `${this.#path}/pull-requests`, body: opening };
      const pull = await this.#client.read(request, pullSchema);
      // An answer about another branch is not taken for the new pull request.
      if (pull.fromRef.displayId === branch) return changeOf(pull);
      throw new ForgeError('transient', `${this.place} gave no answer about ${branch}`);
    });
  }

  async updateChangeBody(change: ForgeChange, body: string, title?: string): Promise<void> {
    // Without a new title the naming rule is not asked, and the title just read is sent back
    // unchanged.
    const named = title === undefined ? undefined : requireNamedTitle(title, this.#namingRule());
    const now = await beforeWriting(this.#pull(change));
    // Gets the change as the caller knows it and as it stands now, before anything is written.
    this.#answers.requireAsRead(change, changeOf(now), isOpen(now), named !== undefined);
    await this.#write(change, now, { title: named ?? now.title, description: body });
  }

  /**
   * Only the draft mark changes; title, description and reviewers are sent back as just read, not
   * as `change` has them.
   */
  async markReady(change: ForgeChange, sending: () => void): Promise<void> {
    const now = await beforeWriting(this.#pull(change));
    await this.#write(change, now, { draft: false }, sending);
  }

  async close(change: ForgeChange, note?: string): Promise<void> {
    const { version } = await beforeWriting(this.#pull(change));
    // An empty note is still sent; only a missing one leaves the comment out.
    const body = { version, ...(note !== undefined && { comment: note }) };
    const path = `${this.#pullPath(change)}/decline?version=${version}`;
    const decline = () => this.#pull(change, { method: 'POST', path, body });
    // The answer to the decline is the pull request itself, and the work counts as done once that
    // is no longer open.
    await this.#answers.changing(change, decline, (pull) => !isOpen(pull));
  }

  /**
   * An open pull request costs a second request, for its readiness; a closed one is told as
   * blocked without asking.
   */
  async pull(number: number): Promise<ForgePull> {
    const pull = await this.#pull({ number });
    const { fromRef, toRef, properties, updatedDate } = pull;
    const merged = pull.state === 'MERGED';
    // Told for a merged pull request alone, and left out below when the server names no merge
    // commit.
    const mergedSha = merged ? properties?.mergeCommit?.id : undefined;
    return {
      number,
      state: isOpen(pull) ? 'open' : 'closed',
      merged,
      ...(mergedSha && { mergedSha }),
      headSha: fromRef.latestCommit,
      base: toRef.displayId,
      readiness: isOpen(pull) ? await this.#readinessOf(number) : 'blocked',
      headRepo: fullNameOf(fromRef.repository),
      headRepoId: fromRef.repository.id,
      branch: fromRef.displayId,
      title: pull.title,
      ...(updatedDate !== undefined && { updatedAt: new Date(updatedDate).toISOString() }),
    };
  }

  async checks(
    { headSha }: Pick<ForgeChange, 'number' | 'branch' | 'headSha'>,
    head: string = headSha,
  ): Promise<ForgeChecks> {
    // Builds belong to a commit and not to a project, so this path does not begin with the
    // project's. Callers may ask about another head than the change's own.
    const path = `/rest/build-status/latest/commits/${encodeURIComponent(head)}`;
    const { items, complete } = await readList(this.#client, path, buildSchema);
    return { items: items.map(checkOf), complete };
  }

  async putIn(
    change: ForgeChange,
    head: string,
    way: MergeWay | undefined,
    lastCheck?: LastCheck,
  ): Promise<PutInResult> {
    // Comes first, so a refusal here happens before the order is made or the server is asked.
    refuseContribution(this.location);
    const order = mergeOrder(this.label(change), change, head, way, lastCheck);
    // `read` lets the merge fetch the pull request itself, and with it the version that it has to
    // name.
    const pull = { place: this.place, path: this.#pullPath(change), read: () => this.#pull(change) };
    return mergeAtDataCenter(this.#client, pull, order);
  }

  async mergeWays(): Promise<MergeWays> {
    const { mergeConfig } = await this.#client.read(
      { path: `${this.#path}/settings/pull-requests` },
      settingsSchema,
    );
    // A way needs its strategy both listed and enabled. With "no-ff" and "squash" enabled, squash
    // and merge are allowed and rebase is not.
    const allows = (way: MergeWay) =>
      mergeConfig.strategies.some(({ id, enabled }) => enabled && id === STRATEGIES[way]);
    return { squash: allows('squash'), rebase: allows('rebase'), merge: allows('merge') };
  }

  async branchHead(branch: string): Promise<string> {
    // Asks for the closest matches first, since this list is read without lifting the limit on
    // pages as `commitFiles` does.
    const query = new URLSearchParams({ filterText: branch, boostMatches: 'true' });
    const { items } = await readList(this.#client, `${this.#path}/branches?${query}`, branchSchema);
    // The server finds every branch that has the name in its own.
    const found = items.find(({ id }) => id === `refs/heads/${branch}`);
    if (found) return found.latestCommit;
    // Throws instead of giving nothing, so `branchChecks` never goes on without a commit.
    throw new ForgeError('refused', `${this.place} has no branch ${branch}`);
  }

  /**
   * The page is in the project that has the branch, so a contribution's leads to the fork, while
   * the branch to compare with is the target project's default.
   */
  async branchPage(branch: string): Promise<string | null> {
    const { key: owner, slug: name } = this.#source;
    const place = { kind: this.kind, host: this.host, owner, name } as const;
    return branchComparePage(place, await this.defaultBranch(), branch);
  }

  /**
   * Gives the short name, such as "main"; `branchHead` puts "refs/heads/" before it.
   */
  async defaultBranch(): Promise<string> {
    const path = `${this.#path}/default-branch`;
    return (await this.#client.read({ path }, defaultBranchSchema)).displayId;
  }

  async commitFiles(commit: string): Promise<readonly string[]> {
    const path = `${this.#path}/commits/${encodeURIComponent(commit)}/changes`;
    // All pages are read, as a cut list would leave out files that the commit touched.
    const { items } = await readList(this.#client, path, changedFileSchema, {
      pages: Number.POSITIVE_INFINITY,
    });
    // A file moved from "x.ts" to "a/b.ts" gives both names, the old one first, so neither place
    // is missed.
    return items.flatMap(({ path: now, srcPath: before }) =>
      [...(before ? [before] : []), now].map(({ components }) => components.join('/')),
    );
  }

  /** No merge queue of a team's own was ever made for Bitbucket. */
  async teamQueueLeftovers(): Promise<{ readonly files: readonly string[] }> {
    return { files: [] };
  }

  /**
   * The steps run one after another, as each needs the answer before it. The commit is looked up
   * once and returned with its checks, so both speak of the same one.
   */
  async branchChecks(): Promise<{ readonly sha: string; readonly checks: ForgeChecks }> {
    const branch = await this.defaultBranch();
    const sha = await this.branchHead(branch);
    return { sha, checks: await this.checks({ branch, headSha: sha }) };
  }

  /** The server takes no pictures or recordings from an app. */
  async storyDestination(): Promise<StoryDestination> {
    // Read for the visibility alone: the names come from the location, and a project not marked
    // public is told as private.
    const project = await this.#client.read({ path: this.#path }, projectSchema);
    const { owner, name } = this.location;
    return {
      host: this.host,
      fullName: `${owner}/${name}`,
      format: this.kind,
      visibility: project.public ? 'public' : 'private',
      media: 'card-only',
    };
  }

  /**
   * Pull requests are kept in the target project, so its key is used and not the fork's.
   */
  comments(number: number): Promise<readonly PullComment[]> {
    return readPullComments(this.#client, this.#key, number);
  }

  async writeComment(number: number, body: string, commentId?: number): Promise<void> {
    const comments = `${this.#pullPath({ number })}/comments`;
    // Without an id a new comment is added; with one, that comment's text is replaced.
    if (commentId === undefined) {
      await this.#answers.writing(() =>
        this.#client.json({ method: 'POST', path: comments, body: { text: body } }),
      );
      return;
    }
    const path = `${comments}/${commentId}`;
    // Read just before the edit, because the server takes the new text only with the comment's
    // current version.
    const { version } = await beforeWriting(this.#client.read({ path }, commentSchema));
    await this.#answers.writing(() =>
      this.#client.json({ method: 'PUT', path, body: { text: body, version } }),
    );
  }

  listProjects(): Promise<ProjectListing> {
    return this.#projects.list();
  }

  findProject(fullName: string): Promise<ForgeProject | null> {
    return this.#projects.find(fullName);
  }

  /** How the pull request stands, after something was done to it where that is asked. */
  async #pull(
    change: Pick<ForgeChange, 'number'>,
    asked: Partial<ForgeRequest> = {},
  ): Promise<DataCenterPull> {
    // `asked` comes last, so the path of a decline replaces the usual one, while `#write` names
    // none and sends its PUT to the pull request itself.
    const pull = await this.#client.read({ path: this.#pullPath(change), ...asked }, pullSchema);
    // Each answer, also one to a write, must be about the number that was asked for.
    this.#answers.requireAbout(change, pull.id);
    return pull;
  }

  /** Changes fields of a pull request at the version that was read: the server replaces all that it is told. */
  #write(
    change: ForgeChange,
    now: DataCenterPull,
    fields: { readonly title?: string; readonly description?: string; readonly draft?: false },
    sending?: () => void,
  ): Promise<void> {
    const { version, title, description, reviewers } = now;
    // The fields to change come last and win over those just read. A field left out here could be
    // lost, so a missing description goes as empty text and the reviewers go along by name.
    const body = {
      version,
      title,
      description: description ?? '',
      reviewers: reviewers.map(({ user }) => ({ user: { name: user.name } })),
      ...fields,
    };
    const request = { method: 'PUT', body, ...(sending && { beforeSend: sending }) };
    // Only marking as ready has a result to look for, that the answer is no draft; other writes
    // count as done with any answer that could be read.
    const isDone = ({ draft }: DataCenterPull) => fields.draft !== false || !draft;
    return this.#answers.changing(change, () => this.#pull(change, request), isDone);
  }

  async #readinessOf(number: number): Promise<ForgeReadiness> {
    const path = `${this.#pullPath({ number })}/merge`;
    const { conflicted, outcome, vetoes = [] } = await this.#client.read({ path }, mergeabilitySchema);
    // The order decides: a conflict is told before a veto, and a veto before an unknown outcome.
    // So "UNKNOWN" with one veto is blocked, and without a veto it is computing.
    if (conflicted || outcome === 'CONFLICTED') return 'conflict';
    if (vetoes.length > 0) return 'blocked';
    return outcome === 'UNKNOWN' ? 'computing' : 'clean';
  }

  #pullPath(change: Pick<ForgeChange, 'number'>): string {
    return `${this.#path}/pull-requests/${this.#answers.numberOf(change)}`;
  }
}
