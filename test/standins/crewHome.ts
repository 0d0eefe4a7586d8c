import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { BRIEF_REF } from '../../src/core/crew/crewCore.ts';
import { routeStart } from '../../src/core/crew/starting/startRoute.ts';
import type { HostCapabilities } from '../../src/core/host.ts';
import type { Core } from '../../src/core/index.ts';
import type { Dispatch } from '../../src/core/tasks/starts.ts';
import { startHome } from '../../src/main/startHome.ts';
import type { ZwEvent } from '../../src/shared/records/event.ts';
import type { TaskRecord } from '../../src/shared/records/task.ts';
import type { WorkShape } from '../../src/shared/records/workShape.ts';
import type { ModelServer } from './modelServer.ts';
import { testHost } from './testCore.ts';

/** Registers the model server as a provider that needs no account. */
export function serveModels(userData: string, server: Pick<ModelServer, 'url'>): void {
  const standin = {
    baseUrl: `${server.url}/v1`,
    apiKey: 'k',
    api: 'openai-completions',
    models: [{ id: 'm1' }],
  };
  mkdirSync(join(userData, 'auth'), { recursive: true });
  writeFileSync(join(userData, 'auth', 'models.json'), JSON.stringify({ providers: { standin } }));
}

/** For a home whose sessions the test answers for, where no model is needed. */
export const ON_NO_MODEL = { accountId: null, model: { provider: 'standin', id: 'm1' } } as const;

/** A home whose crewmates talk to a model server, on a folder that outlives it. */
export class CrewHome {
  readonly core: Core;
  readonly events: ZwEvent[] = [];
  readonly #waiting = new Set<() => void>();

  private constructor(core: Core) {
    this.core = core;
    core.events.subscribe((...push) => {
      if (push[0] === 'amx:event') this.events.push(push[1]);
      this.#lookAgain();
    });
    core.services.tasks.onChange(() => this.#lookAgain());
  }

  static async start(userData: string, instead?: Partial<HostCapabilities>): Promise<CrewHome> {
    return new CrewHome(await startHome(testHost(userData, instead)));
  }

  /** Starts a task as a commission's start does: claimed, with a working copy, its dispatch and its brief in one write. */
  async commission(
    id: string,
    brief: string,
    repoDir: string,
    on?: Pick<Dispatch, 'accountId' | 'model'>,
    shape: WorkShape = {},
    repoId: string | null = null,
  ): Promise<void> {
    const { tasks, workspace, inbox, supervisor } = this.core.services;
    tasks.create({ id, title: `Task ${id}`, prompt: brief, repoId, shape });
    if (!tasks.starts.claimForDispatch(id)) throw new Error(`Task ${id} is being started already.`);
    const current = () => tasks.get(id) ?? tasks.graph.mustResolve(id);
    const { model, accountId } = on ?? (await this.#route(current));
    const copy = await workspace.createTaskWorktree(id, { repoDir });
    tasks.atomic(() => {
      tasks.starts.dispatch(id, {
        repoDir: copy.repoDir,
        worktreeDir: copy.cwd,
        branch: copy.branch,
        assignee: 'crewmate 1',
        ...{ model, accountId },
      });
      tasks.recordBrief(id, brief);
      inbox.enqueue(id, brief, BRIEF_REF);
    });
    const task = tasks.get(id);
    if (task) await supervisor.members.sessions.open(task);
  }

  /** What the app itself would start the task on. */
  #route(current: () => TaskRecord): Promise<Pick<Dispatch, 'accountId' | 'model'>> {
    const { taskRouter: router, taskAccounts: accounts, quotaGates, routeOrder: order } = this.core.services;
    const ask = { takesLower: false, hasPictures: false };
    return routeStart(current, ask, { router, accounts, quotaGates, order });
  }

  /** Resolves as soon as it holds, looking again whenever the core tells something. */
  until(holds: () => boolean): Promise<void> {
    return new Promise((resolve) => {
      const look = () => {
        if (!holds()) return;
        this.#waiting.delete(look);
        resolve();
      };
      this.#waiting.add(look);
      look();
    });
  }

  /** Also waits for what is still done with the folders of its tasks. */
  async stop(): Promise<void> {
    const { workspace } = this.core.services;
    await this.core.dispose();
    await workspace.poolSettled();
    await workspace.deletionsSettled();
  }

  #lookAgain(): void {
    for (const look of this.#waiting) queueMicrotask(look);
  }

  activity(taskId: string) {
    return this.core.services.tasks.get(taskId)?.activity;
  }
}

/** As a program of its own: starts a task, and then runs until it is killed. */
const [folder, project, ...brief] = process.argv.slice(2);
if (import.meta.main && folder && project) {
  const home = await CrewHome.start(folder);
  await home.commission('t1', brief.join(' '), project);
}
