import { git } from '../gitRepos.ts';
import { type HostedPull, HostedRepository } from '../hosts/hostedRepository.ts';

export type HostedRequest = HostedPull<HostedProject>;

export interface HostedJob {
  readonly id: number;
  readonly name: string;
  /** In GitLab's words, such as "failed" or "manual". */
  status: string;
  readonly mayFail?: boolean;
  readonly log?: string;
  readonly archive?: Buffer;
}

export interface HostedPipeline {
  readonly id: number;
  readonly sha: string;
  readonly ref: string;
  readonly source: string;
  status: string;
  readonly jobs: readonly HostedJob[];
  /** The version whose merge it tries: its own commit is what that would make. */
  readonly triesMergeOf?: string;
}

export interface HostedRelease {
  readonly tag: string;
  readonly links: { readonly name: string; readonly url: string }[];
}

export interface MergeOrder {
  readonly sha?: string | undefined;
  readonly squash?: boolean | undefined;
  readonly squashMessage?: string | undefined;
}

interface MergedCommits {
  readonly merge: string | null;
  readonly squash: string | null;
}

/** A project on the stand-in of GitLab. */
export class HostedProject extends HostedRepository<HostedProject> {
  /** The newest first. */
  readonly pipelines: HostedPipeline[] = [];
  readonly releases: HostedRelease[] = [];
  readonly packages = new Map<string, Buffer>();
  readonly uploads = new Map<string, Buffer>();
  squashOption: 'default_off' | 'default_on' | 'always' | 'never' = 'default_off';
  /** Whether a merge has a commit of its own, or only moves the branch on. */
  mergeMethod: 'merge' | 'ff' = 'merge';
  /** Nothing is merged unless its pipeline succeeded. */
  needsPipeline = false;
  visibility: 'public' | 'internal' | 'private' = this.isPrivate ? 'private' : 'public';
  guardsUploads = true;
  readonly #merged = new Map<HostedRequest, MergedCommits>();

  /** How GitLab tells what a merge made. */
  mergedCommits(request: HostedRequest): MergedCommits {
    return this.#merged.get(request) ?? { merge: null, squash: null };
  }

  /** The pipeline that the merge request is judged by. */
  headPipeline({ headSha, from }: HostedRequest): HostedPipeline | undefined {
    const ofHead = [...new Set([this, from])]
      .flatMap((project) => project.pipelines)
      .filter(({ sha, triesMergeOf }) => sha === headSha || triesMergeOf === headSha);
    return ofHead.find(({ source }) => source === 'merge_request_event') ?? ofHead[0];
  }

  /** Whether it would merge now, in GitLab's words. */
  mergeStatus(request: HostedRequest): string {
    if (request.state === 'closed') return 'not_open';
    if (request.draft) return 'draft_status';
    if (!this.mergesCleanly(request)) return 'conflict';
    if (this.mergeMethod === 'ff' && !this.isUpToDate(request)) return 'need_rebase';
    if (this.needsPipeline && this.headPipeline(request)?.status !== 'success') return 'ci_must_pass';
    return 'mergeable';
  }

  /** Merges what the branch holds, or says with which status and words it doesn't. */
  merge(
    request: HostedRequest,
    order: MergeOrder,
  ): { readonly status: number; readonly words: string } | null {
    this.refresh(request);
    if (request.state === 'closed' || request.draft) return { status: 405, words: '405 Method Not Allowed' };
    if (order.sha !== undefined && order.sha !== request.headSha) {
      const words = `SHA does not match HEAD of source branch: ${request.headSha}`;
      return { status: 409, words };
    }
    if (this.mergeStatus(request) !== 'mergeable') return { status: 422, words: 'Branch cannot be merged' };
    const squashes =
      this.squashOption !== 'never' &&
      (this.squashOption === 'always' || (order.squash ?? this.squashOption === 'default_on'));
    const onto = this.tip(request.base) ?? '';
    const words = `Merge branch '${request.branch}' into '${request.base}'`;
    const squash = squashes
      ? (this.putIn(request, 'squash', order.squashMessage ?? request.title) ?? null)
      : null;
    if (this.mergeMethod === 'ff') {
      if (squash === null) this.settle(request, request.headSha);
      this.#merged.set(request, { merge: null, squash });
      return null;
    }
    if (squash === null) {
      this.#merged.set(request, { merge: this.putIn(request, 'merge', words) ?? null, squash });
      return null;
    }
    const as = ['-c', 'user.name=GitLab', '-c', 'user.email=noreply@gitlab.test'];
    const parents = ['-p', onto, '-p', squash];
    const merge = git(this.dir, ...as, 'commit-tree', `${squash}^{tree}`, ...parents, '-m', words);
    this.settle(request, merge);
    this.#merged.set(request, { merge, squash });
    return null;
  }
}
