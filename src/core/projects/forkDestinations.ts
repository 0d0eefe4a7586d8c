import { errorWords } from '../../shared/common/errorWords.ts';
import { forkAddress } from '../../shared/forge/contributions.ts';
import { hostOfAddress } from '../../shared/forge/forgeOf.ts';
import {
  projectsForkElsewhere,
  projectsForkNone,
  projectsForkNotLed,
  projectsForkToOriginal,
  projectsForkToOwn,
} from '../../shared/i18n/messages.ts';
import type { ZwEvent } from '../../shared/records/event.ts';
import type {
  ContributionProject,
  ContributionRoute,
  RepoPatch,
  RepoView,
} from '../../shared/records/repo.ts';
import { repoConfiguredEvent } from '../../shared/records/taskPolicies.ts';
import { QueuesOfOne } from '../common/queueOfOne.ts';
import type { Forge } from '../forge/forge.ts';
import { setManagedOriginPush } from '../git/managedPush.ts';
import type { RepoStore } from '../storage/repoStore.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { isInPlace } from '../tasks/workInPlace.ts';
import { moveOrigin } from './originMove.ts';
import type { BeforeDelivery } from './repoRegistry.ts';

export interface ForkDestinationsOptions {
  readonly repos: Pick<RepoStore, 'get' | 'list' | 'update'>;
  readonly tasks: Pick<TaskService, 'get' | 'listLive' | 'onChange' | 'placement'>;
  readonly forgeFor: (repo: RepoView) => Pick<Forge, 'contributions'> | undefined;
  readonly beforeDelivery: BeforeDelivery;
  readonly worktreesDir: string;
  readonly emit: (event: ZwEvent) => void;
  /** The app stops, and its records close. */
  readonly signal: AbortSignal;
}

/**
 * Where finished work on the captain's own fork goes: into the fork, or to the project that it was made from. The
 * repository's origin is the project that takes the work, and its pushes go to the fork either way. A change waits until
 * no task has a working copy, since each finishes where it began.
 */
export class ForkDestinations {
  readonly #options: ForkDestinationsOptions;
  readonly #queues = new QueuesOfOne<string>();
  readonly #waiting = new Set<string>();

  constructor(options: ForkDestinationsOptions) {
    this.#options = options;
  }

  /** Carries out what waits, now and whenever tasks end. */
  watch(): void {
    const { repos, tasks } = this.#options;
    for (const { id, contribution } of repos.list()) if (contribution?.next) this.#waiting.add(id);
    const look = () => {
      for (const id of this.#waiting) if (!this.#isUnderWay(id)) void this.#goOn(id);
    };
    tasks.onChange(look);
    look();
  }

  /** Takes the captain's choice, and carries it out at once where no task is under way. */
  choose(id: string, to: NonNullable<RepoPatch['contributeTo']>): Promise<void> {
    const { repos, emit } = this.#options;
    return this.#queues.run(id, async () => {
      const asked = repos.get(id);
      if (!asked?.contribution?.fork) throw new Error(projectsForkNone());
      const isThere = (asked.contribution.destination === 'upstream') === (to === 'upstream');
      const next = isThere
        ? undefined
        : to === 'fork'
          ? asked.contribution.fork
          : await this.#originalOf(asked);
      const repo = repos.get(id);
      if (!repo?.contribution || repo.origin !== asked.origin) throw new Error(projectsForkNone());
      const contribution = { ...withoutNext(repo.contribution), ...(next && { next }) };
      emit(repoConfiguredEvent(repos.update(id, { contribution })));
      if (next) this.#waiting.add(id);
      await this.#carryOut(id);
    });
  }

  async #goOn(id: string): Promise<void> {
    const { repos, emit, signal } = this.#options;
    this.#waiting.delete(id);
    try {
      await this.#queues.run(id, () => this.#carryOut(id));
      if (!signal.aborted && repos.get(id)?.contribution?.next) this.#waiting.add(id);
    } catch (error) {
      if (signal.aborted) return;
      const text = projectsForkNotLed({ name: repos.get(id)?.name ?? id, reason: errorWords(error) });
      emit({ type: 'steerwright_note', text });
    }
  }

  async #carryOut(id: string): Promise<void> {
    const { repos, signal } = this.#options;
    const repo = signal.aborted ? undefined : repos.get(id);
    const { next, fork } = repo?.contribution ?? {};
    if (!repo?.origin || !next || !fork) {
      this.#waiting.delete(id);
      return;
    }
    if (this.#isUnderWay(id)) return;
    this.#waiting.delete(id);
    try {
      await this.#lead(repo, repo.origin, { next, fork });
    } catch (error) {
      const route = signal.aborted ? undefined : repos.get(id)?.contribution;
      // Whoever chose hears of it and chooses again.
      if (route) repos.update(id, { contribution: withoutNext(route) });
      throw error;
    }
  }

  /** Gives the repository the origin that takes its work. The record comes last: what it says is done. */
  async #lead(repo: RepoView, address: string, { next, fork }: Led): Promise<void> {
    const { repos, beforeDelivery, worktreesDir, emit, signal } = this.#options;
    const { id, path } = repo;
    const isOwn = next.id === fork.id;
    // Somebody else's project takes contributions one by one.
    const delivery = repo.delivery === 'queue-pr' && !isOwn ? 'direct-pr' : repo.delivery;
    await beforeDelivery(repo, { delivery, isMoved: true });
    const origin = forkAddress(next, address);
    try {
      await moveOrigin(path, origin, worktreesDir);
      if (!isOwn) await setManagedOriginPush(path, forkAddress(fork, origin));
    } catch (error) {
      // Half of it would send pushes to somebody else's project.
      await moveOrigin(path, address, worktreesDir);
      if (isOwn) await setManagedOriginPush(path, forkAddress(fork, address));
      throw error;
    }
    const now = signal.aborted ? undefined : repos.get(id);
    if (!now) return;
    if (now.origin !== address) {
      // The captain gave it another address meanwhile, and that one holds.
      if (now.origin) await moveOrigin(path, now.origin, worktreesDir);
      return;
    }
    const destination = isOwn ? null : 'upstream';
    const contribution = { project: next, fork, destination, creationAttempted: false } as const;
    emit(repoConfiguredEvent(repos.update(id, { origin, delivery, contribution })));
    const words = { name: repo.name, project: next.fullName };
    emit({
      type: 'steerwright_note',
      text: isOwn ? projectsForkToOwn(words) : projectsForkToOriginal(words),
    });
  }

  async #originalOf(repo: RepoView): Promise<ContributionProject> {
    const inspected = await this.#options.forgeFor(repo)?.contributions?.inspect();
    if (!inspected?.parent) throw new Error(projectsForkNone());
    const { project, parent } = inspected;
    refuseElsewhere(project, parent);
    return parent;
  }

  /** Whether a task works on the repository, or still has a working copy of it. */
  #isUnderWay(id: string): boolean {
    const { tasks } = this.#options;
    return (
      tasks
        .listLive()
        .some(
          (task) => task.repoId === id && (task.status === 'active' || task.workspaceState === 'present'),
        ) ||
      tasks.placement.closedWithWorkspace().some((taskId) => {
        const task = tasks.get(taskId);
        return task?.repoId === id && !isInPlace(task);
      })
    );
  }
}

/** A parent on another host would send the sign-in there. */
export function refuseElsewhere(project: ContributionProject, parent: ContributionProject): void {
  if (hostOfAddress(parent.origin) === hostOfAddress(project.origin)) return;
  throw new Error(projectsForkElsewhere({ project: project.fullName, parent: parent.origin }));
}

interface Led {
  readonly next: ContributionProject;
  readonly fork: ContributionProject;
}

function withoutNext({ next: _next, ...route }: ContributionRoute): ContributionRoute {
  return route;
}
