import { createHash } from 'node:crypto';
import { type HostedPull as AnyPull, HostedRepository, type MergeMethod } from '../hosts/hostedRepository.ts';

export type HostedPull = AnyPull<HostedProject>;

/** What a build server told Bitbucket of a commit. */
export interface HostedBuild {
  readonly key: string;
  readonly name?: string;
  readonly state: 'SUCCESSFUL' | 'FAILED' | 'INPROGRESS' | 'STOPPED' | 'CANCELLED';
}

/** A project on either stand-in of Bitbucket. */
export class HostedProject extends HostedRepository<HostedProject> {
  readonly builds = new Map<string, HostedBuild[]>();
  /** Its pipelines, the newest first; without a result they still run. */
  readonly pipelines: { readonly number: number; result?: 'SUCCESSFUL' | 'FAILED' | 'STOPPED' }[] = [];
  readonly downloads = new Map<string, Buffer>();
  /** By the number of their pull request. */
  readonly reviewers = new Map<number, readonly string[]>();
  /** The merges that it allows, by Bitbucket's names. */
  strategies: readonly string[] = ['merge_commit', 'squash', 'no-ff'];
  /** Merges go through Bitbucket's queue. */
  hasQueue = false;
  readonly #versions = new Map<HostedPull, { readonly of: string; readonly version: number }>();

  get uuid(): string {
    return uuidOf(`project ${this.id}`);
  }

  /** Counts the changes of a pull request, pushes among them. */
  versionOf(pull: HostedPull): number {
    const { headSha, title, body, base, draft, state } = this.refresh(pull);
    const of = JSON.stringify([headSha, title, body, base, draft, state]);
    const known = this.#versions.get(pull);
    if (known?.of === of) return known.version;
    const version = known ? known.version + 1 : 0;
    this.#versions.set(pull, { of, version });
    return version;
  }

  /** Merges what the branch holds, or says why not. */
  merge(pull: HostedPull, strategy: string, method: MergeMethod, words: string): string | undefined {
    this.refresh(pull);
    if (pull.state === 'closed') return 'This pull request is already closed.';
    if (!this.strategies.includes(strategy)) return `The merge strategy ${strategy} is not enabled.`;
    if (!this.mergesCleanly(pull)) return 'You can’t merge until you resolve all merge conflicts.';
    this.putIn(pull, method, words);
    return undefined;
  }
}

/** In Bitbucket's form, and the same for the same words. */
export function uuidOf(words: string): string {
  const digits = createHash('sha256').update(words).digest('hex');
  return `{${digits.slice(0, 8)}-${digits.slice(8, 12)}-4${digits.slice(13, 16)}-a${digits.slice(17, 20)}-${digits.slice(20, 32)}}`;
}
