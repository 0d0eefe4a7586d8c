import {
  isClosedTask,
  type TaskActor,
  type TaskRecord,
  taskHandle,
  titleAndKey,
} from '../../shared/records/task.ts';
import { opensPullRequest } from '../../shared/records/taskPolicies.ts';
import { repoIdOfProject } from '../storage/projectKey.ts';
import type { ProjectRecord } from '../storage/tasks/projectStore.ts';
import type { TaskPolicyReads } from './policies.ts';
import { TaskGraphRefusal } from './refusals.ts';
import type { TaskGraph } from './taskGraph.ts';
import type { TaskWriter } from './taskWriter.ts';
import { walkTasks } from './walk.ts';

/** Puts tasks under others and into other projects. */
export class TaskMoves {
  readonly #writer: TaskWriter;
  readonly #graph: TaskGraph;
  readonly #policies: TaskPolicyReads;

  constructor(writer: TaskWriter, graph: TaskGraph, policies: TaskPolicyReads) {
    this.#writer = writer;
    this.#graph = graph;
    this.#policies = policies;
  }

  /** Makes the task a part of another, in whose project it then lies; answers false when it is that already. */
  setParent(taskId: string, parentId: string | null, actor: TaskActor): boolean {
    const writer = this.#writer;
    return writer.write(() => {
      const task = writer.mustGet(taskId);
      if (task.parentId === parentId) return false;
      const parent = parentId === null ? undefined : writer.mustGet(parentId);
      if (parent) {
        this.#refuseUnderItself(task, parent);
        if (!isClosedTask(task)) {
          if (isClosedTask(parent)) {
            throw new TaskGraphRefusal(`${taskHandle(parent)} is closed and takes no open parts.`);
          }
          this.#graph.refusePart(task, parent);
        }
        if (parent.projectId !== task.projectId) {
          this.#move(task, parent.projectId, actor);
        }
      }
      writer.patch(taskId, { parentId });
      if (task.parentId !== null) writer.moved(task.parentId);
      const text = parent ? `now a part of ${titleAndKey(parent)}` : 'no longer a part of another task';
      writer.addEvent({ taskId, actor, kind: 'moved', text, data: { parentId, from: task.parentId } });
      return true;
    });
  }

  /** Moves the task and its live parts, which get keys of that project; answers false when it lies there already. */
  toProject(taskId: string, projectId: string, actor: TaskActor): boolean {
    const writer = this.#writer;
    return writer.write(() => {
      const task = writer.mustGet(taskId);
      if (task.projectId === projectId) return false;
      this.#move(task, projectId, actor);
      return true;
    });
  }

  #move(task: TaskRecord, projectId: string, actor: TaskActor): void {
    const writer = this.#writer;
    const project = writer.projects.get(projectId);
    if (project === undefined) throw new TaskGraphRefusal(`Unknown project "${projectId}".`);
    const repoId = repoIdOfProject(projectId);
    const parts = (id: string) => writer.tasks.liveChildIds(id);
    const tree = [...walkTasks([task.id], parts)].map(({ id }) => writer.mustGet(id));
    this.#refuseMove(task, tree, project, repoId);
    for (const { id, key: was } of tree) {
      const seq = writer.projects.takeNumber(project.id);
      const key = `${project.key}-${seq}`;
      writer.patch(id, { projectId: project.id, repoId, key, seq });
      for (const named of writer.tasks.references.rename(id, key)) writer.touch(named);
      writer.tasks.tags.dropTask(id);
      const text = `moved to ${project.name} as ${key} (was ${was})`;
      writer.addEvent({ taskId: id, actor, kind: 'moved', text, data: { projectId: project.id, key, was } });
    }
  }

  #refuseMove(
    task: TaskRecord,
    tree: readonly TaskRecord[],
    project: ProjectRecord,
    repoId: string | null,
  ): void {
    const handle = taskHandle(task);
    if (isClosedTask(task)) throw new TaskGraphRefusal(`${handle} is closed and cannot move.`);
    for (const member of tree) {
      const part =
        member.id === task.id ? '' : `${handle} cannot move while its part ${titleAndKey(member)} `;
      if (member.status === 'active') {
        throw new TaskGraphRefusal(part ? `${part}is active.` : `${handle} is active and cannot move.`);
      }
      if (member.workspaceState === 'present') {
        throw new TaskGraphRefusal(
          part ? `${part}has a working copy.` : `${handle} has a working copy and cannot move.`,
        );
      }
      this.#refuseWithoutRemote(member, project, repoId);
    }
  }

  /** A task that asks for a pull request can't go where there is nothing to open one on. */
  #refuseWithoutRemote(task: TaskRecord, project: ProjectRecord, repoId: string | null): void {
    const ask = task.shape?.delivery_ask;
    const repo = this.#policies.repoOf({ repoId });
    if (task.repoId === repoId || !repo || repo.kind === 'personal' || repo.origin !== null) return;
    if (ask === undefined || !opensPullRequest(ask)) return;
    const handle = taskHandle(task);
    const name = repo.name || project.name;
    throw new TaskGraphRefusal(
      `Refused: ${handle} asks to ship as a pull request (${ask}), and ${name} has no remote to open one on, so ${handle} cannot move there. Configure a remote for ${name}, or set ${handle}'s delivery to local-only first.`,
    );
  }

  #refuseUnderItself(task: TaskRecord, parent: TaskRecord): void {
    for (const { id } of this.#graph.above(parent.id)) {
      if (id === task.id) {
        throw new TaskGraphRefusal(`${taskHandle(task)} can't be a part of itself or of a task under it.`);
      }
    }
  }
}
