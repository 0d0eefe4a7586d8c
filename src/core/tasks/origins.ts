/*
 * Traces a task back to what set it going: a message, an automation or a choice. `find` walks from
 * the task over the ties that `#cameFrom` lists and stops at the first one for which `#originAt`
 * has an answer; `lineOf` then puts that into the form that is shown. When the walk finds nothing,
 * `about` falls back to a message attached to the task, then to a task it came from. Everything is
 * read from the writer's stores, and nothing is written.
 */
import { type AskRecord, askReceipt } from '../../shared/records/ask.ts';
import { taskHandle } from '../../shared/records/task.ts';
import type { SavedOrigin, TaskOriginLine } from '../../shared/records/taskOrigin.ts';
import type { TaskWriter } from './taskWriter.ts';
import { pathTo, walkTasks } from './walk.ts';

/**
 * The other two kinds need a time of their own, while an asked origin takes it from its message.
 */
type FoundOrigin =
  | { readonly kind: 'asked'; readonly ask: AskRecord }
  | (Extract<SavedOrigin, { kind: 'automation' | 'chose' }> & { readonly at: number });

/** Answers where tasks came from: from the nearest message, automation or click on the way back. */
export class TaskOrigins {
  readonly #writer: TaskWriter;

  constructor(writer: TaskWriter) {
    this.#writer = writer;
  }

  about(taskId: string): TaskOriginLine | undefined {
    const found = this.find(taskId);
    if (found) return lineOf(found.origin, found.through);
    // Comes after the walk, so a message that is attached to the task without having started it
    // ranks below an origin found further back. Just the first attachment is tried.
    const aimed = this.#askOf(this.#writer.events.attachmentsTo(taskId)[0]?.askId);
    if (aimed) return { kind: 'said', at: aimed.at, text: askReceipt(aimed), through: 0 };
    // Goes a single step back and takes the first id that still yields a record, skipping those
    // that don't.
    for (const id of this.#cameFrom(taskId)) {
      const task = this.#writer.tasks.coverageFields(id);
      if (task) return { kind: 'from', at: task.createdAt, key: taskHandle(task), title: task.title };
    }
    return undefined;
  }

  /** The nearest origin in words, and how many tasks lie between it and the task. */
  find(taskId: string): { readonly origin: FoundOrigin; readonly through: number } | undefined {
    for (const step of walkTasks([taskId], (id) => this.#cameFrom(id))) {
      const origin = this.#originAt(step.id);
      // The path counts the task itself, hence the subtraction: an origin on the task gives 0, one
      // on its direct parent gives 1.
      if (origin) return { origin, through: pathTo(step).length - 1 };
    }
    return undefined;
  }

  #originAt(taskId: string): FoundOrigin | undefined {
    const started = this.#writer.events.attachmentsTo(taskId).find((attachment) => attachment.started);
    const saved = this.#writer.origins.get(taskId);
    // The message that started the task wins over the saved one. If neither can be found, a saved
    // `asked` origin counts as none and the walk goes on to earlier tasks.
    const ask = this.#askOf(started?.askId) ?? this.#askOf(saved?.kind === 'asked' ? saved.askId : undefined);
    if (ask) return { kind: 'asked', ask };
    return saved?.kind === 'automation' || saved?.kind === 'chose' ? saved : undefined;
  }

  /** The tasks that a task came from, the closest tie first. Work filed after a report came from who reported. */
  #cameFrom(taskId: string): readonly string[] {
    const { links, origins, tasks } = this.#writer;
    const saved = origins.get(taskId);
    // A report replaces all other ties, so the parent and the links are not followed from here.
    if (saved?.kind === 'report') return [saved.taskId];
    // The order decides which tie is tried first: tasks this one replaced, its parent, those it
    // continues, those it was discovered from. Absent values become empty arrays, which `flat`
    // drops.
    return [
      ...links.listTo(taskId, 'replaced-by').map(({ fromId }) => fromId),
      tasks.standing(taskId)?.parentId ?? [],
      tasks.references.ofKind(taskId, 'continues').flatMap(({ targetId }) => targetId ?? []),
      links.listFrom(taskId).flatMap(({ type, toId }) => (type === 'discovered-from' ? toId : [])),
    ].flat();
  }

  #askOf(id: string | undefined): AskRecord | undefined {
    return id === undefined ? undefined : this.#writer.asks.get(id);
  }
}

function lineOf(origin: FoundOrigin, through: number): TaskOriginLine {
  switch (origin.kind) {
    case 'asked':
      return { kind: 'asked', at: origin.ask.at, text: askReceipt(origin.ask), through };
    case 'automation':
      return { kind: 'automation', at: origin.at, name: origin.name ?? '', through };
    case 'chose': {
      // Fields that were not saved become empty strings, so the line has text in each of them.
      const { at, choice, card = '', written = '' } = origin;
      return { kind: 'chose', at, choice, card, text: written, through };
    }
  }
}
