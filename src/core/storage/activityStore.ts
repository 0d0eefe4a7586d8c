import { saidSchema } from '../../shared/i18n/saidSchema.ts';
import type { ZwEvent } from '../../shared/records/event.ts';
import { FEED_TONES, type FeedLine } from '../../shared/records/feedLine.ts';
import { feedLineFrom, feedRunOf } from '../../shared/words/feed.ts';
import type { AppDatabase } from './appDatabase.ts';
import { jsonColumn, numberColumn, optionalText, type Row, textColumn } from './columns.ts';
import { prepared } from './statements.ts';

/** How many lines Activity holds; older ones go. */
export const ACTIVITY_LINES_MAX = 300;

/** The lines of Activity, which read the same after a restart and in another language. */
export class ActivityStore {
  readonly #db: AppDatabase;
  readonly #now: () => number;

  constructor(db: AppDatabase, now: () => number = Date.now) {
    this.#db = db;
    this.#now = now;
  }

  /** Writes the event's line, rewrites the one line of its run, or takes that back; most events change nothing. */
  record(event: ZwEvent): void {
    const run = feedRunOf(event);
    if (run?.withdrawn) {
      this.#db.writeSoon(() => {
        prepared(this.#db, 'DELETE FROM activity_lines WHERE run_id = ?').run(run.id);
      });
      return;
    }
    const line = feedLineFrom(event, this.#now());
    if (line === undefined) return;
    this.#db.writeSoon(() => {
      prepared(
        this.#db,
        `INSERT INTO activity_lines (at, kind, text, said_json, task_id, run_id) VALUES (?, ?, ?, ?, ?, ?)
        ON CONFLICT (run_id) WHERE run_id IS NOT NULL
          DO UPDATE SET kind = excluded.kind, text = excluded.text, said_json = excluded.said_json`,
      ).run(
        line.at,
        line.kind,
        line.text,
        line.said === undefined ? null : JSON.stringify(line.said),
        line.taskId ?? null,
        run?.id ?? null,
      );
      prepared(
        this.#db,
        `DELETE FROM activity_lines
        WHERE id <= (SELECT id FROM activity_lines ORDER BY id DESC LIMIT 1 OFFSET ${ACTIVITY_LINES_MAX})`,
      ).run();
    });
  }

  /** Forgets every line, those too that are still on their way to the disk. */
  clear(): void {
    this.#db.writeSoon(() => {
      prepared(this.#db, 'DELETE FROM activity_lines').run();
    });
  }

  /** Every line that is held, the oldest first, each with the key that its task has now. */
  recent(): FeedLine[] {
    return prepared(
      this.#db,
      `SELECT line.*, coalesce(task.key, line.task_key) AS shown_key
      FROM activity_lines line LEFT JOIN tasks task ON task.id = line.task_id ORDER BY line.id`,
    )
      .all()
      .map(readLine);
  }
}

function readLine(row: Row): FeedLine {
  const said = jsonColumn(row, 'said_json', saidSchema);
  const taskKey = optionalText(row, 'shown_key');
  return {
    kind: FEED_TONES.find((tone) => tone === row.kind) ?? 'info',
    text: textColumn(row, 'text'),
    ...(said && { said }),
    at: numberColumn(row, 'at'),
    ...(taskKey !== undefined && { taskKey }),
  };
}
