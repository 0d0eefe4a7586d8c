/*
 * Turns the app's calls about changes, checks, merges and projects into requests to Bitbucket's
 * API, and the answers into the app's own records. The constructor builds one client, and the
 * helpers for merges, projects, runs, contributions and the open API all send through it. The
 * class keeps no answers between calls, so each method reads afresh what it needs. Reads and
 * writes of a numbered pull request go through `#pull`, which makes sure that the answer is about
 * that number. Reads that come ahead of a write are wrapped in `beforeWriting`, and the writes in
 * `#answers`, so that a failure can tell on which side of the write it fell.
 */
import { z } from 'zod';
import {
  BITBUCKET_ORG,
  type ForgeProject,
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
  ForgeChange,
  ForgeChecks,
  ForgeContributions,
  ForgeLocation,
  ForgePull,
  ForgeReadiness,
  ForgeWorkflows,
  LastCheck,
  NewChange,
  PutInResult,
} from '../forge.ts';
import type { ForgeRequest } from '../forgeClient.ts';
import type { ProjectListing } from '../listings/listPagedProjects.ts';
import { requireNamedTitle } from '../namedTitle.ts';
import type { ProviderOptions } from '../providerOptions.ts';
import { readList } from '../readList.ts';
import { mergeOrder, refuseContribution } from '../sendMerge.ts';
import { unlessNotFound } from '../unlessNotFound.ts';
import { afterWriting, beforeWriting } from '../writeOutcome.ts';
import { bitbucketApi } from './bitbucketApi.ts';
import { BitbucketClient, PAGE_LENGTH } from './bitbucketClient.ts';
import { bitbucketContributions } from './bitbucketContributions.ts';
import { BitbucketMerges, branchHead } from './bitbucketMerge.ts';
import { BitbucketProjects } from './bitbucketProjects.ts';
import {
  type BitbucketPull,
  changeOf,
  checkOf,
  isOpen,
  pathOf,
  pullSchema,
  statusSchema,
} from './bitbucketRecords.ts';
import { bitbucketRuns } from './bitbucketRuns.ts';

/** Lists of pull requests have shorter pages than others. */
const PULL_PAGE_LENGTH = 50;

/**
 * A plain zod object keeps only the fields it names, so a field has to be added here before code
 * can use it.
 */
const projectSchema = z.object({
  is_private: z.boolean(),
  /** A project without a commit has none. */
  mainbranch: z.object({ name: z.string() }).nullish(),
});
/**
 * An added file has no `old`, a deleted one no `new`, and a renamed one has both with different
 * paths.
 */
const changedFileSchema = z.object({
  old: z.object({ path: z.string() }).nullish(),
  new: z.object({ path: z.string() }).nullish(),
});
/** One of these says whether git could merge the change. */
const mergeCheckSchema = z.looseObject({ status: z.string() });
/**
 * Looked for among the values of a check, whatever field holds it, which is why the schema above
 * keeps unknown fields.
 */
const GIT_CHECK = 'git_mergeability_check';

/**
 * A status outside this table becomes `computing` in `#readinessOf`, so an unknown word is never
 * taken for a clean merge or a conflict.
 */
const READINESS: Readonly<Record<string, ForgeReadiness>> = { PASSED: 'clean', FAILED: 'conflict' };

export interface BitbucketForgeOptions extends ProviderOptions {
  readonly apiBaseUrl: string;
}

/** Bitbucket Cloud. It names commits by the beginning of their ids; what leaves here has them whole. */
export class BitbucketForge implements Forge {
  readonly kind = 'bitbucket';
  /**
   * The merge request can't say which commit is meant, so what goes in can be newer than the head
   * given to `putIn`. The `mergedHead` of the result tells which it was.
   */
  readonly mergeNamesNoVersion = true;
  readonly place: string;
  readonly host = BITBUCKET_ORG;
  readonly location: ForgeLocation;
  readonly contributions: ForgeContributions;
  readonly api: ForgeApi;
  readonly runs: Pick<ForgeWorkflows, 'run'>;
  readonly #answers: ChangeAnswers;
  readonly #client: BitbucketClient;
  readonly #merges: BitbucketMerges;
  readonly #projects: BitbucketProjects;
  /**
   * Kept as a function and asked whenever a title is written, so a rule that changes during the
   * life of the forge takes effect.
   */
  readonly #namingRule: () => NamingRule | null;
  readonly #fullName: string;
  /** The project's path in the API. */
  readonly #path: string;

  constructor(location: ForgeLocation, options: BitbucketForgeOptions) {
    const { owner = '', name = '' } = location;
    const { apiBaseUrl: apiBase, namingRule = () => null, ...others } = options;
    this.location = location;
    // `forgePlace` is given this object itself, so `location` has to be assigned before; `kind`
    // and `host` are already set, because field initialisers run ahead of the constructor's body.
    // The lines below depend on `place` and `#path` in turn.
    this.place = forgePlace(this) ?? this.host;
    this.#answers = new ChangeAnswers({ place: this.place, request: 'pull request', sign: '#' });
    this.#fullName = `${owner}/${name}`;
    this.#path = pathOf(this.#fullName);
    this.#namingRule = namingRule;
    this.#client = new BitbucketClient({ ...others, place: this.place, host: this.host, apiBase });
    this.#merges = new BitbucketMerges(this.#client, this.#path);
    this.#projects = new BitbucketProjects(this.#client);
    this.runs = bitbucketRuns(this.#client, this.#path);
    this.contributions = bitbucketContributions(this.#client, this.#fullName);
    this.api = bitbucketApi(this.#client, { place: this.place, apiBase, owner, name });
  }

  label(change: { readonly number?: number | undefined; readonly branch?: string }): string {
    return this.#answers.label(change);
  }

  /**
   * Finds the open pull request of a branch. The query can't tell a branch of the project from one
   * of the same name in a fork, so the answers are filtered again here.
   */
  async changeFor(branch: string): Promise<ForgeChange | null> {
    // `JSON.stringify` puts the name in quotes and escapes quotes and backslashes within it: `a"b`
    // becomes `"a\"b"`. Without that, a quote in a branch name would end the string and change the
    // query.
    const q = `state="OPEN" AND source.branch.name=${JSON.stringify(branch)}`;
    const path = `${this.#path}/pullrequests?pagelen=${PULL_PAGE_LENGTH}&q=${encodeURIComponent(q)}`;
    const { items } = await readList(this.#client, path, pullSchema);
    const own = items.find((pull) => pull.source.branch.name === branch && this.#isFromHere(pull));
    return own ? this.#changeOf(own) : null;
  }

  async openChange({ branch, title, body, base, draft = false }: NewChange): Promise<ForgeChange> {
    // Checked before the first request, so a title that breaks the naming rule leaves nothing
    // behind at Bitbucket.
    const named = requireNamedTitle(title, this.#namingRule());
    const target = base ?? (await beforeWriting(this.defaultBranch()));
    // Set when changes come from a person's fork. The request then names the fork as the source
    // repository; otherwise it leaves the repository out.
    const { source } = this.location;
    const opening = {
      title: named,
      description: body,
      source: { branch: { name: branch }, ...(source && { repository: { full_name: source.fullName } }) },
      destination: { branch: { name: target } },
      close_source_branch: false,
      ...(draft && { draft }),
    };
    const opened = await this.#answers.writing(async () => {
      const path = `${this.#path}/pullrequests`;
      const pull = await this.#client.pullRequest({ method: 'POST', path, body: opening });
      // An answer about another branch can't be taken for the new pull request, so it becomes an
      // error inside `writing`, where it counts as a failure of the write.
      if (pull.source.branch.name === branch) return pull;
      throw new ForgeError('transient', `${this.place} gave no answer about ${branch}`);
    });
    // The pull request exists by now. Looking up the whole commit id can still fail, and
    // `afterWriting` marks such a failure as one that came after the write.
    return afterWriting(this.#changeOf(opened));
  }

  /**
   * Reads the pull request again before writing, so that a change which no longer stands as the
   * caller read it isn't overwritten. Without a `title`, the request leaves the title as it is.
   */
  async updateChangeBody(change: ForgeChange, body: string, title?: string): Promise<void> {
    const named = title === undefined ? undefined : requireNamedTitle(title, this.#namingRule());
    const now = await beforeWriting(this.#pull(change));
    const short = now.source.commit?.hash ?? '';
    // The answer has only the beginning of the commit id. If the caller's whole id starts with it,
    // as `4f2a91c0…` does with `4f2a91`, the branch hasn't moved and the known id serves without
    // another request. Otherwise the short id goes on and shows the difference. A pull request
    // without a commit must not count as unmoved, hence the first condition.
    const head = short !== '' && change.headSha.startsWith(short) ? change.headSha : short;
    this.#answers.requireAsRead(change, changeOf(now, head), isOpen(now), named !== undefined);
    await this.#write(change, { description: body, ...(named !== undefined && { title: named }) });
  }

  /**
   * `sending` belongs to the PUT alone: it isn't called for the read before it, nor when that read
   * fails. The answer must then show that the draft mark is gone.
   */
  async markReady(change: ForgeChange, sending: () => void): Promise<void> {
    await beforeWriting(this.#pull(change));
    await this.#write(change, { draft: false }, ({ draft }) => !draft, sending);
  }

  async close(change: ForgeChange, note?: string): Promise<void> {
    const path = `${this.#pullPath(change)}/decline`;
    const decline = () => this.#pull(change, { method: 'POST', path, body: {} });
    // The answer has to show the pull request as no longer open. The note comes after that, so a
    // failure to write it leaves the pull request declined.
    await this.#answers.changing(change, decline, (pull) => !isOpen(pull));
    if (note !== undefined) await this.writeComment(this.#answers.numberOf(change), note);
  }

  async pull(number: number): Promise<ForgePull> {
    const pull = await this.#pull({ number });
    const { source, destination, merge_commit: merge, state } = pull;
    const merged = state === 'MERGED';
    const from = source.repository?.full_name;
    // The three lookups don't need each other and run side by side; if one fails, the whole read
    // fails. Only a merged pull request has a merge commit to look up, and only an open one is
    // asked about readiness, since a closed one can't be merged.
    const [headSha, mergedSha, readiness] = await Promise.all([
      this.#client.headOf(this.#path, source),
      merged && merge ? this.#client.wholeId(this.#path, merge.hash) : undefined,
      isOpen(pull) ? this.#readinessOf(number) : ('blocked' as const),
    ]);
    // `closed` covers declined and merged alike, and `merged` tells them apart. The conditional
    // spreads leave a key out altogether where there is no value.
    return {
      number,
      state: isOpen(pull) ? 'open' : 'closed',
      merged,
      ...(mergedSha && { mergedSha }),
      headSha,
      base: destination.branch.name,
      readiness,
      ...(from && { headRepo: from }),
      branch: source.branch.name,
      title: pull.title,
    };
  }

  /**
   * `head` lets a caller ask about another commit than the one the change was read with. When
   * `complete` is false, the items are only a part and don't prove that no check failed.
   */
  async checks(
    { headSha }: Pick<ForgeChange, 'number' | 'branch' | 'headSha'>,
    head: string = headSha,
  ): Promise<ForgeChecks> {
    const path = `${this.#path}/commit/${encodeURIComponent(head)}/statuses?pagelen=${PAGE_LENGTH}`;
    const { items, complete } = await readList(this.#client, path, statusSchema);
    return { items: items.map(checkOf), complete };
  }

  async putIn(
    change: ForgeChange,
    head: string,
    way: MergeWay | undefined,
    lastCheck?: LastCheck,
  ): Promise<PutInResult> {
    // Comes first, so a forge that works from a fork sends no request towards a merge.
    refuseContribution(this.location);
    return this.#merges.merge(mergeOrder(this.label(change), change, head, way, lastCheck));
  }

  async mergeWays(): Promise<MergeWays> {
    // Tells what the default branch takes. The merge itself asks again for the change's own base,
    // so for a change to another branch the two can differ.
    return this.#merges.ways(await this.defaultBranch());
  }

  async inHostQueue(number: number): Promise<boolean> {
    return (await this.#pull({ number })).queued ?? false;
  }

  /**
   * Takes the reference that `ForgeMergeUnconfirmed` carries, such as `12/abc` for pull request
   * 12. A reference with another number gives false without a request.
   */
  mergeTaskRefused(number: number, mergeTask: string): Promise<boolean> {
    return this.#merges.refused(number, mergeTask);
  }

  async branchHead(branch: string): Promise<string> {
    // Calls the imported function of the same name, not this method. A branch that isn't found
    // comes back as undefined and is turned into a refusal that names it.
    const head = await unlessNotFound(branchHead(this.#client, this.#path, branch));
    if (head !== undefined) return head;
    throw new ForgeError('refused', `${this.place} has no branch ${branch}`);
  }

  async branchPage(branch: string): Promise<string | null> {
    // A contributor's branches are in the fork, so its path wins: `bob/web` gives the owner `bob`
    // and the name `web`.
    const [owner = '', name = ''] = (this.location.source?.fullName ?? this.#fullName).split('/');
    return branchComparePage({ kind: this.kind, host: this.host, owner, name }, '', branch);
  }

  async defaultBranch(): Promise<string> {
    const { mainbranch } = await this.#project();
    if (mainbranch) return mainbranch.name;
    const words = `${this.#fullName} has no default branch on ${this.place}`;
    throw new ForgeWriteError('failed', 'refused', words);
  }

  async commitFiles(commit: string): Promise<readonly string[]> {
    // `next` must stay in this selection. It is the address of the following page, and without it
    // a long list would seem to end after the first.
    const fields = 'next,values.old.path,values.new.path';
    const path = `${this.#path}/diffstat/${encodeURIComponent(commit)}?pagelen=${PAGE_LENGTH}&fields=${fields}`;
    const { items } = await readList(this.#client, path, changedFileSchema, {
      pages: Number.POSITIVE_INFINITY,
    });
    // A missing side becomes an empty list, which `flat` drops, and the set folds equal paths. An
    // edit of `a.txt` gives it once, and a rename from `a.txt` to `b.txt` gives both.
    return items.flatMap((file) => [...new Set([file.old?.path ?? [], file.new?.path ?? []].flat())]);
  }

  /** No merge queue of a team's own was ever made for Bitbucket. */
  async teamQueueLeftovers(): Promise<{ readonly files: readonly string[] }> {
    return { files: [] };
  }

  async branchChecks(): Promise<{ readonly sha: string; readonly checks: ForgeChecks }> {
    const branch = await this.defaultBranch();
    // The commit is settled first and the checks are asked for that id, so the two belong together
    // even if the branch moves in between.
    const sha = await this.branchHead(branch);
    return { sha, checks: await this.checks({ branch, headSha: sha }) };
  }

  /** Bitbucket takes no pictures or recordings from an app. */
  async storyDestination(): Promise<StoryDestination> {
    const visibility = (await this.#project()).is_private ? 'private' : 'public';
    return { host: this.host, fullName: this.#fullName, format: this.kind, visibility, media: 'card-only' };
  }

  /**
   * Writes a new comment, or replaces the text of the one that `commentId` names.
   */
  async writeComment(number: number, body: string, commentId?: number): Promise<void> {
    const comments = `${this.#pullPath({ number })}/comments`;
    const target =
      commentId === undefined
        ? { method: 'POST', path: comments }
        : { method: 'PUT', path: `${comments}/${commentId}` };
    await this.#answers.writing(() => this.#client.json({ ...target, body: { content: { raw: body } } }));
  }

  listProjects(): Promise<ProjectListing> {
    return this.#projects.list();
  }

  findProject(fullName: string): Promise<ForgeProject | null> {
    return this.#projects.find(fullName);
  }

  #project() {
    return this.#client.read({ path: this.#path }, projectSchema);
  }

  /** How the pull request stands, after something was done to it where that is asked. */
  async #pull(
    change: Pick<ForgeChange, 'number'>,
    asked: Partial<ForgeRequest> = {},
  ): Promise<BitbucketPull> {
    // `asked` is spread last so that a caller can replace the path as well, as `close` does to
    // reach the decline address. The answer is still checked against the number.
    const pull = await this.#client.pullRequest({ path: this.#pullPath(change), ...asked });
    this.#answers.requireAbout(change, pull.id);
    return pull;
  }

  /** Changes fields of a pull request, and has its answer say that they are. */
  #write(
    change: ForgeChange,
    body: Readonly<Record<string, unknown>>,
    isDone?: (pull: BitbucketPull) => boolean,
    sending?: () => void,
  ): Promise<void> {
    // Without `sending` the key is left out, not set to undefined.
    const request = { method: 'PUT', body, ...(sending && { beforeSend: sending }) };
    return this.#answers.changing(change, () => this.#pull(change, request), isDone);
  }

  async #changeOf(pull: BitbucketPull): Promise<ForgeChange> {
    return changeOf(pull, await this.#client.headOf(this.#path, pull.source));
  }

  async #readinessOf(number: number): Promise<ForgeReadiness> {
    const path = `${this.#pullPath({ number })}/mergeability/checks`;
    const checks = await unlessNotFound(readList(this.#client, path, mergeCheckSchema));
    // The list can hold other checks too, and their status says nothing about conflicts. If the
    // list isn't found, has no such check or gives it an unknown status, the result is
    // `computing`.
    const ofGit = checks?.items.find((check) => Object.values(check).includes(GIT_CHECK));
    return READINESS[ofGit?.status ?? ''] ?? 'computing';
  }

  #pullPath(change: Pick<ForgeChange, 'number'>): string {
    return `${this.#path}/pullrequests/${this.#answers.numberOf(change)}`;
  }

  /** Changes come from the project's own branches, or all from the person's fork. */
  #isFromHere({ source, destination }: BitbucketPull): boolean {
    // The project's own name is taken from the answer and not from `#fullName`, which can be
    // spelled in another case than Bitbucket's. If neither name is known, nothing matches, so two
    // missing names never count as equal.
    const home = this.location.source?.fullName ?? destination.repository?.full_name;
    return home !== undefined && source.repository?.full_name === home;
  }
}
