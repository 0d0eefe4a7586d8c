import type { AskRecord } from '../../shared/records/ask.ts';
import type { TaskCoverageFields } from '../storage/tasks/taskStore.ts';
import type { TaskOrigins } from './origins.ts';
import type { TaskGraph } from './taskGraph.ts';
import type { TaskWriter } from './taskWriter.ts';
import { walkTasks } from './walk.ts';

/** Which work the captain's messages cover, and which messages reach a task. */
export class AskThreads {
  readonly #writer: TaskWriter;
  readonly #graph: TaskGraph;
  readonly #origins: TaskOrigins;

  constructor(writer: TaskWriter, graph: TaskGraph, origins: TaskOrigins) {
    this.#writer = writer;
    this.#graph = graph;
    this.#origins = origins;
  }

  /**
   * The tasks that the messages were attached to as their work, with the work that carries those on: their parts,
   * replacements and steps after a merge, never the tasks that wait for them. Work filed after `until` is left out.
   */
  coverage(askIds: readonly string[], until = Number.POSITIVE_INFINITY): readonly TaskCoverageFields[] {
    const { events, tasks } = this.#writer;
    const seeds = events.attachmentsOf(askIds).flatMap(({ taskId, tie }) => (tie ? [] : taskId));
    const filedInTime = (id: string, joinedAt = 0) =>
      Math.max(tasks.coverageFields(id)?.createdAt ?? 0, joinedAt) <= until;
    const carriedOn = (id: string) => [
      ...tasks.childIds(id).filter((part) => filedInTime(part)),
      ...this.#graph.continuations(id).flatMap((next) => (filedInTime(next.id, next.at) ? next.id : [])),
    ];
    return [...walkTasks(seeds, carriedOn)].flatMap(({ id }) => tasks.coverageFields(id) ?? []);
  }

  /**
   * The messages whose thread reaches a task: those attached to it or to what it replaced, and the one that its
   * origin quotes, where the task carries that message's work on. Work found on other work has a thread of its own.
   */
  above(taskId: string): readonly AskRecord[] {
    const { asks, events, links, tasks } = this.#writer;
    const replaced = (id: string) => links.listTo(id, 'replaced-by').map(({ fromId }) => fromId);
    const attached = (ids: Iterable<{ readonly id: string }>) =>
      [...ids].flatMap(({ id }) => events.attachmentsTo(id).flatMap(({ askId, tie }) => (tie ? [] : askId)));
    const reached = new Set(attached(walkTasks([taskId], replaced)));
    const found = this.#origins.find(taskId);
    if (found?.origin.kind === 'asked' && found.through > 0) {
      const { ask } = found.origin;
      const carriedFrom = (id: string) => [
        ...replaced(id),
        ...[tasks.standing(id)?.parentId ?? []].flat(),
        ...tasks.references.ofKind(id, 'continues').flatMap(({ targetId }) => targetId ?? []),
      ];
      if (attached(walkTasks([taskId], carriedFrom)).includes(ask.id)) reached.add(ask.id);
    }
    return asks.named([...reached]);
  }
}
