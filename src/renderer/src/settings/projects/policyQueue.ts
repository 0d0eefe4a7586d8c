import type { RepoPatch, RepoView } from '../../../../shared/records/repo.ts';

/** Choices that follow each other this quickly are sent as one. */
export const POLICY_BATCH_MS = 500;

export interface PolicyQueueOptions {
  readonly configure: (repoId: string, patch: RepoPatch) => Promise<RepoView>;
  /** Told each time that what `shown` answers may be another. */
  readonly changed: () => void;
  readonly saved: (repo: RepoView) => void;
  readonly refused: (repoId: string, error: unknown) => void;
}

/** Shows a choice of a repository's at once, and sends the choices that follow each other together. */
export class PolicyQueue {
  readonly #options: PolicyQueueOptions;
  readonly #waiting = new Map<
    string,
    { readonly patch: RepoPatch; readonly timer: ReturnType<typeof setTimeout> }
  >();
  /** On their way, and shown until their answer is. */
  readonly #sent = new Map<string, RepoPatch>();

  constructor(options: PolicyQueueOptions) {
    this.#options = options;
  }

  choose(repoId: string, patch: RepoPatch): void {
    const before = this.#waiting.get(repoId);
    clearTimeout(before?.timer);
    const timer = setTimeout(() => void this.#send(repoId), POLICY_BATCH_MS);
    this.#waiting.set(repoId, { patch: { ...before?.patch, ...patch }, timer });
    this.#options.changed();
  }

  /** The repository as the person has chosen it, whether that is saved yet or not. */
  shown(repo: RepoView): RepoView {
    const { requireChecks, ...chosen } = { ...this.#sent.get(repo.id), ...this.#waiting.get(repo.id)?.patch };
    const { noChecks = { at: Date.now() }, ...checked } = repo;
    const isOff = requireChecks === undefined ? repo.noChecks !== undefined : !requireChecks;
    const { delivery = repo.delivery, autonomy = repo.autonomy, rigor = repo.rigor } = chosen;
    const { costLimit = repo.costLimit, disclosure = repo.disclosure, batchGap = repo.batchGap } = chosen;
    const { disclosure: _saved, batchGap: _gap, ...others } = checked;
    return {
      ...others,
      ...{ delivery, autonomy, rigor, costLimit },
      ...(isOff && { noChecks }),
      ...(disclosure != null && { disclosure }),
      ...(batchGap != null && { batchGap }),
    };
  }

  /** Sends everything that waits, one after another. Whoever leaves hears of no refusal any more. */
  async leave(): Promise<void> {
    for (const repoId of [...this.#waiting.keys()]) await this.#send(repoId);
  }

  async #send(repoId: string): Promise<void> {
    const waiting = this.#waiting.get(repoId);
    if (waiting === undefined) return;
    clearTimeout(waiting.timer);
    this.#waiting.delete(repoId);
    this.#sent.set(repoId, waiting.patch);
    try {
      this.#options.saved(await this.#options.configure(repoId, waiting.patch));
    } catch (error) {
      this.#options.refused(repoId, error);
    } finally {
      if (this.#sent.get(repoId) === waiting.patch) this.#sent.delete(repoId);
      this.#options.changed();
    }
  }
}
