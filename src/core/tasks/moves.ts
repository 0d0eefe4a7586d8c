import {
  isClosedTask,
  type TaskActor,
  type TaskRecord,
  taskHandle,
  titleAndKey,
} from '../../shared/records/task.ts';
import { opensPullRequest } from '../../shared/records/taskPolicies.ts';
import type { TaskPolicyReads } from './policies.ts';
import type { TaskPlace, TaskProjects } from './projects.ts';
import { TaskGraphRefusal } from './refusals.ts';
import type { TaskGraph } from './taskGraph.ts';
import type { TaskWriter } from './taskWriter.ts';
import { walkTasks } from './walk.ts';

/** Puts tasks under others and into other projects. */
export class TaskMoves {
  readonly #writer: TaskWriter;
  readonly #graph: TaskGraph;
  readonly #policies: TaskPolicyReads;
  readonly #projects: TaskProjects;

  constructor(writer: TaskWriter, graph: TaskGraph, policies: TaskPolicyReads, projects: TaskProjects) {
    this.#projects = projects;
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
          this.#move(task, this.#projects.placeOf(parent.projectId, parent.repoId), actor);
        }
      }
      writer.patch(taskId, { parentId });
      if (task.parentId !== null) writer.moved(task.parentId);
      const text = parent ? `now a part of ${titleAndKey(parent)}` : 'no longer a part of another task';
      writer.addEvent({ taskId, actor, kind: 'moved', text, data: { parentId, from: task.parentId } });
      return true;
    });
  }

  /**
   * Moves the task and its live parts to a project, or to a repository; answers false when it lies there already. In
   * another project they get keys of that one.
   */
  toProject(taskId: string, id: string, actor: TaskActor): boolean {
    const writer = this.#writer;
    return writer.write(() => {
      const task = writer.mustGet(taskId);
      if (task.projectId === id || task.repoId === id) return false;
      this.#move(task, this.#projects.placeOf(id, task.repoId), actor);
      return true;
    });
  }

  /**
   * The open tasks that get keys of another project when their repositories move there. Their work stays where it is, so
   * the move is refused only for a running crewmate, who knows the task by its key, and for work that it would split.
   */
  tasksAlong(repoIds: readonly string[], projectId: string): readonly TaskRecord[] {
    const moves = ({ repoId }: TaskRecord) => repoId !== null && repoIds.includes(repoId);
    const { tasks } = this.#writer;
    const along = tasks.listLive().filter((task) => moves(task) && task.projectId !== projectId);
    for (const task of along) {
      if (task.status === 'active') {
        throw new TaskGraphRefusal(`${titleAndKey(task)} is active and cannot move.`);
      }
      const around = [...(task.parentId === null ? [] : [task.parentId]), ...tasks.liveChildIds(task.id)];
      const split = around
        .flatMap((id) => tasks.get(id) ?? [])
        .find((one) => !isClosedTask(one) && !moves(one));
      if (split) {
        throw new TaskGraphRefusal(
          `${titleAndKey(task)} belongs together with ${titleAndKey(split)}, which would stay behind.`,
        );
      }
    }
    return along;
  }

  /** Has those tasks follow their repositories, which are in the project already, and answers them as they are then. */
  takeAlong(repoIds: readonly string[], projectId: string, actor: TaskActor): readonly TaskRecord[] {
    const writer = this.#writer;
    return writer.write(() => {
      const along = this.tasksAlong(repoIds, projectId);
      for (const task of along) this.#rekey(task, this.#projects.placeOf(projectId, task.repoId), actor);
      return along.map(({ id }) => writer.mustGet(id));
    });
  }

  #move(task: TaskRecord, place: TaskPlace, actor: TaskActor): void {
    const writer = this.#writer;
    const parts = (id: string) => writer.tasks.liveChildIds(id);
    const tree = [...walkTasks([task.id], parts)].map(({ id }) => writer.mustGet(id));
    this.#refuseMove(task, tree, place);
    for (const member of tree) this.#rekey(member, place, actor);
  }

  #rekey({ id, key: was, projectId }: TaskRecord, { project, repoId }: TaskPlace, actor: TaskActor): void {
    const writer = this.#writer;
    if (projectId === project.id) {
      writer.patch(id, { repoId });
      const text = `moved to another repository of ${project.name}`;
      writer.addEvent({ taskId: id, actor, kind: 'moved', text, data: { projectId, repoId } });
      return;
    }
    const seq = writer.projects.takeNumber(project.id);
    const key = `${project.key}-${seq}`;
    writer.patch(id, { projectId: project.id, repoId, key, seq });
    for (const named of writer.tasks.references.rename(id, key)) writer.touch(named);
    writer.tasks.tags.dropTask(id);
    const text = `moved to ${project.name} as ${key} (was ${was})`;
    writer.addEvent({ taskId: id, actor, kind: 'moved', text, data: { projectId: project.id, key, was } });
  }

  #refuseMove(task: TaskRecord, tree: readonly TaskRecord[], place: TaskPlace): void {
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
      this.#refuseWithoutRemote(member, place);
    }
  }

  /** A task that asks for a pull request can't go where there is nothing to open one on. */
  #refuseWithoutRemote(task: TaskRecord, { project, repoId }: TaskPlace): void {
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
