import type { Card } from '../../shared/cards/card.ts';
import { errorWords } from '../../shared/common/errorWords.ts';
import { formatList } from '../../shared/i18n/language.ts';
import {
  projectsGone,
  projectsLeftBehind,
  projectsScratchTakesNone,
  projectsStillHasTasks,
} from '../../shared/i18n/messages.ts';
import type { ZwEvent } from '../../shared/records/event.ts';
import type { RepoMoveResult, RepoMoveTarget, RepoSetupSpec, RepoView } from '../../shared/records/repo.ts';
import { titleAndKey } from '../../shared/records/task.ts';
import { repoConfiguredEvent } from '../../shared/records/taskPolicies.ts';
import { currentActor } from '../actor.ts';
import type { HostCard } from '../cards/hostCard.ts';
import { clearManagedOriginPush } from '../git/managedPush.ts';
import { projectIdOfRepo, projectKeyFrom, SCRATCH_PROJECT } from '../storage/projectKey.ts';
import type { RepoStore } from '../storage/repoStore.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { TypedWake } from '../wakes/wake.ts';
import { type MovePresses, moveActions, moveCard, moveOfCard, type ProposedMove } from './moveCard.ts';
import type { RepoRegistry } from './repoRegistry.ts';
import { isRepository } from './repositories.ts';

export interface ProjectChangesOptions {
  readonly registry: RepoRegistry;
  readonly repos: Pick<RepoStore, 'update'>;
  readonly tasks: Pick<TaskService, 'atomic' | 'listLive' | 'moves' | 'projects'>;
  readonly emit: (event: ZwEvent) => void;
  readonly raiseCard: (card: HostCard) => void;
  /** Queues a wake for the steerwright. */
  readonly tell: (wake: TypedWake) => void;
}

/** What came of a change that the steerwright asked for, in words for it. */
export interface ProjectChangeAnswer {
  readonly text: string;
  readonly cardId?: string;
}

/** How many open tasks a refusal names. */
const TASKS_NAMED = 5;

/** What reaches beyond one repository: moves between projects, removals, and the changes that the steerwright asks for. */
export class ProjectChanges {
  readonly #options: ProjectChangesOptions;

  constructor(options: ProjectChangesOptions) {
    this.#options = options;
  }

  /** Moves repositories into a project, or each into one of its own. Their open tasks go along, with new keys. */
  move(target: RepoMoveTarget): RepoMoveResult {
    const { registry, repos, tasks, emit } = this.#options;
    const moving = this.#moving(target);
    const by = currentActor()?.kind === 'steerwright' ? 'steerwright' : 'captain';
    const moved = tasks.atomic(() => {
      for (const { id, name, into } of moving) {
        repos.update(id, { projectId: into });
        tasks.projects.ensureForRepo({ id, name, ...(target.key !== undefined && { key: target.key }) });
      }
      for (const [into, group] of Map.groupBy(moving, (repo) => repo.into)) {
        tasks.projects.followRepos(into);
        tasks.moves.takeAlong(idsOf(group), into, by);
      }
      for (const { projectId } of moving) {
        this.#refuseLeftBehind(projectId);
        tasks.projects.followRepos(projectId);
      }
      return moving.map(({ id }) => registry.mustGet(id));
    });
    for (const repo of moved) emit(repoConfiguredEvent(repo));
    const project = tasks.projects.get(moved[0]?.projectId ?? '');
    if (project === undefined) throw new Error(projectsGone());
    return {
      project: { id: project.id, name: project.name },
      repos: moved.map(({ id, name }) => ({ id, name })),
    };
  }

  /** Why a repository can't be removed now; nothing when it can. */
  removalRefusal(id: string): string | undefined {
    const { registry, tasks } = this.#options;
    const { name, projectId } = registry.changeable(id);
    const isLast = registry.list().every((other) => other.id === id || other.projectId !== projectId);
    const open = tasks
      .listLive()
      .filter((task) => task.repoId === id || (isLast && task.projectId === projectId));
    if (open.length === 0) return undefined;
    const named = open.slice(0, TASKS_NAMED).map(titleAndKey);
    const more = open.length > named.length ? ['…'] : [];
    return projectsStillHasTasks({ name, count: open.length, tasks: formatList([...named, ...more]) });
  }

  /** Forgets a repository once all its tasks are closed. Its folder stays, and pushes where the person had it push. */
  async remove(id: string): Promise<{ readonly id: string; readonly name: string }> {
    const { registry } = this.#options;
    const refuse = () => {
      const refusal = this.removalRefusal(id);
      if (refusal !== undefined) throw new Error(refusal);
    };
    refuse();
    const { name, path } = registry.mustGet(id);
    if (await isRepository(path).catch(() => false)) await clearManagedOriginPush(path);
    refuse();
    await registry.unregister(id);
    return { id, name };
  }

  /** Puts up the card that asks the captain for a move; one that can't be made is refused instead. */
  proposeMove(target: RepoMoveTarget): ProjectChangeAnswer {
    const card = moveCard(target, this.#proposed(target), this.#presses(target));
    this.#options.raiseCard(card);
    return {
      text: "The move waits for the captain's click on its card. You hear how they chose.",
      cardId: card.id,
    };
  }

  /** A saved card with what its buttons do. */
  cardAgain({ id, title, body }: Card): HostCard {
    return { id, title, meta: '', body, actions: moveActions(this.#presses(moveOfCard(id))) };
  }

  /** Begins a setup that the steerwright asked for. A clone can take long, so its end is told as a wake. */
  async beginSetup(spec: RepoSetupSpec): Promise<ProjectChangeAnswer> {
    const { registry, tell } = this.#options;
    const check = await registry.check(spec);
    const { name } = check.existing ?? check;
    const told = (outcome: 'added' | 'already-added' | 'failed', reason?: string) =>
      tell({ facts: { kind: 'project-setup', outcome, name, reason } });
    registry.setup(spec).then(
      ({ created }) => told(created ? 'added' : 'already-added'),
      (error: unknown) => {
        // The app stops, and with it the record that the wake would be written in.
        if (error instanceof Error && error.name === 'AbortError') return;
        told('failed', errorWords(error));
      },
    );
    return { text: `"${name}" is being set up. You hear how it ended.` };
  }

  #presses(target: RepoMoveTarget): MovePresses {
    const { registry, tasks, tell } = this.#options;
    const names = () => target.repoIds.map((id) => registry.get(id)?.name ?? id);
    return {
      // A move that can't be made any more is refused with its reason, and the card stays.
      apply: () => ({
        alongside: () => {
          const { project } = this.move(target);
          const facts = { kind: 'project-change', outcome: 'moved', repos: names() } as const;
          tell({ facts: { ...facts, project: project.name } });
        },
      }),
      decline: () => ({
        alongside: () => {
          const project = tasks.projects.get(target.projectId ?? '')?.name;
          tell({ facts: { kind: 'project-change', outcome: 'declined', repos: names(), project } });
        },
      }),
    };
  }

  /** The repositories with the project that each moves into. */
  #moving(target: RepoMoveTarget): readonly (RepoView & { readonly into: string })[] {
    const { registry, tasks } = this.#options;
    const { projectId } = target;
    const project = projectId === undefined ? undefined : tasks.projects.get(projectId);
    if (project?.id === SCRATCH_PROJECT.id) throw new Error(projectsScratchTakesNone());
    if (projectId !== undefined && (project === undefined || project.archivedAt !== null)) {
      throw new Error(projectsGone());
    }
    return [...new Set(target.repoIds)]
      .map((id) => registry.changeable(id))
      .map((repo) => ({ ...repo, into: projectId ?? projectIdOfRepo(repo.id) }))
      .filter((repo) => repo.into !== repo.projectId);
  }

  #proposed(target: RepoMoveTarget): ProposedMove {
    const { tasks } = this.#options;
    const moving = this.#moving(target);
    const taken = new Set(tasks.projects.list().map(({ key }) => key));
    const rows = moving.map(({ id, name, projectId, into }) => {
      const [from, to] = [projectId, into].map((project) => tasks.projects.get(project));
      const row = { repo: name, from: from?.name ?? '', to: to?.name ?? name };
      if (into !== projectIdOfRepo(id)) return row;
      const key = to?.key ?? target.key ?? projectKeyFrom(name, taken);
      taken.add(key);
      return { ...row, own: { key, again: to !== undefined } };
    });
    const along = [...Map.groupBy(moving, (repo) => repo.into)].flatMap(([into, group]) =>
      tasks.moves.tasksAlong(idsOf(group), into),
    );
    return { rows, along };
  }

  /** A project that has lost its last repository is put away, which open work in it would not survive. */
  #refuseLeftBehind(projectId: string): void {
    const { registry, tasks } = this.#options;
    if (registry.list().some((repo) => repo.projectId === projectId)) return;
    const left = tasks.listLive().find((task) => task.projectId === projectId);
    if (left) throw new Error(projectsLeftBehind({ task: titleAndKey(left) }));
  }
}

function idsOf(repos: readonly RepoView[]): readonly string[] {
  return repos.map(({ id }) => id);
}
