import { hostTakesBatches } from '../../../shared/records/batch.ts';
import type { RepoView } from '../../../shared/records/repo.ts';
import type { HostCards } from '../../cards/hostCards.ts';
import { ForgeError, isTransientForgeFailure } from '../../forge/failures.ts';
import { teamQueueLeftWake } from '../../wakes/projects.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';

export interface TeamQueueLeftHost extends Pick<SettleServiceHost, 'forgeOf' | 'notify'> {
  readonly projects: () => readonly RepoView[];
  readonly hostCards: Pick<HostCards, 'withdrawHostCard'>;
}

export const QUEUE_SETUP_WITHDRAWN =
  'Batched pull requests need no queue workflow in the project now: choose them in Settings, under Projects.';

/** The card that an earlier version raised while batches waited for a workflow in the project. */
export function queueSetupCardId(repoId: string): string {
  return `card-queue-setup-${repoId}`;
}

/** Clears up what the merge queue of earlier versions left: its card, and word of its files in the project. */
export class TeamQueueLeft {
  readonly #host: TeamQueueLeftHost;
  /** The projects that were looked at since the app began. */
  readonly #seen = new Set<string>();

  constructor(host: TeamQueueLeftHost) {
    this.#host = host;
  }

  /** A clock pass: looks at each project once in a run of the app. */
  async pass(): Promise<void> {
    for (const repo of this.#host.projects()) {
      if (this.#seen.has(repo.id)) continue;
      this.#seen.add(repo.id);
      await this.#look(repo);
    }
  }

  async #look(repo: RepoView): Promise<void> {
    const { forgeOf, hostCards, notify } = this.#host;
    if (!hostTakesBatches({ forgeKind: repo.host?.kind ?? null })) return;
    hostCards.withdrawHostCard(queueSetupCardId(repo.id), QUEUE_SETUP_WITHDRAWN);
    try {
      const { files = [] } = (await forgeOf(repo)?.teamQueueLeftovers()) ?? {};
      if (files.length > 0) notify(teamQueueLeftWake(repo, files));
    } catch (error) {
      if (!(error instanceof ForgeError)) {
        console.error(`[settle] The files of ${repo.name}'s old merge queue could not be looked for:`, error);
      }
      // Without a sign-in nothing is known, and nothing depends on it.
      if (isTransientForgeFailure(error)) this.#seen.delete(repo.id);
    }
  }
}
