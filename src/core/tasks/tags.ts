import { type Said, said, saidLine } from '../../shared/i18n/said.ts';
import {
  byTagName,
  type ProjectTag,
  type ProjectTagChange,
  type ProjectTagChangeResult,
} from '../../shared/records/projectTags.ts';
import { type TaskActor, type TaskRecord, taskHandle } from '../../shared/records/task.ts';
import type { TagSetter, TaskTagView } from '../../shared/records/taskTags.ts';
import type { TaskWriter } from './taskWriter.ts';

/** Why a task's tags stay as they are. */
export class TaskTagRefusal extends Error {
  override readonly name = 'TaskTagRefusal';
}

/** Whether a task is to carry a tag. */
export interface WantedTag {
  readonly tagId: string;
  readonly on: boolean;
}

/** What a decision model said of one tag, at the revision of the description that it was asked about. */
export interface TagJudgment {
  readonly tagId: string;
  readonly revision: number;
  /** Anything but "yes" and "no" is unsure, and leaves the tag as it is. */
  readonly answer: string;
}

/** The names of the tags that a change moved. */
export interface ChangedTags {
  readonly added: readonly string[];
  readonly removed: readonly string[];
}

/** Puts tags on tasks. What a person or the steerwright set, a decision model never changes. */
export class TaskTags {
  readonly #writer: TaskWriter;

  constructor(writer: TaskWriter) {
    this.#writer = writer;
  }

  /** The tags that a task carries, in the order of their names. */
  of(taskId: string): readonly TaskTagView[] {
    const projectId = this.#writer.tasks.get(taskId)?.projectId;
    return [...this.#writer.tasks.tags.rowsOf(taskId).values()]
      .flatMap(({ tagId, on, by }) => {
        const tag = on ? this.#writer.projectTags.get(tagId) : undefined;
        return tag?.projectId === projectId && tag ? [{ id: tag.id, name: tag.name, by }] : [];
      })
      .toSorted(byTagName);
  }

  /** Puts tags of its project on a task and takes others off it. */
  setTaskTags(taskId: string, wanted: readonly WantedTag[], by: TagSetter): ChangedTags {
    const writer = this.#writer;
    return writer.write(() => {
      const task = writer.mustGet(taskId);
      const rows = writer.tasks.tags.rowsOf(taskId);
      const changed: { tag: ProjectTag; on: boolean }[] = [];
      for (const { tagId, on } of wanted) {
        const tag = this.#tagOf(task, tagId);
        const row = rows.get(tagId);
        if ((by === 'decision' && row && row.by !== by) || (row?.on ?? false) === on) continue;
        const revision = by === 'decision' ? tag.revision : null;
        writer.tasks.tags.set({ taskId, tagId, on, by, revision, at: writer.now });
        changed.push({ tag, on });
      }
      return this.#note(taskId, changed, by);
    });
  }

  /** The tasks filed after a moment that still wait for a decision model's judgment, the oldest first. */
  unjudgedSince(at: number): readonly string[] {
    return this.#writer.tasks.tags.unjudgedSince(at);
  }

  /** When the newest task was filed. */
  lastFiledAt(): number | undefined {
    return this.#writer.tasks.tags.lastFiledAt();
  }

  /** Applies a decision model's judgments; answers how many were kept as well. */
  judge(taskId: string, judgments: readonly TagJudgment[]): ChangedTags & { readonly kept: number } {
    const writer = this.#writer;
    return writer.write(() => {
      const task = writer.tasks.get(taskId);
      if (task === undefined) return { added: [], removed: [], kept: 0 };
      const rows = writer.tasks.tags.rowsOf(taskId);
      const changed: { tag: ProjectTag; on: boolean }[] = [];
      let kept = 0;
      for (const { tagId, revision, answer } of judgments) {
        const tag = writer.projectTags.get(tagId);
        const row = rows.get(tagId);
        if (tag?.projectId !== task.projectId || tag.revision !== revision) continue;
        if (row && row.by !== 'decision') continue;
        const before = row?.on ?? false;
        const on = answer === 'yes' || (answer !== 'no' && before);
        writer.tasks.tags.set({ taskId, tagId, on, by: 'decision', revision, at: writer.now });
        kept += 1;
        if (on !== before) changed.push({ tag, on });
      }
      return { ...this.#note(taskId, changed, 'decision'), kept };
    });
  }

  /** Changes what tags a project has. One that is removed comes off every task with it. */
  changeProject(change: ProjectTagChange): ProjectTagChangeResult {
    const writer = this.#writer;
    return writer.write(() => {
      const result = writer.projectTags.change(change);
      const carried = change.op === 'remove' ? writer.tasks.tags.dropTag(change.tagId) : [];
      writer.announce(carried);
      return result;
    });
  }

  #tagOf(task: TaskRecord, tagId: string): ProjectTag {
    const tag = this.#writer.projectTags.get(tagId);
    if (tag?.projectId === task.projectId && tag) return tag;
    throw new TaskTagRefusal(`${taskHandle(task)} has no tag ${tagId} in its project.`);
  }

  /** One quiet line for each direction in which tags moved. */
  #note(taskId: string, changed: readonly { tag: ProjectTag; on: boolean }[], by: TagSetter): ChangedTags {
    const names = (on: boolean) => changed.filter((one) => one.on === on).map(({ tag }) => tag.name);
    const moved = { added: names(true), removed: names(false) };
    for (const direction of ['added', 'removed'] as const) {
      if (moved[direction].length === 0) continue;
      const line = saidLine(TAG_LINES[by][direction](moved[direction].join(', ')));
      this.#writer.addEvent({
        taskId,
        actor: TAG_ACTORS[by],
        kind: 'note',
        text: line.text,
        data: { said: line.said, tags: { [direction]: moved[direction], by }, news: false },
      });
    }
    return moved;
  }
}

const TAG_ACTORS = {
  captain: 'captain',
  steerwright: 'steerwright',
  decision: 'host',
} as const satisfies Record<TagSetter, TaskActor>;

const TAG_LINES = {
  captain: {
    added: (tags) => said('taskTagsAddedByYou', { tags }),
    removed: (tags) => said('taskTagsRemovedByYou', { tags }),
  },
  steerwright: {
    added: (tags) => said('taskTagsAddedBySteerwright', { tags }),
    removed: (tags) => said('taskTagsRemovedBySteerwright', { tags }),
  },
  decision: {
    added: (tags) => said('taskTagsAddedByDecision', { tags }),
    removed: (tags) => said('taskTagsRemovedByDecision', { tags }),
  },
} as const satisfies Record<TagSetter, Record<keyof ChangedTags, (tags: string) => Said>>;
