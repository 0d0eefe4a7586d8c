/*
 * Keeps repositories as rows of a SQLite table and turns each row back into a RepoView. Reads join
 * in the cost limit, which lies in a table of its own, and pass through readRepo, where many
 * columns have a fallback or are left out when they hold nothing usable. Adding and updating share
 * #write, which splits host and noChecks over two columns each, and both end by reading the row
 * back, so the caller gets what was saved. Batches bypass this path: they are plain text that
 * RepoView doesn't carry.
 */
import { costLimitSchema } from '../../shared/records/costLimit.ts';
import {
  contributionRouteSchema,
  type RepoView,
  repoSetupKindSchema,
  repoViewSchema,
} from '../../shared/records/repo.ts';
import { repoDeliverySchema, repoKindSchema } from '../../shared/records/taskPolicies.ts';
import { RIGORS } from '../../shared/records/workShape.ts';
import type { AppDatabase } from './appDatabase.ts';
import { flagColumn, jsonColumn, optionalNumber, optionalText, type Row, textColumn } from './columns.ts';
import { writeCostLimit } from './costStore.ts';
import { projectIdOfRepo } from './projectKey.ts';
import { prepared } from './statements.ts';
import { knownWord, textOrNull, updateRow } from './tasks/savedFields.ts';

/**
 * The three left out are written by the INSERT in add alone, so no patch can change them.
 */
type Changeable = Omit<RepoView, 'id' | 'setupKind' | 'kind'>;

/** What of a repository can change. Null clears a field that can be absent, and undefined leaves one as it is. */
export type RepoPatch = {
  /**
   * A field whose type admits undefined takes null as well. Any other takes null only if its own
   * type has it, as costLimit does.
   */
  readonly [Field in keyof Changeable]?:
    | Changeable[Field]
    | ([undefined] extends [Changeable[Field]] ? null : never)
    | undefined;
};

/**
 * From the patch's field to its column. costLimit is missing because it goes to cost_limits, and
 * host and noChecks because #write splits them first.
 */
const COLUMNS = {
  name: 'name',
  path: 'path',
  projectId: 'project_id',
  origin: 'origin',
  forgeKind: 'forge_kind',
  forgeHost: 'forge_host',
  delivery: 'delivery',
  autonomy: 'autonomy',
  rigor: 'rigor',
  runsOn: 'runs_on',
  scope: 'scope',
  contribution: 'contribution_json',
  noChecksAt: 'no_checks_at',
  noChecksBy: 'no_checks_by',
  batchGap: 'batch_gap',
  disclosure: 'disclosure',
};

/**
 * The schema of "by" alone, without its optional wrapper, because no_checks_by holds just that
 * part as JSON.
 */
const noChecksBySchema = repoViewSchema.shape.noChecks.unwrap().shape.by.unwrap();

/** Limits lie together, whether they are a repository's or a task's. */
const REPOS = `SELECT repos.*, cost_limits.limit_json FROM repos
  LEFT JOIN cost_limits ON cost_limits.scope = 'project' AND cost_limits.id = repos.id`;

/** The rows of the registered repositories. Whoever registers and configures them is the one writer. */
export class RepoStore {
  readonly #db: AppDatabase;

  constructor(db: AppDatabase) {
    this.#db = db;
  }

  /** Those added first come first. */
  list(): readonly RepoView[] {
    // Equal times fall back to rowid, so the order stays the same from one read to the next.
    return prepared(this.#db, `${REPOS} ORDER BY repos.created_at, repos.rowid`).all().map(readRepo);
  }

  get(id: string): RepoView | undefined {
    const row = prepared(this.#db, `${REPOS} WHERE repos.id = ?`).get(id);
    return row && readRepo(row);
  }

  ofProject(projectId: string): readonly RepoView[] {
    // Filters after reading, not in SQL: a row without a project_id gets its project from
    // projectIdOfRepo, and a WHERE on the column would miss it.
    return this.list().filter((repo) => repo.projectId === projectId);
  }

  add(repo: RepoView, at: number): RepoView {
    const { id, name, path, kind, setupKind, ...fields } = repo;
    return this.#db.transaction(() => {
      prepared(
        this.#db,
        'INSERT INTO repos (id, name, path, kind, setup_kind, created_at) VALUES (?, ?, ?, ?, ?, ?)',
      ).run(id, name, path, kind, setupKind ?? null, at);
      // The row has to exist by now, since the remaining fields are written as an update of it.
      this.#write(id, fields);
      return this.#known(id);
    });
  }

  update(id: string, patch: RepoPatch): RepoView {
    return this.#db.transaction(() => {
      this.#write(id, patch);
      // An id without a row throws here, still inside the transaction's callback.
      return this.#known(id);
    });
  }

  /** What is saved of its batches, as text: whoever owns them reads it. */
  batches(id: string): string | undefined {
    const row = prepared(this.#db, 'SELECT batch_json FROM repos WHERE id = ?').get(id);
    return row && optionalText(row, 'batch_json');
  }

  saveBatches(id: string, text: string | null): void {
    // Null clears the column and so takes the repository out of withBatches. An unknown id changes
    // nothing.
    prepared(this.#db, 'UPDATE repos SET batch_json = ? WHERE id = ?').run(text, id);
  }

  /** The ids of those with something saved of their batches. */
  withBatches(): readonly string[] {
    const rows = prepared(this.#db, 'SELECT id FROM repos WHERE batch_json IS NOT NULL').all();
    return rows.map((row) => textColumn(row, 'id'));
  }

  remove(id: string): void {
    this.#db.transaction(() => {
      // The limit lies outside the repository's row, so deleting that row doesn't cover it.
      writeCostLimit(this.#db, 'project', id, null);
      prepared(this.#db, 'DELETE FROM repos WHERE id = ?').run(id);
    });
  }

  /**
   * Undefined and null part ways here. An undefined host adds no keys, so both its columns stay as
   * they are, while a null host empties both. A noChecks of { at: 5 } writes 5 and empties
   * no_checks_by, so nobody named earlier lingers beside the new time.
   */
  #write(id: string, { host, noChecks, costLimit, ...fields }: RepoPatch): void {
    if (costLimit !== undefined) writeCostLimit(this.#db, 'project', id, costLimit);
    updateRow(this.#db, 'repos', { column: 'id', value: id }, COLUMNS, {
      ...fields,
      ...(host !== undefined && { forgeKind: host?.kind ?? null, forgeHost: host?.name ?? null }),
      ...(noChecks !== undefined && {
        noChecksAt: noChecks?.at ?? null,
        noChecksBy: noChecks?.by ? JSON.stringify(noChecks.by) : null,
      }),
    });
  }

  #known(id: string): RepoView {
    const repo = this.get(id);
    if (repo === undefined) throw new Error(`There is no repository "${id}"`);
    return repo;
  }
}

/** A word of another version reads as what changes least: nothing is sent anywhere, and the captain is asked. */
function readRepo(row: Row): RepoView {
  const id = textColumn(row, 'id');
  const setupKind = knownWord(repoSetupKindSchema.options, row, 'setup_kind');
  const contribution = jsonColumn(row, 'contribution_json', contributionRouteSchema);
  // The time decides whether there is a noChecks at all; a saved "by" without it is dropped. The
  // test is against undefined, so a time of 0 counts, as does a batchGap of 0.
  const noChecksAt = optionalNumber(row, 'no_checks_at');
  const noChecksBy = jsonColumn(row, 'no_checks_by', noChecksBySchema);
  const batchGap = optionalNumber(row, 'batch_gap');
  const disclosure = textOrNull(row, 'disclosure');
  return {
    id,
    name: textColumn(row, 'name'),
    path: textColumn(row, 'path'),
    projectId: optionalText(row, 'project_id') ?? projectIdOfRepo(id),
    kind: knownWord(repoKindSchema.options, row, 'kind') ?? 'project',
    origin: textOrNull(row, 'origin'),
    host: readHost(row),
    delivery: knownWord(repoDeliverySchema.options, row, 'delivery') ?? 'local-only',
    autonomy: flagColumn(row, 'autonomy'),
    rigor: knownWord(RIGORS, row, 'rigor') ?? 'standard',
    costLimit: jsonColumn(row, 'limit_json', costLimitSchema) ?? null,
    runsOn: textOrNull(row, 'runs_on'),
    scope: textOrNull(row, 'scope'),
    ...(setupKind && { setupKind }),
    ...(contribution && { contribution }),
    ...(noChecksAt !== undefined && {
      noChecks: { at: noChecksAt, ...(noChecksBy && { by: noChecksBy }) },
    }),
    ...(batchGap !== undefined && { batchGap }),
    ...(disclosure !== null && { disclosure }),
  };
}

function readHost(row: Row): RepoView['host'] {
  // Both columns are judged as one value: a pair that the schema refuses gives null instead of
  // failing the whole row.
  const saved = { kind: row.forge_kind, name: row.forge_host };
  return repoViewSchema.shape.host.safeParse(saved).data ?? null;
}
