import { appPathsFor } from '../../src/core/common/paths.ts';
import { openInMemoryDatabase } from '../../src/core/storage/database.ts';
import type { NewTask } from '../../src/core/tasks/filing.ts';
import type { TaskRepo, TaskRepos } from '../../src/core/tasks/policies.ts';
import { TaskCopies } from '../../src/core/tasks/taskCopies.ts';
import { TaskService, type TaskServiceOptions } from '../../src/core/tasks/taskService.ts';
import type { TaskChange } from '../../src/core/tasks/taskWriter.ts';
import { workspaceService } from '../../src/core/workspace/workspaceService.ts';
import type { TaskRecord } from '../../src/shared/records/task.ts';

/** A task service on a record of its own, with a clock that the test moves and the changes that it told. */
export class TestTasks {
  readonly db;
  readonly changes: TaskChange[] = [];
  readonly repos = new Map<string, TaskRepo>();
  readonly options: TaskServiceOptions;
  /** What the tasks' crewmates work in, wherever on this computer a test puts that. */
  readonly copies = new TaskCopies(workspaceService(appPathsFor('/nowhere')));
  service: TaskService;
  now = 1_000_000;

  constructor(options: Partial<TaskServiceOptions> = {}) {
    this.db = options.db ?? openInMemoryDatabase();
    const repos: TaskRepos = {
      get: (id) => this.repos.get(id),
      ofProject: (projectId) => [...this.repos.values()].filter((repo) => repo.projectId === projectId),
    };
    this.options = { repos, now: () => this.now, strict: true, ...options, db: this.db };
    this.service = this.#start();
  }

  /** Starts a service anew over the same record, as the app's next start does. */
  restart(): TaskService {
    this.service = this.#start();
    return this.service;
  }

  /** Registers a repository with its project, whose tasks are keyed by `key`. */
  addRepo(id: string, key: string, facts: Partial<TaskRepo> = {}): string {
    const repo = { id, name: `Project ${id}`, projectId: `proj-${id}`, origin: 'https://host.test/a/b' };
    const policies = { delivery: 'direct-pr', autonomy: true, rigor: 'standard', kind: 'project' } as const;
    this.repos.set(id, { ...repo, ...policies, ...facts });
    return this.service.projects.ensureForRepo({ id, name: repo.name, key }).id;
  }

  /** Files a task that is named by its id alone, unless the test says more. */
  file(id: string, task: Partial<NewTask> = {}): TaskRecord {
    return this.service.create({ id, title: `Task ${id}`, prompt: '', repoId: null, ...task });
  }

  task(id: string): TaskRecord {
    const task = this.service.get(id);
    if (task === undefined) throw new Error(`The test's task "${id}" is gone`);
    return task;
  }

  /** The kinds of the task's lines, in order. */
  kinds(id: string): readonly string[] {
    return this.service.timeline(id).map(({ kind }) => kind);
  }

  lastLine(id: string): string {
    return this.service.timeline(id).at(-1)?.text ?? '';
  }

  close(id: string, reason: 'merged' | 'finished' | 'answered' = 'finished'): void {
    this.service.close(id, { status: 'done', reason, actor: 'steerwright' });
  }

  #start(): TaskService {
    const service = new TaskService(this.options);
    service.onChange((change) => this.changes.push(change));
    return service;
  }
}
