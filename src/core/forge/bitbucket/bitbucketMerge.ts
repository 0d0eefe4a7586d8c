import { z } from 'zod';
import type { MergeWay, MergeWays } from '../../../shared/forge/forgeKinds.ts';
import { ForgeBaseMoved, type ForgeError, ForgeMergeUnconfirmed } from '../failures.ts';
import type { PutInResult } from '../forge.ts';
import { type ForgeAnswer, jsonOf } from '../forgeClient.ts';
import { acceptMerge, type MergeOrder, mergeMessage, requireHead, sendMerge } from '../sendMerge.ts';
import { beforeSending } from '../writeOutcome.ts';
import type { BitbucketClient } from './bitbucketClient.ts';
import { type BitbucketPull, pathOf, pullSchema } from './bitbucketRecords.ts';

/** What Bitbucket has for each way to merge. A project can allow none but those that leave no commit of the merge. */
const STRATEGIES: Readonly<Record<MergeWay, readonly [string, ...string[]]>> = {
  squash: ['squash', 'squash_fast_forward'],
  rebase: ['rebase_merge', 'rebase_fast_forward', 'fast_forward'],
  merge: ['merge_commit'],
};

const strategiesSchema = z.object({ merge_strategies: z.array(z.string()) });

const branchSchema = z.object({ target: z.object({ hash: z.string() }) });
const taskSchema = z.object({
  task_status: z.string(),
  queued_pullrequest: z.object({ status: z.string() }).nullish(),
  merge_result: pullSchema.nullish(),
});

/** Bitbucket's answers to a merge that it can't make, or that met a branch which moved meanwhile. */
const REFUSED = 400;
const MOVED = 409;
const TAKEN = 202;

/**
 * Merges at Bitbucket Cloud, whose merge names no version: it puts in what the branch holds when its merge runs. So the
 * branch is read right before, and the answer tells which version went in.
 */
export class BitbucketMerges {
  readonly #client: BitbucketClient;
  readonly #project: string;

  /** `project` is the project's path in the API. */
  constructor(client: BitbucketClient, project: string) {
    this.#client = client;
    this.#project = project;
  }

  async merge(order: MergeOrder): Promise<PutInResult> {
    const { change, way, lastCheck } = order;
    const label = `#${change.number}`;
    const allowed = await beforeSending(this.#allowedInto(change.base));
    // Where it allows none, Bitbucket says so itself.
    const strategy = STRATEGIES[way].find((one) => allowed.includes(one)) ?? STRATEGIES[way][0];
    const home = change.headRepo === undefined ? this.#project : pathOf(change.headRepo);
    requireHead(order, label, await beforeSending(branchHead(this.#client, home, change.branch)));
    const body = {
      type: 'pullrequest',
      message: mergeMessage(change),
      merge_strategy: strategy,
      close_source_branch: false,
    };
    const request = { method: 'POST', path: `${this.#pullPath(change.number)}/merge`, body };
    const unconfirmed = (cause?: unknown) => unconfirmedMerge(label, undefined, cause);
    const answer = await sendMerge(this.#client, request, lastCheck, unconfirmed);
    if (answer.status === MOVED) throw baseMoved(label);
    acceptMerge(this.#client, request, answer, unconfirmed);
    return answer.status === TAKEN
      ? this.#taken(order, answer)
      : this.#merged(order, pullSchema.safeParse(jsonOf(answer)).data);
  }

  /** The ways in which the branch takes changes. */
  async ways(branch: string): Promise<MergeWays> {
    const allowed = await this.#allowedInto(branch);
    const allows = (way: MergeWay) => STRATEGIES[way].some((strategy) => allowed.includes(strategy));
    return { squash: allows('squash'), rebase: allows('rebase'), merge: allows('merge') };
  }

  async #allowedInto(branch: string): Promise<readonly string[]> {
    const path = `${this.#project}/refs/branches/${encodeURIComponent(branch)}?fields=merge_strategies`;
    return (await this.#client.read({ path }, strategiesSchema)).merge_strategies;
  }

  /** Whether Bitbucket refused a merge that it had taken. */
  async refused(number: number, mergeTask: string): Promise<boolean> {
    const [, ofNumber, task] = /^(\d+)\/(.+)$/.exec(mergeTask) ?? [];
    if (ofNumber !== String(number) || task === undefined) return false;
    const request = { path: this.#taskPath(number, task) };
    const answer = await this.#client.send(request);
    if (answer.status === REFUSED || answer.status === MOVED) return true;
    this.#client.accept(request, answer);
    return false;
  }

  /** The merge runs later: in Bitbucket's own queue, or as a task that may not be over yet. */
  async #taken(order: MergeOrder, { headers }: ForgeAnswer): Promise<PutInResult> {
    const { number } = order.change;
    const label = `#${number}`;
    const task = headers
      .get('location')
      ?.replace(/[?#].*$/s, '')
      .split('/')
      .filter(Boolean)
      .at(-1);
    const reference = task && `${number}/${task}`;
    const reading = async <Answer>(read: Promise<Answer>) =>
      read.catch((cause: unknown) => {
        throw unconfirmedMerge(label, reference, cause);
      });
    const pull = await reading(this.#client.pullRequest({ path: this.#pullPath(number) }));
    if (pull.id === number && pull.queued) return { queued: true };
    if (pull.state === 'MERGED') return this.#merged(order, pull, reference);
    if (task === undefined) throw unconfirmedMerge(label);
    const request = { path: this.#taskPath(number, task) };
    const answer = await reading(this.#client.send(request));
    if (answer.status === MOVED) throw baseMoved(label);
    if (answer.status === REFUSED) this.#client.accept(request, answer);
    const state = taskSchema.safeParse(jsonOf(answer)).data;
    if (state?.queued_pullrequest?.status === 'QUEUED') return { queued: true };
    return this.#merged(order, state?.merge_result ?? undefined, reference);
  }

  async #merged(
    { change, head }: MergeOrder,
    pull: BitbucketPull | undefined,
    reference?: string,
  ): Promise<PutInResult> {
    const label = `#${change.number}`;
    const { merge_commit: merge, source } = pull ?? {};
    if (pull?.id !== change.number || pull.state !== 'MERGED' || !merge || !source?.commit) {
      throw unconfirmedMerge(label, reference);
    }
    try {
      const sha = await this.#client.wholeId(this.#project, merge.hash);
      return { sha, mergedHead: await this.#client.headOf(this.#project, source, head) };
    } catch (error) {
      throw unconfirmedMerge(label, reference, error);
    }
  }

  #pullPath(number: number): string {
    return `${this.#project}/pullrequests/${number}`;
  }

  #taskPath(number: number, task: string): string {
    return `${this.#pullPath(number)}/merge/task-status/${encodeURIComponent(task)}`;
  }
}

/** The version that a branch holds; `project` is its project's path in the API. */
export async function branchHead(client: BitbucketClient, project: string, branch: string): Promise<string> {
  const path = `${project}/refs/branches/${encodeURIComponent(branch)}?fields=target.hash`;
  return (await client.read({ path }, branchSchema)).target.hash;
}

function baseMoved(label: string): ForgeError {
  return new ForgeBaseMoved(`Bitbucket did not merge ${label}: a branch moved while it merged`);
}

function unconfirmedMerge(label: string, mergeTask?: string, cause?: unknown): ForgeMergeUnconfirmed {
  const words = `Bitbucket was asked to merge ${label} and has not said that it did`;
  return new ForgeMergeUnconfirmed(words, mergeTask, { cause });
}
