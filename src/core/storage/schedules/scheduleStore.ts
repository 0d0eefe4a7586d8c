import type { AppDatabase } from '../appDatabase.ts';
import { numberColumn, optionalText, type Row, textColumn } from '../columns.ts';
import { prepared } from '../statements.ts';
import { readRuleRow, ruleColumns, type ScheduleRule } from './ruleRow.ts';
import { readRunRow, runColumns, type ScheduleRun } from './runRow.ts';

/** What anybody reads of a history. */
const LISTED_RUNS = 200;

/** One version of the page that a run of a rule leaves for the next. */
export interface RuleNotes {
  readonly version: number;
  /** Empty when the page was cleared. */
  readonly text: string;
  /** "captain", or the task that a run started. */
  readonly author: string;
  readonly at: number;
  /** The rule's revision at that time. */
  readonly ruleRevision: number;
}

/** The saved automations, with their runs, their notes and where rules on events read on. */
export class ScheduleStore {
  readonly #db: AppDatabase;

  constructor(db: AppDatabase) {
    this.#db = db;
  }

  insert(rule: ScheduleRule): void {
    const row = ruleColumns(rule);
    const columns = Object.keys(row);
    prepared(
      this.#db,
      `INSERT INTO schedules (${columns.join(', ')}) VALUES (${columns.map((name) => `:${name}`).join(', ')})`,
    ).run(row);
  }

  /** Writes a rule's row anew; one that was deleted meanwhile stays deleted. */
  save(rule: ScheduleRule): void {
    const row = ruleColumns(rule);
    const assignments = Object.keys(row).map((name) => `${name} = :${name}`);
    prepared(this.#db, `UPDATE schedules SET ${assignments.join(', ')} WHERE id = :id`).run(row);
  }

  get(ruleId: string): ScheduleRule | undefined {
    const row = prepared(this.#db, 'SELECT * FROM schedules WHERE id = ?').get(ruleId);
    return row && readRuleRow(row);
  }

  /** Every rule, the oldest first. */
  list(): readonly ScheduleRule[] {
    const rows = prepared(this.#db, 'SELECT * FROM schedules ORDER BY created_at, rowid').all();
    return rows.flatMap((row) => readRuleRow(row) ?? []);
  }

  /** Removes a rule with its notes and its history; false when there was none. */
  delete(ruleId: string): boolean {
    return this.#db.transaction(() => {
      prepared(this.#db, 'DELETE FROM schedule_notes WHERE schedule_id = ?').run(ruleId);
      prepared(this.#db, 'DELETE FROM schedule_runs WHERE schedule_id = ?').run(ruleId);
      return prepared(this.#db, 'DELETE FROM schedules WHERE id = ?').run(ruleId).changes > 0;
    });
  }

  /** Where a rule on events reads on; none before its first look. */
  cursor(ruleId: string): string | undefined {
    const row = prepared(this.#db, 'SELECT cursor FROM schedules WHERE id = ?').get(ruleId);
    return row && optionalText(row, 'cursor');
  }

  moveCursor(ruleId: string, cursor: string | undefined): void {
    prepared(this.#db, 'UPDATE schedules SET cursor = ? WHERE id = ?').run(cursor ?? null, ruleId);
  }

  addRun(run: Omit<ScheduleRun, 'id'>): ScheduleRun {
    const row = runColumns(run);
    const columns = Object.keys(row);
    const added = prepared(
      this.#db,
      `INSERT INTO schedule_runs (${columns.join(', ')})
      VALUES (${columns.map((name) => `:${name}`).join(', ')}) RETURNING *`,
    ).get(row);
    if (added === undefined) throw new Error(`The run of automation ${run.ruleId} was not kept`);
    return readRunRow(added);
  }

  saveRun(run: ScheduleRun): void {
    const row = runColumns(run);
    const assignments = Object.keys(row).map((name) => `${name} = :${name}`);
    prepared(this.#db, `UPDATE schedule_runs SET ${assignments.join(', ')} WHERE id = :id`).run({
      ...row,
      id: run.id,
    });
  }

  /** The rule's latest runs, the newest first. */
  runs(ruleId: string, limit = LISTED_RUNS): readonly ScheduleRun[] {
    return prepared(this.#db, 'SELECT * FROM schedule_runs WHERE schedule_id = ? ORDER BY id DESC LIMIT ?')
      .all(ruleId, limit)
      .map(readRunRow);
  }

  /** The run that a row of the steerwright's lane delivers. */
  runOf(inboxId: number): ScheduleRun | undefined {
    const row = prepared(this.#db, 'SELECT * FROM schedule_runs WHERE inbox_id = ?').get(inboxId);
    return row && readRunRow(row);
  }

  /** The rule's fires that no turn has read yet, the oldest first. */
  waiting(ruleId: string): readonly ScheduleRun[] {
    return prepared(
      this.#db,
      `SELECT * FROM schedule_runs WHERE schedule_id = ? AND delivery IN ('waiting', 'retrying') ORDER BY id`,
    )
      .all(ruleId)
      .map(readRunRow);
  }

  /** Adds a version of the rule's page, an empty text included, which clears it. */
  addNotes(ruleId: string, notes: Omit<RuleNotes, 'version'>): void {
    prepared(
      this.#db,
      `INSERT INTO schedule_notes (schedule_id, version, text, author, at, rule_revision)
      SELECT :rule, 1 + coalesce(max(version), 0), :text, :author, :at, :revision
      FROM schedule_notes WHERE schedule_id = :rule`,
    ).run({
      rule: ruleId,
      text: notes.text,
      author: notes.author,
      at: notes.at,
      revision: notes.ruleRevision,
    });
  }

  /** Every version of the rule's page, the newest first: that one is the current page. */
  notesHistory(ruleId: string): readonly RuleNotes[] {
    return prepared(this.#db, 'SELECT * FROM schedule_notes WHERE schedule_id = ? ORDER BY version DESC')
      .all(ruleId)
      .map(readNotesRow);
  }
}

function readNotesRow(row: Row): RuleNotes {
  return {
    version: numberColumn(row, 'version'),
    text: textColumn(row, 'text'),
    author: textColumn(row, 'author'),
    at: numberColumn(row, 'at'),
    ruleRevision: numberColumn(row, 'rule_revision'),
  };
}
