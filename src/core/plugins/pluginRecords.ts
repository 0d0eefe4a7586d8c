import type { AppDatabase } from '../storage/appDatabase.ts';
import { flagColumn, optionalNumber, type Row, textColumn } from '../storage/columns.ts';
import { prepared } from '../storage/statements.ts';
import { PLUGIN_SOURCES, type PluginPlace } from './pluginSource.ts';

/** Something that another person made. */
export interface PluginRecord extends PluginPlace {
  /** Also its key wherever the captain's panels have one. */
  readonly id: string;
  readonly kind: 'panel' | 'runbook';
  /** Its maker's name. */
  readonly name: string;
  /** It waits for the captain's yes. */
  readonly staged: boolean;
  /** The most bytes that its store may hold, where it says so itself. */
  readonly maxBytes?: number | undefined;
}

/** What the captain added, and what waits for their yes. One id can have both: a new version of what they have. */
export class PluginRecords {
  readonly #db: AppDatabase;
  readonly #now: () => number;

  constructor(db: AppDatabase, now: () => number) {
    this.#db = db;
    this.#now = now;
  }

  /** What is added under an id, or else waits there. */
  get(id: string): PluginRecord | undefined {
    return this.#all().find((record) => record.id === id);
  }

  installed(): readonly PluginRecord[] {
    return this.#all().filter(({ staged }) => !staged);
  }

  staged(): readonly PluginRecord[] {
    return this.#all().filter(({ staged }) => staged);
  }

  /** Keeps what waits from now on, in the place of what waited under the id. */
  stage({ id, kind, name, source, spec, maxBytes }: Omit<PluginRecord, 'staged'>): void {
    prepared(
      this.#db,
      `INSERT OR REPLACE INTO plugins (id, staged, kind, name, source, spec, max_bytes, at)
        VALUES (?, 1, ?, ?, ?, ?, ?, ?)`,
    ).run(id, kind, name, source, spec, maxBytes ?? null, this.#now());
  }

  /** What waits is added from now on, in the place of the version that was. */
  install(id: string): void {
    prepared(this.#db, 'UPDATE OR REPLACE plugins SET staged = 0, at = ? WHERE id = ? AND staged = 1').run(
      this.#now(),
      id,
    );
  }

  /** Forgets what is added under an id, or what waits there. */
  forget({ id, staged }: Pick<PluginRecord, 'id' | 'staged'>): void {
    prepared(this.#db, 'DELETE FROM plugins WHERE id = ? AND staged = ?').run(id, Number(staged));
  }

  #all(): readonly PluginRecord[] {
    return prepared(this.#db, 'SELECT * FROM plugins ORDER BY staged, at, id').all().flatMap(recordOf);
  }
}

/** A kind or a source that this app doesn't know is left alone. */
function recordOf(row: Row): readonly PluginRecord[] {
  const kind = textColumn(row, 'kind');
  const source = PLUGIN_SOURCES.find((each) => each === row.source);
  if (source === undefined || (kind !== 'panel' && kind !== 'runbook')) return [];
  return [
    {
      id: textColumn(row, 'id'),
      name: textColumn(row, 'name'),
      spec: textColumn(row, 'spec'),
      staged: flagColumn(row, 'staged'),
      maxBytes: optionalNumber(row, 'max_bytes'),
      ...{ kind, source },
    },
  ];
}
