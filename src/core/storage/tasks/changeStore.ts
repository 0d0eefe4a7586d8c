import { z } from 'zod';
import type { TaskRecord } from '../../../shared/records/task.ts';
import type { AppDatabase } from '../appDatabase.ts';
import { numberColumn, textColumn } from '../columns.ts';
import { prepared } from '../statements.ts';
import { numberOrNull, readFields, textOrNull } from './savedFields.ts';

/** The change that a task carries into its project. */
export interface TaskChange {
  readonly taskId: string;
  readonly repoId: string | null;
  readonly branch: string | null;
  readonly prNumber: number | null;
  readonly prUrl: string | null;
  readonly label: string | null;
  readonly updatedAt: number;
  /** The versions that are named of it, by what each is named for. */
  readonly versions: ReadonlyMap<string, string>;
}

const changeReceiptSchema = z.looseObject({
  /** Such as "merged". */
  outcome: z.string(),
  head: z.string().optional(),
  sha: z.string().optional(),
  at: z.number().optional(),
});
export type ChangeReceipt = z.infer<typeof changeReceiptSchema>;

/** A change that a task reviews, beside the one that it carries itself. */
export interface ReviewedChange {
  readonly prNumber: number;
  readonly repoId: string | null;
  readonly prUrl: string | null;
  readonly label: string | null;
  /** What came of it. */
  readonly receipt?: ChangeReceipt | undefined;
}

/** What the delivery facts say of a task's change, put where the change can be found by its pull request. */
export class ChangeStore {
  readonly #db: AppDatabase;

  constructor(db: AppDatabase) {
    this.#db = db;
  }

  get(taskId: string): TaskChange | undefined {
    const row = prepared(this.#db, 'SELECT * FROM changes WHERE task_id = ?').get(taskId);
    if (row === undefined) return undefined;
    const versions = prepared(
      this.#db,
      'SELECT fact, head_sha FROM change_versions WHERE task_id = ? ORDER BY fact',
    ).all(taskId);
    return {
      taskId,
      repoId: textOrNull(row, 'repo_id'),
      branch: textOrNull(row, 'branch'),
      prNumber: numberOrNull(row, 'pr_number'),
      prUrl: textOrNull(row, 'pr_url'),
      label: textOrNull(row, 'label'),
      updatedAt: numberColumn(row, 'updated_at'),
      versions: new Map(
        versions.map((version) => [textColumn(version, 'fact'), textColumn(version, 'head_sha')]),
      ),
    };
  }

  reviewed(taskId: string): readonly ReviewedChange[] {
    const sql = 'SELECT * FROM reviewed_changes WHERE task_id = ? ORDER BY created_at, pr_number';
    return prepared(this.#db, sql)
      .all(taskId)
      .map((row) => {
        const receipt = readFields(row, 'receipt_json', changeReceiptSchema) ?? undefined;
        return {
          prNumber: numberColumn(row, 'pr_number'),
          repoId: textOrNull(row, 'repo_id'),
          prUrl: textOrNull(row, 'pr_url'),
          label: textOrNull(row, 'label'),
          ...(receipt && { receipt }),
        };
      });
  }

  /** Keeps a reviewed change; the receipt that it has stays until another is given. */
  saveReviewed(taskId: string, change: ReviewedChange, now: number): void {
    const { prNumber, repoId, prUrl, label, receipt } = change;
    const sql = `INSERT INTO reviewed_changes
        (task_id, pr_number, repo_id, pr_url, label, receipt_json, created_at, updated_at)
      VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?7)
      ON CONFLICT (task_id, pr_number) DO UPDATE SET repo_id = ?3, pr_url = ?4, label = ?5,
        receipt_json = coalesce(?6, receipt_json), updated_at = ?7`;
    const saved = receipt === undefined ? null : JSON.stringify(receipt);
    prepared(this.#db, sql).run(taskId, prNumber, repoId, prUrl, label, saved, now);
  }

  /** Writes the change that a task's saved facts describe, and keeps none that they don't; the facts stay where they are. */
  project(task: TaskRecord): void {
    const { id, repoId, branch, delivery, updatedAt } = task;
    const { prNumber, prUrl, changeLabel } = delivery ?? {};
    prepared(this.#db, 'DELETE FROM change_versions WHERE task_id = ?').run(id);
    if (branch === '' && prNumber === undefined) {
      prepared(this.#db, 'DELETE FROM changes WHERE task_id = ?').run(id);
      return;
    }
    const sql = `INSERT INTO changes (task_id, repo_id, branch, pr_number, pr_url, label, created_at, updated_at)
      VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?7)
      ON CONFLICT (task_id) DO UPDATE SET repo_id = ?2, branch = ?3, pr_number = ?4, pr_url = ?5, label = ?6,
        updated_at = ?7`;
    prepared(this.#db, sql).run(
      id,
      repoId,
      branch || null,
      prNumber ?? null,
      prUrl ?? null,
      changeLabel ?? null,
      updatedAt,
    );
    // While another pull request is selected, the readings may be of that one.
    const readOn = delivery?.checkTarget === undefined ? (prNumber ?? null) : null;
    for (const [fact, head] of versionsNamedIn(task)) {
      prepared(
        this.#db,
        'INSERT INTO change_versions (task_id, fact, head_sha, pr_number) VALUES (?, ?, ?, ?)',
      ).run(id, fact, head, readOn);
    }
  }
}

function versionsNamedIn({ delivery }: TaskRecord): readonly (readonly [fact: string, head: string])[] {
  const named = [
    ['delivered', delivery?.headSha],
    ['watched', delivery?.ciWatch?.head],
    ['validated', delivery?.validationHead],
    ['reviewed', delivery?.reviewSha],
    ['review-carried', delivery?.reviewCarrySha],
  ] as const;
  return named.flatMap(([fact, head]) => (head === undefined ? [] : [[fact, head] as const]));
}
