import { z } from 'zod';
import { INTELLIGENCE_LEVELS, type IntelligenceLevel } from '../../shared/records/workShape.ts';
import type { ModelRef } from '../session/contract.ts';
import type { AppDatabase } from './appDatabase.ts';
import { jsonColumn, numberColumn, optionalText, type Row, textColumn } from './columns.ts';
import { prepared } from './statements.ts';

/** Which account serves a task or the steerwright, and why. */
export interface AccountDecision {
  readonly taskId: string;
  readonly provider: string;
  /** Null when no account could. */
  readonly accountId: string | null;
  readonly reasons: readonly string[];
  readonly facts?: object;
}

/** Which model a task runs on, and why. */
export interface RoutingDecision {
  readonly taskId: string;
  /** Absent when no model could serve. */
  readonly choice?: ModelRef | undefined;
  /** The level that the work asked for, and the one that served. */
  readonly bucket: IntelligenceLevel;
  readonly served: IntelligenceLevel;
  readonly rule: string;
  readonly reasons: readonly string[];
  /** The choice is the model that the captain named. */
  readonly named?: true | undefined;
  /** What became of each model that was weighed. */
  readonly candidates?: readonly object[];
}

/** A decision that chose a model, as it was recorded. */
export interface ChosenModel extends Omit<RoutingDecision, 'choice' | 'candidates'> {
  readonly choice: ModelRef;
  readonly at: number;
}

/** Why somebody was or wasn't told of a crewmate: how its report was sorted, or what was done while it sat idle. */
export interface SupervisionOutcome {
  readonly taskId: string;
  readonly rule: string;
  readonly verdict: 'captain' | 'routine';
  readonly summary: string;
  /** What went out, with the words that a model is served for it. */
  readonly wake?: { readonly facts: { readonly kind: string }; readonly words: string } | undefined;
}

/** An outcome as it was recorded. */
export interface RecordedOutcome extends Pick<SupervisionOutcome, 'taskId' | 'rule' | 'verdict' | 'summary'> {
  readonly at: number;
  /** What the captain said when they had to hear of it and didn't; absent means that nobody said. */
  readonly missed?: string;
}

/** What one turn of the steerwright came to, for the tasks that it read of. */
export interface TurnDecision {
  /** What its tools did names this id. */
  readonly id: string;
  readonly taskIds: readonly string[];
  readonly trigger: string;
  /** The kinds of the wakes that it read, in order. */
  readonly read: readonly string[];
  readonly tools: readonly string[];
  /** Something reached a crewmate. */
  readonly delivered: boolean;
  readonly outcome: 'served' | 'failed';
  /** What became of the rows that it read. */
  readonly inbox: 'acknowledged' | 'released';
  /** Why it failed, without anything secret. */
  readonly error?: string;
}

/** How a message of the captain's was judged, without its words. */
export interface CorrectionDecision {
  /** Names the message. */
  readonly source: string;
  readonly taskId?: string | undefined;
  readonly answer: object;
}

const routingFacts = z.object({ named: z.literal(true).optional() });
const level = z.enum(INTELLIGENCE_LEVELS);

/** The decisions that the app made for the captain, each with its reasons. */
export class DecisionStore {
  readonly #db: AppDatabase;
  readonly #now: () => number;

  constructor(db: AppDatabase, now: () => number = Date.now) {
    this.#db = db;
    this.#now = now;
  }

  recordAccount({ taskId, provider, accountId, reasons, facts }: AccountDecision): void {
    const at = this.#now();
    this.#db.writeSoon(() => {
      prepared(
        this.#db,
        'INSERT INTO account_decisions (at, task_id, provider, account_id, reasons_json) VALUES (?, ?, ?, ?, ?)',
      ).run(at, taskId, provider, accountId, JSON.stringify(reasons));
      prepared(
        this.#db,
        `INSERT INTO decisions (at, kind, task_id, facts_json) VALUES (?, 'account', ?, ?)`,
      ).run(at, taskId, facts === undefined ? null : JSON.stringify(facts));
    });
  }

  recordRouting(decision: RoutingDecision): void {
    const { taskId, choice, bucket, served, rule, reasons, named, candidates = [] } = decision;
    const at = this.#now();
    this.#db.writeSoon(() => {
      prepared(
        this.#db,
        `INSERT INTO routing_decisions
          (at, task_id, provider, model, bucket, served, rule, reasons_json, facts_json)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      ).run(
        at,
        taskId,
        choice?.provider ?? null,
        choice?.id ?? null,
        bucket,
        served,
        rule,
        JSON.stringify(reasons),
        JSON.stringify({ kind: 'routing-candidates', named, candidates }),
      );
    });
  }

  /** Keeps a turn's decision on each task that it read of; one that read of none has a record of its own. */
  recordTurn({ taskIds, ...decision }: TurnDecision): void {
    const at = this.#now();
    for (const taskId of taskIds.length > 0 ? taskIds : [null]) {
      prepared(
        this.#db,
        `INSERT INTO decisions (at, kind, task_id, wake, facts_json) VALUES (?, 'turn', ?, ?, ?)`,
      ).run(at, taskId, decision.read[0] ?? null, JSON.stringify(decision));
    }
  }

  /** Keeps whether a message holds a correction; answers false for one that was judged before. */
  recordCorrection({ source, taskId, answer }: CorrectionDecision): boolean {
    const { changes } = prepared(
      this.#db,
      `INSERT OR IGNORE INTO decisions (at, kind, task_id, wake, facts_json)
      VALUES (?, 'correction', ?, ?, ?)`,
    ).run(this.#now(), taskId ?? null, source, JSON.stringify(answer));
    return changes > 0;
  }

  /** Records the outcome and then does what was decided, in one step: both are kept, or neither. */
  recordSupervision(outcome: SupervisionOutcome, act: () => void = () => {}): void {
    const { taskId, rule, verdict, summary, wake } = outcome;
    this.#db.transaction(() => {
      prepared(
        this.#db,
        `INSERT INTO supervision_outcomes (at, task_id, rule, verdict, words, facts_json, summary, wake_kind)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
      ).run(
        this.#now(),
        taskId,
        rule,
        verdict,
        wake?.words ?? null,
        wake === undefined ? null : JSON.stringify(wake.facts),
        summary,
        wake?.facts.kind ?? null,
      );
      act();
    });
  }

  /** The newest outcomes, the newest first. */
  recentSupervision(limit: number): readonly RecordedOutcome[] {
    return prepared(this.#db, 'SELECT * FROM supervision_outcomes ORDER BY id DESC LIMIT ?')
      .all(limit)
      .map((row) => {
        const missed = optionalText(row, 'missed_note');
        return {
          at: numberColumn(row, 'at'),
          taskId: textColumn(row, 'task_id'),
          rule: textColumn(row, 'rule'),
          verdict: row.verdict === 'captain' ? 'captain' : 'routine',
          summary: optionalText(row, 'summary') ?? '',
          ...(missed !== undefined && { missed }),
        };
      });
  }

  /** When somebody last weighed what goes on at a task. */
  lastSupervised(taskId: string): number | undefined {
    const sql = 'SELECT at FROM supervision_outcomes WHERE task_id = ? ORDER BY id DESC LIMIT 1';
    const row = prepared(this.#db, sql).get(taskId);
    return row && numberColumn(row, 'at');
  }

  /** The rule by which a crewmate's newest report was sorted, or its last idle time was weighed. */
  lastRule(taskId: string): string | undefined {
    const sql = 'SELECT rule FROM supervision_outcomes WHERE task_id = ? ORDER BY id DESC LIMIT 1';
    const row = prepared(this.#db, sql).get(taskId);
    return row && textColumn(row, 'rule');
  }

  /** Marks the task's newest routine outcome as one that the captain had to hear of; answers whether there is one. */
  flagMissedEscalation(taskId: string, note: string): boolean {
    const { changes } = prepared(
      this.#db,
      `UPDATE supervision_outcomes SET missed_escalation = 1, missed_note = ?, missed_at = ?
      WHERE id = (SELECT max(id) FROM supervision_outcomes WHERE task_id = ? AND verdict = 'routine')`,
    ).run(note, this.#now(), taskId);
    return changes > 0;
  }

  /** The task's newest decision that chose a model, or the newest up to a time. */
  chosenModel(taskId: string, until = Number.MAX_SAFE_INTEGER): ChosenModel | undefined {
    const row = prepared(
      this.#db,
      `SELECT * FROM routing_decisions WHERE task_id = ? AND model IS NOT NULL AND at <= ?
      ORDER BY id DESC LIMIT 1`,
    ).get(taskId, until);
    return row && chosenModelOf(row);
  }

  /** The provider of an account that served the task, also once the account is gone. */
  providerServed(taskId: string, accountId: string): string | undefined {
    const row = prepared(
      this.#db,
      `SELECT provider FROM account_decisions WHERE task_id = ? AND account_id = ? ORDER BY id DESC LIMIT 1`,
    ).get(taskId, accountId);
    return row && textColumn(row, 'provider');
  }

  /** When each account was last chosen for a task. */
  accountsLastChosen(): ReadonlyMap<string, number> {
    const rows = prepared(
      this.#db,
      `SELECT account_id, max(at) AS at FROM account_decisions WHERE account_id IS NOT NULL GROUP BY account_id`,
    ).all();
    return new Map(rows.map((row) => [textColumn(row, 'account_id'), numberColumn(row, 'at')]));
  }
}

/** Nothing for a row that another build wrote in words that this one doesn't know. */
function chosenModelOf(row: Row): ChosenModel | undefined {
  const [bucket, served] = [level.safeParse(row.bucket), level.safeParse(row.served)];
  if (!bucket.success || !served.success) return undefined;
  return {
    taskId: textColumn(row, 'task_id'),
    choice: { provider: textColumn(row, 'provider'), id: textColumn(row, 'model') },
    bucket: bucket.data,
    served: served.data,
    rule: textColumn(row, 'rule'),
    reasons: jsonColumn(row, 'reasons_json', z.array(z.string())) ?? [],
    at: numberColumn(row, 'at'),
    ...(jsonColumn(row, 'facts_json', routingFacts)?.named && { named: true }),
  };
}
