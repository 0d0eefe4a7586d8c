import { type HostedPull as AnyPull, HostedRepository, type MergeMethod } from '../hosts/hostedRepository.ts';
import type { HostedRun } from './hostedRuns.ts';

export type HostedPull = AnyPull<HostedProject>;

/** A check run as an app reports it; without a conclusion it still runs. */
export interface HostedCheck {
  readonly name: string;
  readonly conclusion?: 'success' | 'failure' | 'neutral' | 'cancelled' | 'skipped' | 'timed_out';
  readonly summary?: string;
}

export interface HostedStatus {
  readonly context: string;
  readonly state: 'success' | 'failure' | 'error' | 'pending';
  readonly description?: string;
}

export interface MergeOrder {
  /** The head that the change must still have. */
  readonly sha?: string | undefined;
  readonly method: MergeMethod;
  readonly title?: string | undefined;
  readonly message?: string | undefined;
  readonly bypassesRules?: boolean | undefined;
}

/** A project on the stand-in of GitHub. */
export class HostedProject extends HostedRepository<HostedProject> {
  /** Runs of its workflows, the newest first. */
  readonly runs: HostedRun[] = [];
  readonly checks = new Map<string, HostedCheck[]>();
  readonly statuses = new Map<string, HostedStatus[]>();
  /** Checks without which nothing is merged. */
  requiredChecks: readonly string[] = [];
  mergeMethods: readonly MergeMethod[] = ['merge', 'squash', 'rebase'];
  /** Merges go through a queue, which takes them in only when `runQueue` is called. */
  hasQueue = false;
  /** What its owner pays for. A private project has no rules on the free plan. */
  plan: 'free' | 'team' = 'free';
  /** Rules of the default branch, as GitHub tells them; `bypass` is who may skip their set. */
  rules: readonly Readonly<Record<string, unknown>>[] = [];

  /** Reports a check on a version anew. */
  check(sha: string, check: HostedCheck): void {
    this.checks.set(sha, [...(this.checks.get(sha) ?? []).filter(({ name }) => name !== check.name), check]);
  }

  status(sha: string, status: HostedStatus): void {
    const others = (this.statuses.get(sha) ?? []).filter(({ context }) => context !== status.context);
    this.statuses.set(sha, [...others, status]);
  }

  /** Whether it would merge now, in GitHub's words. */
  mergeableState(pull: HostedPull): 'clean' | 'dirty' | 'blocked' | 'draft' | 'unstable' {
    if (!this.mergesCleanly(pull)) return 'dirty';
    if (pull.draft) return 'draft';
    if (this.#missingCheck(pull) !== undefined) return 'blocked';
    const ended = this.checks.get(pull.headSha) ?? [];
    return ended.every(({ conclusion }) => conclusion === 'success') ? 'clean' : 'unstable';
  }

  /** Merges a change and answers its merge commit, or says why it can't. */
  merge(pull: HostedPull, order: MergeOrder): { readonly sha: string } | { readonly refusal: string } {
    this.refresh(pull);
    if (order.sha !== undefined && order.sha !== pull.headSha) {
      return { refusal: 'Head branch was modified. Review and try the merge again.' };
    }
    const missing = order.bypassesRules ? undefined : this.#missingCheck(pull);
    if (missing !== undefined) return { refusal: `Required status check "${missing}" is expected.` };
    const title = order.title ?? `${pull.title} (#${pull.number})`;
    const sha = this.putIn(pull, order.method, order.message ? `${title}\n\n${order.message}` : title);
    return sha === undefined ? { refusal: 'Merge conflict: the pull request could not be merged.' } : { sha };
  }

  /** The merge queue takes in what it holds. */
  runQueue(): void {
    for (const pull of this.pulls.filter(({ queued }) => queued)) {
      this.merge(pull, { method: 'squash' });
      delete pull.queued;
    }
  }

  #missingCheck({ headSha }: HostedPull): string | undefined {
    const passed = [
      ...(this.checks.get(headSha) ?? []).filter(({ conclusion }) => conclusion === 'success'),
      ...(this.statuses.get(headSha) ?? [])
        .filter(({ state }) => state === 'success')
        .map(({ context }) => ({ name: context })),
    ].map(({ name }) => name);
    return this.requiredChecks.find((name) => !passed.includes(name));
  }
}
