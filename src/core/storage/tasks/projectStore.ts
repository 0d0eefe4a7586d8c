import type { AppDatabase } from '../appDatabase.ts';
import { numberColumn, type Row, textColumn } from '../columns.ts';
import { projectKeyFrom, SCRATCH_PROJECT } from '../projectKey.ts';
import { prepared } from '../statements.ts';
import { numberOrNull, updateRow } from './savedFields.ts';

/** What gives tasks their keys. */
export interface ProjectRecord {
  readonly id: string;
  /** Two to four capital letters or digits that no other project has. */
  readonly key: string;
  readonly name: string;
  readonly archivedAt: number | null;
}

export class ProjectStore {
  readonly #db: AppDatabase;

  constructor(db: AppDatabase) {
    this.#db = db;
  }

  /** The project of tasks without one; every database has it from its first step on. */
  scratch(): ProjectRecord {
    return this.get(SCRATCH_PROJECT.id) ?? { ...SCRATCH_PROJECT, archivedAt: null };
  }

  get(id: string): ProjectRecord | undefined {
    return this.#read('WHERE id = ?', id)[0];
  }

  byKey(key: string): ProjectRecord | undefined {
    return this.#read('WHERE key = ?', key.toUpperCase())[0];
  }

  list(): readonly ProjectRecord[] {
    return this.#read('ORDER BY created_at, rowid');
  }

  /** Makes a project; without a key of its own it gets one out of its name. */
  add(project: Pick<ProjectRecord, 'id' | 'name'> & { readonly key?: string }, at: number): ProjectRecord {
    const key = project.key ?? projectKeyFrom(project.name, new Set(this.list().map((other) => other.key)));
    const sql = 'INSERT INTO projects (id, key, name, created_at) VALUES (?, ?, ?, ?)';
    prepared(this.#db, sql).run(project.id, key, project.name, at);
    return { id: project.id, key, name: project.name, archivedAt: null };
  }

  /** Renames a project, puts it away at a time, or takes it back (null). Its key stays: closed tasks have it. */
  update(id: string, patch: Partial<Pick<ProjectRecord, 'name' | 'archivedAt'>>): void {
    const columns = { name: 'name', archivedAt: 'archived_at' };
    updateRow(this.#db, 'projects', { column: 'id', value: id }, columns, patch);
  }

  /** The project's next task number. No number is given twice, also not one whose task moved away. */
  takeNumber(id: string): number {
    const sql = 'UPDATE projects SET next_seq = next_seq + 1 WHERE id = ? RETURNING next_seq - 1 AS seq';
    const row = prepared(this.#db, sql).get(id);
    if (row === undefined) throw new Error(`There is no project "${id}"`);
    return numberColumn(row, 'seq');
  }

  #read(condition: string, ...values: readonly string[]): readonly ProjectRecord[] {
    return prepared(this.#db, `SELECT * FROM projects ${condition}`)
      .all(...values)
      .map(readProject);
  }
}

function readProject(row: Row): ProjectRecord {
  return {
    id: textColumn(row, 'id'),
    key: textColumn(row, 'key'),
    name: textColumn(row, 'name'),
    archivedAt: numberOrNull(row, 'archived_at'),
  };
}
