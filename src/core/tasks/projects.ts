import { taskKeyForm, taskKeyTaken } from '../../shared/i18n/messages.ts';
import type { ProjectTagView } from '../../shared/records/projectTags.ts';
import { PROJECT_KEY, projectIdOfRepo, SCRATCH_PROJECT } from '../storage/projectKey.ts';
import type { ProjectRecord } from '../storage/tasks/projectStore.ts';
import type { TaskRepos } from './policies.ts';
import { TaskGraphRefusal } from './refusals.ts';
import type { TaskWriter } from './taskWriter.ts';

/** Where a task lies: in a project, and in one of its repositories if it has any. */
export interface TaskPlace {
  readonly project: ProjectRecord;
  readonly repoId: string | null;
}

/** The projects that give tasks their keys. */
export class TaskProjects {
  readonly #writer: TaskWriter;
  readonly #repos: TaskRepos;

  constructor(writer: TaskWriter, repos: TaskRepos) {
    this.#writer = writer;
    this.#repos = repos;
  }

  scratch(): ProjectRecord {
    return this.#writer.projects.scratch();
  }

  get(id: string): ProjectRecord | undefined {
    return this.#writer.projects.get(id);
  }

  byKey(key: string): ProjectRecord | undefined {
    return this.#writer.projects.byKey(key);
  }

  list(): readonly ProjectRecord[] {
    return this.#writer.projects.list();
  }

  /** The tags that its tasks can carry. */
  tags(projectId: string): readonly ProjectTagView[] {
    return this.#writer.projectTags.list(projectId);
  }

  /** The project that a repository belongs to. */
  forRepo(repoId: string): ProjectRecord | undefined {
    return this.get(this.#repos.get(repoId)?.projectId ?? projectIdOfRepo(repoId));
  }

  /**
   * The place that an id names: a project's, or that of a repository. A project of several repositories takes the one
   * that is `preferred`, if it is among them; else the caller has to name one.
   */
  placeOf(id: string, preferred: string | null = null): TaskPlace {
    const repo = this.#repos.get(id);
    const project = this.get(repo?.projectId ?? id);
    if (project === undefined || project.archivedAt !== null) {
      throw new TaskGraphRefusal(`Unknown project "${id}".`);
    }
    if (repo) return { project, repoId: repo.id };
    const repos = this.#repos.ofProject(project.id);
    const chosen = repos.length > 1 ? repos.find((one) => one.id === preferred) : repos[0];
    if (chosen === undefined && repos.length > 1) {
      const choices = repos.map(({ id: repoId, name }) => `${repoId} (${name})`).join(', ');
      throw new TaskGraphRefusal(
        `${project.name} has several repositories. In place of the project, name the id of the one that is meant: ${choices}.`,
      );
    }
    return { project, repoId: chosen?.id ?? null };
  }

  /**
   * Brings a project in line with its repositories. One that has none left is put away, never deleted: closed tasks have
   * its keys, and a repository may come back. With a single one it goes by that one's name.
   */
  followRepos(projectId: string): void {
    const writer = this.#writer;
    writer.write(() => {
      const project = this.get(projectId);
      if (project === undefined || project.id === SCRATCH_PROJECT.id) return;
      const repos = this.#repos.ofProject(projectId);
      const [only] = repos;
      const name = repos.length === 1 && only ? only.name : project.name;
      const archivedAt = repos.length > 0 ? null : (project.archivedAt ?? writer.now);
      writer.projects.update(projectId, { name, archivedAt });
      writer.announce([]);
    });
  }

  rename(projectId: string, name: string): void {
    const writer = this.#writer;
    writer.write(() => {
      writer.projects.update(projectId, { name });
      writer.announce([]);
    });
  }

  /** The repository's project, made when it has none yet; with a key of its own, or with one out of its name. */
  ensureForRepo(repo: { readonly id: string; readonly name: string; readonly key?: string }): ProjectRecord {
    const { projects } = this.#writer;
    return this.#writer.write(() => {
      const there = this.forRepo(repo.id);
      if (there) return there;
      const key = repo.key === undefined ? undefined : this.freeKey(repo.key);
      const project = { id: projectIdOfRepo(repo.id), name: repo.name, ...(key && { key }) };
      const made = projects.add(project, this.#writer.now);
      this.#writer.announce([]);
      return made;
    });
  }

  /** The key that a person typed, as projects have it; refused when it is none, or another project's. */
  freeKey(typed: string): string {
    const letters = typed.trim();
    if (!PROJECT_KEY.test(letters)) throw new TaskGraphRefusal(taskKeyForm());
    const key = letters.toUpperCase();
    const taken = this.byKey(key);
    if (taken) throw new TaskGraphRefusal(taskKeyTaken({ project: taken.name, key }));
    return key;
  }

  /** The project named for a task, else its repository's, else that of tasks without one. */
  forTask(task: { readonly projectId?: string; readonly repoId: string | null }): ProjectRecord {
    if (task.projectId !== undefined) {
      const named = this.get(task.projectId);
      if (named === undefined) throw new TaskGraphRefusal(`Unknown project "${task.projectId}".`);
      return named;
    }
    return (task.repoId === null ? undefined : this.forRepo(task.repoId)) ?? this.scratch();
  }
}
