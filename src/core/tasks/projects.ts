import { taskKeyForm, taskKeyTaken } from '../../shared/i18n/messages.ts';
import { PROJECT_KEY, projectIdOfRepo } from '../storage/projectKey.ts';
import type { ProjectRecord } from '../storage/tasks/projectStore.ts';
import type { TaskRepos } from './policies.ts';
import { TaskGraphRefusal } from './refusals.ts';
import type { TaskWriter } from './taskWriter.ts';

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

  /** The project that a repository belongs to. */
  forRepo(repoId: string): ProjectRecord | undefined {
    return this.get(this.#repos.get(repoId)?.projectId ?? projectIdOfRepo(repoId));
  }

  /** The repository's project, made when it has none yet; with a key of its own, or with one out of its name. */
  ensureForRepo(repo: { readonly id: string; readonly name: string; readonly key?: string }): ProjectRecord {
    const { projects } = this.#writer;
    return this.#writer.write(() => {
      const there = this.forRepo(repo.id);
      if (there) return there;
      const key = repo.key === undefined ? undefined : this.#freeKey(repo.key);
      const project = { id: projectIdOfRepo(repo.id), name: repo.name, ...(key && { key }) };
      const made = projects.add(project, this.#writer.now);
      this.#writer.announce([]);
      return made;
    });
  }

  /** The key that a person typed, as projects have it. */
  #freeKey(typed: string): string {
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
