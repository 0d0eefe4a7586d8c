/*
 * Reads the usage ledger and shapes it for display without writing to it. For a summary, chargesIn
 * fetches the period's rows once, grouped by task, model and day, and daysOf, modelsOf, placesOf
 * and whereOf regroup that one array, so their amounts come from the same charges. The task list
 * and the task costs take a second path: chargedTasks adds up per task in SQL. Both paths take
 * their lower bound from periodStart, and a query's scope narrows either one to tasks, the
 * steerwright or other work.
 */
import { addUsageAmounts, EMPTY_USAGE_AMOUNT } from '../../../shared/records/usageAmount.ts';
import type {
  UsageAmount,
  UsageQuery,
  UsageSummary,
  UsageTaskCosts,
  UsageTasks,
  UsageTasksQuery,
  UsageWhere,
} from '../../../shared/records/usageSummary.ts';
import { numberColumn, optionalText, type Row, textColumn } from '../columns.ts';
import { prepared, type StatementSource } from '../statements.ts';
import { AMOUNT_COLUMNS, readAmount, STEERWRIGHT_USAGE } from './amountColumns.ts';

/** How models and their providers are called. */
export interface UsageNames {
  provider(provider: string): string;
  model(provider: string, id: string): string;
}

/** The naming by what the ledger itself holds. */
export const RECORDED_USAGE_NAMES: UsageNames = {
  provider: (provider) => provider,
  model: (_, id) => id,
};

/**
 * Counts of days that include today. The period 'all' has no entry, so periodStart must answer it
 * before looking here.
 */
const PERIOD_DAYS = { '7d': 7, '30d': 30 } as const;

/** What one task, or the steerwright, or other work was charged on one day for one model. */
interface Charge {
  readonly amount: UsageAmount;
  /**
   * The earliest moment in the group, in milliseconds; the summary's own since is the least of
   * these.
   */
  readonly since: number;
  /**
   * The local calendar date as SQLite writes it, YYYY-MM-DD. daysOf looks charges up by this text,
   * so it must match what localDate builds.
   */
  readonly date: string;
  readonly provider: string | undefined;
  readonly model: string | undefined;
  readonly place: 'task' | 'steerwright' | 'other';
  /**
   * Filled for every place: where no task was joined, the id and the key are the ledger's task_id
   * and the title is empty.
   */
  readonly task: ChargedTask;
}

interface ChargedTask {
  readonly id: string;
  readonly key: string;
  readonly title: string;
  readonly project: { readonly id: string; readonly name: string } | null;
  readonly kind: string | null;
}

/** Sums the ledger over a period: by day, by model and by where it went. */
export function usageSummary(
  db: StatementSource,
  query: UsageQuery,
  now = Date.now(),
  names = RECORDED_USAGE_NAMES,
): UsageSummary {
  const charges = chargesIn(db, query, now);
  // Null stands for no charges in the scope; Math.min over nothing would give Infinity.
  const since = charges.length === 0 ? null : Math.min(...charges.map((charge) => charge.since));
  return {
    query,
    total: sumOf(charges),
    since,
    days: daysOf(query, charges, since, now),
    models: modelsOf(charges, names),
    places: placesOf(charges),
    where: whereOf(charges),
    finished: finishedTasks(db, query, periodStart(query, now)),
    finishedEver: finishedTasks(db, query, 0),
  };
}

/** The tasks charged in the period, the newest first, so that a growing limit neither skips nor repeats one. */
export function usageTasks(db: StatementSource, query: UsageTasksQuery, now = Date.now()): UsageTasks {
  // Each row carries the same matching count, taken over all groups before LIMIT cuts them, so the
  // first row is enough to tell how many there are.
  const rows = chargedTasks(db, query, now, query.limit);
  return {
    query,
    tasks: rows.map((row) => {
      const { id, key, title, project } = readTask(row);
      const createdAt = numberColumn(row, 'created_at');
      return { id, task: { key, title, project }, createdAt, amount: readAmount(row) };
    }),
    matching: rows[0] === undefined ? 0 : numberColumn(rows[0], 'matching'),
  };
}

export function usageTaskCosts(db: StatementSource, query: UsageQuery, now = Date.now()): UsageTaskCosts {
  const tasks = chargedTasks(db, query, now).map((row) => {
    const { cost, priced, records } = readAmount(row);
    const { id, key } = readTask(row);
    // With 5 records of which 3 are priced, the cost covers only those 3 and is marked partial.
    return { id, key, cost, partial: priced < records };
  });
  return { query, tasks };
}

/** Local midnight of the period's first day, today being its last. */
function periodStart({ period }: UsageQuery, now: number): number {
  // Zero lies before any real record, so the same "at >= ?" serves for all time.
  if (period === 'all') return 0;
  const today = new Date(now);
  // On 10 March, '7d' gives day 10 - 7 + 1 = 4, and the 4th to the 10th are seven dates. A day of
  // zero or less rolls back into the month before, and counting in calendar days keeps to local
  // midnight where the clocks changed in between.
  return new Date(today.getFullYear(), today.getMonth(), today.getDate() - PERIOD_DAYS[period] + 1).getTime();
}

/**
 * The ledger is summed before anything is joined, so the joins only add names to finished sums.
 * They are left joins because a charge of the steerwright or of other work has no task row and
 * must still come through. The rows come ordered by their earliest moment, which the Map groupings
 * later keep as first-seen order.
 */
function chargesIn(db: StatementSource, query: UsageQuery, now: number): readonly Charge[] {
  const rows = prepared(
    db,
    `WITH charged AS (
      SELECT task_id, provider, model, date(at / 1000, 'unixepoch', 'localtime') AS date, min(at) AS since,
        ${AMOUNT_COLUMNS}
      FROM usage_records WHERE at >= ? GROUP BY task_id, provider, model, date
    )
    SELECT charged.*, task.id, task.key, task.title, project.id AS project_id, project.name AS project_name,
      json_extract(contract.value_json, '$.deliverable') AS deliverable,
      json_extract(routing.value_json, '$.kind') AS kind
    FROM charged
    LEFT JOIN tasks task ON task.id = charged.task_id
    LEFT JOIN projects project ON project.id = task.project_id
    LEFT JOIN task_contracts contract ON contract.task_id = task.id
    LEFT JOIN task_routing_requests routing ON routing.task_id = task.id
    ORDER BY since`,
  ).all(periodStart(query, now));
  // The place is worked out in readCharge and is no column, so the scope is applied here and not
  // in the SQL.
  return rows.map(readCharge).filter(({ place }) => query.scope === 'all' || query.scope === place);
}

function readCharge(row: Row): Charge {
  // Two ids are in play: task_id is what the ledger holds, while id comes from the joined task and
  // is null where there is none. The place is told from the joined id, then the ledger's id is put
  // over it for readTask.
  const charged = textColumn(row, 'task_id');
  return {
    amount: readAmount(row),
    since: numberColumn(row, 'since'),
    date: textColumn(row, 'date'),
    provider: optionalText(row, 'provider'),
    model: optionalText(row, 'model'),
    place: row.id !== null ? 'task' : charged === STEERWRIGHT_USAGE ? 'steerwright' : 'other',
    task: readTask({ ...row, id: charged }),
  };
}

/**
 * Serves the rows of both queries. Those from chargedTasks select neither deliverable nor kind,
 * and their callers leave the kind unused.
 */
function readTask(row: Row): ChargedTask {
  const id = textColumn(row, 'id');
  const projectId = optionalText(row, 'project_id');
  const name = optionalText(row, 'project_name');
  // A contract that delivers an operation outranks the kind that routing asked for; 'unclear'
  // later counts as no kind.
  const kind = row.deliverable === 'operation' ? 'operation' : optionalText(row, 'kind');
  return {
    id,
    key: optionalText(row, 'key') ?? id,
    title: optionalText(row, 'title') ?? '',
    project: projectId === undefined || name === undefined ? null : { id: projectId, name },
    kind: kind === undefined || kind === 'unclear' ? null : kind,
  };
}

/**
 * The inner join leaves out ledger rows without a task. SQLite takes a negative LIMIT as none, so
 * the default of -1 returns every task.
 */
function chargedTasks(db: StatementSource, query: UsageQuery, now: number, limit = -1): readonly Row[] {
  if (query.scope === 'steerwright' || query.scope === 'other') return [];
  return prepared(
    db,
    `SELECT task.id, task.key, task.title, task.created_at, project.id AS project_id,
      project.name AS project_name, ${AMOUNT_COLUMNS}, count(*) OVER () AS matching
    FROM usage_records JOIN tasks task ON task.id = usage_records.task_id
    LEFT JOIN projects project ON project.id = task.project_id
    WHERE usage_records.at >= ? GROUP BY task.id ORDER BY task.created_at DESC, task.id DESC LIMIT ?`,
  ).all(periodStart(query, now), limit);
}

/** Every date of the period, today included; over all time, from that of the earliest record. */
function daysOf(
  query: UsageQuery,
  charges: readonly Charge[],
  since: number | null,
  now: number,
): UsageSummary['days'] {
  // Over all time with no charge there is no first date to start from, while a fixed period still
  // lists its days with empty amounts.
  if (query.period === 'all' && since === null) return [];
  const first = new Date(query.period === 'all' && since !== null ? since : periodStart(query, now));
  const today = localDate(new Date(now));
  const charged = Map.groupBy(charges, ({ date }) => date);
  const days: UsageSummary['days'] = [];
  // Zero-padded dates sort as text in calendar order, and '' sorts before them all, so the loop
  // runs at least once and ends after pushing today. The number of days pushed so far is the
  // offset of the next one.
  for (let date = ''; date < today; ) {
    // Noon lies on the right date also where a day has no midnight.
    date = localDate(new Date(first.getFullYear(), first.getMonth(), first.getDate() + days.length, 12));
    days.push({ date, amount: sumOf(charged.get(date) ?? []) });
  }
  return days;
}

function localDate(day: Date): string {
  const [month, date] = [day.getMonth() + 1, day.getDate()].map((part) => String(part).padStart(2, '0'));
  return `${day.getFullYear()}-${month}-${date}`;
}

/** A record that names a provider or a model alone, as older ones do, says so. */
function modelsOf(charges: readonly Charge[], names: UsageNames): UsageSummary['models'] {
  const named = charges.filter(({ provider, model }) => provider !== undefined || model !== undefined);
  // A Map compares arrays by identity, so the pair is turned into text to serve as a key; a
  // missing half becomes null in it and stays apart from a named one.
  return [...Map.groupBy(named, ({ provider, model }) => JSON.stringify([provider, model])).values()].flatMap(
    (own) => {
      const [{ provider = '', model = '' } = {}] = own;
      // Provider 'p' with model 'm' gets the id 'p/m'; 'p' alone gets the id and name 'p' and is
      // marked as recorded.
      const recorded = provider === '' || model === '';
      return {
        id: recorded ? provider + model : `${provider}/${model}`,
        provider,
        providerName: names.provider(provider),
        name: recorded ? provider + model : names.model(provider, model),
        ...(recorded && { attribution: 'recorded' as const }),
        amount: sumOf(own),
        where: whereOf(own),
      };
    },
  );
}

function placesOf(charges: readonly Charge[]): UsageSummary['places'] {
  // A place without charges has no key in the grouped object, so its entry is left out below
  // instead of shown with an empty amount.
  const { task: tasks = [], steerwright, other } = Object.groupBy(charges, ({ place }) => place);
  return [
    ...Map.groupBy(tasks, ({ task }) => task.id)
      .values()
      .flatMap((own) => {
        // A task has a charge for each day and model, all carrying the same task fields, so the
        // first one speaks for the group.
        const [charge] = own;
        if (charge === undefined) return [];
        const { key, title, project } = charge.task;
        return [{ kind: 'task' as const, task: { key, title, project }, amount: sumOf(own) }];
      }),
    ...(steerwright ? [{ kind: 'steerwright' as const, amount: sumOf(steerwright) }] : []),
    ...(other ? [{ kind: 'other' as const, amount: sumOf(other) }] : []),
  ];
}

function whereOf(charges: readonly Charge[]): UsageWhere {
  const { task: tasks = [], steerwright = [], other = [] } = Object.groupBy(charges, ({ place }) => place);
  // Tasks without a project share the key undefined and come out as one entry whose project is
  // null.
  const projects = Map.groupBy(tasks, ({ task }) => task.project?.id).values();
  return {
    steerwright: sumOf(steerwright),
    projects: [...projects].map((own) => ({
      project: own[0]?.task.project ?? null,
      amount: sumOf(own),
      kinds: [...Map.groupBy(own, ({ task }) => task.kind)].map(([kind, alike]) => ({
        kind,
        amount: sumOf(alike),
      })),
    })),
    other: sumOf(other),
  };
}

function sumOf(charges: readonly Charge[]): UsageAmount {
  // No charges give EMPTY_USAGE_AMOUNT, which daysOf and whereOf rely on for days and places
  // without use.
  return charges.reduce((sum, { amount }) => addUsageAmounts(sum, amount), EMPTY_USAGE_AMOUNT);
}

/** Work that a crewmate brought to its end; what was dropped, or answered without one, doesn't count. */
function finishedTasks(db: StatementSource, { scope }: UsageQuery, since: number): number {
  // Finished work belongs to tasks, so the other two scopes have none to count.
  if (scope === 'steerwright' || scope === 'other') return 0;
  const row = prepared(
    db,
    `SELECT count(*) AS finished FROM tasks
    WHERE status = 'done' AND kind = 'work' AND started_at IS NOT NULL AND closed_at >= ?`,
  ).get(since);
  return row === undefined ? 0 : numberColumn(row, 'finished');
}
