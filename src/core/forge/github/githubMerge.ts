import { z } from 'zod';
import type { MergeWay } from '../../../shared/forge/forgeKinds.ts';
import {
  ForgeAllowanceSpent,
  ForgeBaseMoved,
  ForgeError,
  ForgeMergeUnconfirmed,
  isTransientForgeFailure,
} from '../failures.ts';
import type { PutInResult } from '../forge.ts';
import { type ForgeAnswer, jsonOf } from '../forgeClient.ts';
import { acceptMerge, type MergeOrder, sendMerge } from '../sendMerge.ts';
import type { GitHubClient } from './githubClient.ts';
import { pullSchema } from './githubRecords.ts';

type Headers = Readonly<Record<string, string>>;

/** The version of the API that has background merges. */
const MERGE_HEADERS: Headers = { 'X-GitHub-Api-Version': '2026-03-10' };
/** How long to wait before each look at a merge; after the last one it counts as unfinished. */
const LOOKS_AFTER_MS = [1_000, 2_000, 3_000, 5_000, 8_000, 13_000, 20_000, 30_000, 30_000];
/** How GitHub says that a branch takes merges only through its queue. */
const QUEUE_ONLY = /merge queue|direct merges|merge_method|merge method|commit_title|commit_message/i;

const mergeSchema = z.object({
  status: z.enum(['pending', 'merged', 'enqueued', 'failed']),
  details: z.object({
    message: z.string(),
    uuid: z.string().optional(),
    sha: z.string().optional(),
    expected_head_sha: z.string().optional(),
  }),
});
type Merge = z.infer<typeof mergeSchema>;

const oldMergeSchema = z.object({ merged: z.literal(true), sha: z.string() });
const oldRefusalSchema = z.object({ message: z.string() });

interface Order {
  readonly sha: string;
  readonly merge_method?: MergeWay;
  readonly commit_title?: string;
  readonly commit_message?: string;
  readonly merge_action?: 'merge_queue' | 'direct_merge';
  readonly bypass_rules?: boolean;
}

/** Merges at GitHub. Each request leaves once; a merge that may have begun is only read back. */
export class GitHubMerges {
  readonly #client: GitHubClient;
  /** The project's path in the API. */
  readonly #path: string;
  readonly #sleep: (ms: number) => Promise<unknown>;

  constructor(client: GitHubClient, path: string, sleep: (ms: number) => Promise<unknown>) {
    this.#client = client;
    this.#path = path;
    this.#sleep = sleep;
  }

  /** The rules of the branch hold the merge, unless it goes past them. */
  async merge(order: MergeOrder, bypassesRules = false): Promise<PutInResult> {
    const { change, head, way } = order;
    const direct: Order = {
      sha: head,
      merge_method: way,
      commit_title: change.title,
      commit_message: change.squashMessage ?? '',
    };
    const path = `${this.#path}/pulls/${change.number}/merge-async`;
    if (bypassesRules) {
      const answer = await this.#send(path, order, {
        ...direct,
        merge_action: 'direct_merge',
        bypass_rules: true,
      });
      return this.#outcome(path, order, answer);
    }
    const answer = await this.#send(path, order, direct);
    if (!takesBackgroundMerges(answer)) return this.#mergeAtOnce(order, direct);
    if (!isQueueOnly(answer)) return this.#outcome(path, order, answer);
    // By naming the queue, this request can enter it or be refused, and never merges another way.
    const queued = await this.#send(path, order, { sha: head, merge_action: 'merge_queue' });
    return this.#outcome(path, order, queued);
  }

  /** Whether GitHub refused a merge that it had taken. */
  async refused(number: number, mergeTask: string): Promise<boolean> {
    const [ofNumber, uuid = ''] = mergeTask.split('/');
    if (ofNumber !== String(number)) return false;
    const path = `${this.#path}/pulls/${number}/merge-async/${encodeURIComponent(uuid)}`;
    const { status } = await this.#client.read({ path, headers: MERGE_HEADERS }, mergeSchema);
    return status === 'failed';
  }

  #send(path: string, order: MergeOrder, body: Order, headers = MERGE_HEADERS): Promise<ForgeAnswer> {
    return sendMerge(this.#client, { method: 'PUT', path, body, headers }, order.lastCheck, (cause) =>
      unconfirmed(order, undefined, cause),
    );
  }

  async #outcome(path: string, order: MergeOrder, answer: ForgeAnswer): Promise<PutInResult> {
    const merge = mergeIn(answer);
    if (merge === undefined) {
      this.#accept(path, order, answer);
      throw unconfirmed(order);
    }
    const { uuid, expected_head_sha: head } = merge.details;
    if (answer.status === 200 && merge.status === 'merged') return this.#mergedBefore(order, merge);
    if (merge.status !== 'pending') return settled(order, merge);
    // Another merge of the change is under way: that of the approved version is as good as this one.
    if (head !== undefined && head !== order.head) {
      throw new ForgeError(
        'refused',
        `GitHub did not merge #${order.change.number}: it merges another version`,
      );
    }
    if (uuid === undefined) throw unconfirmed(order);
    return this.#awaited(`${path}/${encodeURIComponent(uuid)}`, order, uuid);
  }

  /** It was merged before it was asked for: perhaps another version than the approved one. */
  async #mergedBefore(order: MergeOrder, merge: Merge): Promise<PutInResult> {
    const path = `${this.#path}/pulls/${order.change.number}`;
    const { head } = await this.#client.read({ path }, pullSchema);
    return { ...settled(order, merge), ...(head.sha !== order.head && { mergedHead: head.sha }) };
  }

  async #awaited(path: string, order: MergeOrder, uuid: string): Promise<PutInResult> {
    let cause: unknown;
    for (const wait of LOOKS_AFTER_MS) {
      await this.#sleep(wait);
      const merge = await this.#client.read({ path, headers: MERGE_HEADERS }, mergeSchema).catch((error) => {
        cause = error;
      });
      if (merge && merge.status !== 'pending') return settled(order, merge);
      // Asking again soon helps only where the host could not be reached.
      if (cause instanceof ForgeAllowanceSpent || (cause && !isTransientForgeFailure(cause))) break;
    }
    throw unconfirmed(order, uuid, cause);
  }

  /** GitHub's older merge, which an Enterprise Server without background merges still has. */
  async #mergeAtOnce(order: MergeOrder, body: Order): Promise<PutInResult> {
    const path = `${this.#path}/pulls/${order.change.number}/merge`;
    const answer = await this.#send(path, order, body, {});
    if (answer.status === 200) {
      const merged = oldMergeSchema.safeParse(jsonOf(answer)).data;
      if (merged === undefined) throw unconfirmed(order);
      return { sha: merged.sha };
    }
    const words = oldRefusalSchema.safeParse(jsonOf(answer)).data?.message;
    if (words !== undefined && [405, 409].includes(answer.status)) throw refusal(order, words);
    this.#accept(path, order, answer);
    throw unconfirmed(order);
  }

  #accept(path: string, order: MergeOrder, answer: ForgeAnswer): void {
    acceptMerge(this.#client, { method: 'PUT', path }, answer, (cause) =>
      unconfirmed(order, undefined, cause),
    );
  }
}

/** A server that lacks the version answers 400 with nothing but "Bad Request"; one that lacks the route, 404. */
function takesBackgroundMerges(answer: ForgeAnswer): boolean {
  if (answer.status === 404) return false;
  return !(
    answer.status === 400 && oldRefusalSchema.safeParse(jsonOf(answer)).data?.message === 'Bad Request'
  );
}

function isQueueOnly(answer: ForgeAnswer): boolean {
  if (![400, 405, 422].includes(answer.status)) return false;
  return QUEUE_ONLY.test(answer.text);
}

function settled(order: MergeOrder, { status, details }: Merge): PutInResult {
  if (status === 'enqueued') return { queued: true };
  if (status === 'merged' && details.sha !== undefined) return { sha: details.sha };
  if (status === 'merged') throw unconfirmed(order);
  throw refusal(order, details.message);
}

function refusal({ change }: MergeOrder, words: string): ForgeError {
  const message = `GitHub did not merge #${change.number}: ${words}`;
  return words.startsWith('Base branch was modified')
    ? new ForgeBaseMoved(message)
    : new ForgeError('refused', message);
}

function unconfirmed({ change }: MergeOrder, uuid?: string, cause?: unknown): ForgeMergeUnconfirmed {
  return new ForgeMergeUnconfirmed(
    `GitHub was asked to merge #${change.number} and has not finished it`,
    uuid && `${change.number}/${uuid}`,
    { cause },
  );
}

function mergeIn(answer: ForgeAnswer): Merge | undefined {
  return mergeSchema.safeParse(jsonOf(answer)).data;
}
