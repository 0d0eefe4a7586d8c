import { randomUUID } from 'node:crypto';
import { tagGone, tagNameMissing, tagNameTaken } from '../../shared/i18n/messages.ts';
import {
  byTagName,
  type ProjectTag,
  type ProjectTagChange,
  type ProjectTagChangeResult,
  type ProjectTagView,
  sameTagName,
} from '../../shared/records/projectTags.ts';
import type { AppDatabase } from './appDatabase.ts';
import { numberColumn, type Row, textColumn } from './columns.ts';
import { prepared } from './statements.ts';

/** Why a project's tags stay as they are, in a sentence for whoever asked: the person or the steerwright. */
export class ProjectTagRefusal extends Error {
  override readonly name = 'ProjectTagRefusal';
}

type Change<Op extends ProjectTagChange['op']> = Extract<ProjectTagChange, { op: Op }>;
type Done = ProjectTagChangeResult['done'];

/**
 * The tags that projects define. Which tasks carry them is the task service's to write: a removal here answers
 * how many did, and the caller takes it off them in the same transaction.
 */
export class ProjectTagStore {
  readonly #db: AppDatabase;

  constructor(db: AppDatabase) {
    this.#db = db;
  }

  get(tagId: string): ProjectTag | undefined {
    const row = prepared(this.#db, 'SELECT * FROM project_tags WHERE id = ?').get(tagId);
    return row && readTag(row);
  }

  /** A project's tags in the order of their names. */
  list(projectId: string): readonly ProjectTagView[] {
    const rows = prepared(
      this.#db,
      `SELECT *, (
        SELECT count(*) FROM task_tags carried JOIN tasks ON tasks.id = carried.task_id
        WHERE carried.tag_id = project_tags.id AND carried.state = 'on' AND tasks.project_id = project_tags.project_id
      ) AS tasks FROM project_tags WHERE project_id = ?`,
    ).all(projectId);
    return rows.map((row) => ({ ...readTag(row), tasks: numberColumn(row, 'tasks') })).sort(byTagName);
  }

  /** The project's tag that a person calls by this name. */
  named(projectId: string, name: string): ProjectTag | undefined {
    return prepared(this.#db, 'SELECT * FROM project_tags WHERE project_id = ?')
      .all(projectId)
      .map(readTag)
      .find((tag) => sameTagName(tag.name, name));
  }

  change(change: ProjectTagChange): ProjectTagChangeResult {
    return this.#db.transaction(() => {
      const done = this.#carryOut(change);
      return { tags: [...this.list(change.projectId)], done };
    });
  }

  #carryOut(change: ProjectTagChange): Done {
    switch (change.op) {
      case 'add':
        return this.#add(change);
      case 'edit':
        return this.#edit(change);
      case 'remove':
        return this.#remove(change);
    }
  }

  #add({ projectId, name, description = '' }: Change<'add'>): Done {
    const own = this.#freeName(projectId, name);
    prepared(
      this.#db,
      'INSERT INTO project_tags (id, project_id, name, description, revision) VALUES (?, ?, ?, ?, 1)',
    ).run(randomUUID(), projectId, own, description.trim());
    return { op: 'add', name: own };
  }

  /** Another description is another question about each task, so it takes the next revision. */
  #edit({ projectId, tagId, name, description }: Change<'edit'>): Done {
    const tag = this.#mustGet(projectId, tagId);
    const newName = name === undefined ? tag.name : this.#freeName(projectId, name, tagId);
    const newDescription = description?.trim() ?? tag.description;
    const described = newDescription !== tag.description;
    prepared(this.#db, 'UPDATE project_tags SET name = ?, description = ?, revision = ? WHERE id = ?').run(
      newName,
      newDescription,
      described ? tag.revision + 1 : tag.revision,
      tagId,
    );
    return { op: 'edit', name: newName, ...(newName !== tag.name && { was: tag.name }), described };
  }

  #remove({ projectId, tagId }: Change<'remove'>): Done {
    const { name } = this.#mustGet(projectId, tagId);
    const tasks = this.list(projectId).find(({ id }) => id === tagId)?.tasks ?? 0;
    prepared(this.#db, 'DELETE FROM project_tags WHERE id = ?').run(tagId);
    return { op: 'remove', name, tasks };
  }

  #mustGet(projectId: string, tagId: string): ProjectTag {
    const tag = this.get(tagId);
    if (tag?.projectId !== projectId) throw new ProjectTagRefusal(tagGone());
    return tag;
  }

  /** The name as it is kept, which no other tag of the project has. */
  #freeName(projectId: string, name: string, tagId?: string): string {
    const own = name.trim();
    if (own === '') throw new ProjectTagRefusal(tagNameMissing());
    const taken = this.named(projectId, own);
    if (taken && taken.id !== tagId) throw new ProjectTagRefusal(tagNameTaken({ name: taken.name }));
    return own;
  }
}

function readTag(row: Row): ProjectTag {
  return {
    id: textColumn(row, 'id'),
    projectId: textColumn(row, 'project_id'),
    name: textColumn(row, 'name'),
    description: textColumn(row, 'description'),
    revision: numberColumn(row, 'revision'),
  };
}
