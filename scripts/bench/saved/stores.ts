/*
 * Fills two databases that differ in how many closed tasks they hold and yields how much slower
 * the repeated reads become with the larger one. Each read must find equally many rows in both, so
 * that what is left to compare is the cost of the history behind them. Reads that do grow with the
 * history are measured on the larger record against a fixed limit. The readers that open the
 * database by its path come last, while the filling connection is still open.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { registerTaskSearch, selectClosedTasks } from '../../../src/core/recordReads/taskSearch.ts';
import { SqlEngine } from '../../../src/core/sql/sqlEngine.ts';
import { ActivityStore } from '../../../src/core/storage/activityStore.ts';
import { CardStore } from '../../../src/core/storage/cards/cardStore.ts';
import { DATABASE_FILE, openDatabase } from '../../../src/core/storage/database.ts';
import { ProjectTagStore } from '../../../src/core/storage/projectTagStore.ts';
import { ScheduleStore } from '../../../src/core/storage/schedules/scheduleStore.ts';
import { usageSummary } from '../../../src/core/storage/usage/usageReads.ts';
import { UsageStore } from '../../../src/core/storage/usage/usageStore.ts';
import { atMost, type Figure, medianMs, timeRatio } from '../../figures.ts';
import { repeatsFor } from './tasks.ts';

const OPEN_CARDS = 30;
const FEW_CLOSED = 1_000;
const MANY_CLOSED = 10_000;
const USAGE_OF_TASK = 10;
/**
 * A fixed moment, 15 June 2030 in UTC, since months count from 0. The filled records and the reads
 * that ask for recent hours thus agree whatever the clock says.
 */
const NOW = Date.UTC(2030, 5, 15);
const HOUR_MS = 3_600_000;

/**
 * The stores over one database, with its path and its open connection, which the caller has to
 * close.
 */
type Filled = ReturnType<typeof fill>;

/** The reads that the app repeats while it runs. Each answers how many rows it found. */
const READS: Readonly<Record<string, (record: Filled) => number>> = {
  'the cards on the stack': ({ cards }) => cards.listOpen().length,
  "a task's cards with their threads": ({ cards }) =>
    cards.forTask('open-1').flatMap(({ id }) => cards.messages(id)).length,
  'cards answered in the last hours': ({ cards }) =>
    cards.resolvedSince(NOW - 5 * HOUR_MS, 20, () => true).length,
  'the lines of Activity': ({ activity }) => activity.recent().length,
  'every automation': ({ schedules }) => schedules.list().length,
  "a project's tag by its name": ({ tags }) => Number(tags.named('scratch', 'billing') !== undefined),
  'what a task has cost': ({ usage }) => usage.byTask('closed-7').length,
};

export async function* measureStores(): AsyncGenerator<Figure> {
  const root = mkdtempSync(join(tmpdir(), 'ambrovex-bench-'));
  const few = fill(mkdtempSync(join(root, 'few-')), FEW_CLOSED);
  const many = fill(mkdtempSync(join(root, 'many-')), MANY_CLOSED);
  try {
    for (const [name, read] of Object.entries(READS)) {
      // A read that found nothing would be fast in both records and prove nothing, so zero counts
      // as a failure too.
      if (read(few) !== read(many) || read(few) === 0) throw new Error(`${name}: the two records differ`);
      // The count is found on the small record and used for both, so that the two sides do the
      // same number of reads.
      const repeats = await repeatsFor(() => read(few));
      const often = (record: Filled) => () => {
        for (let repeat = 0; repeat < repeats; repeat += 1) read(record);
      };
      const ratio = await timeRatio(often(few), often(many));
      yield atMost(`saved: ${name}, behind 10,000 closed tasks`, ratio, 'times as long as behind 1,000', 1.1);
    }
    // With the widest period and scope, the summary takes in the usage of the whole record.
    const summary = () => usageSummary(many.db, { period: 'all', scope: 'all' }, NOW);
    const tagged = () => many.tags.list('scratch');
    yield atMost("saved: a project's tags, which 10,000 tasks carry", await medianMs(tagged), 'ms', 20);
    yield atMost('saved: the summary of 100,000 records of usage', await medianMs(summary, 5), 'ms', 1_000);
    yield* measureReaders(many.path);
  } finally {
    few.db.close();
    many.db.close();
    rmSync(root, { recursive: true, force: true });
  }
}

/** What the two reading processes do, without the way there. */
async function* measureReaders(path: string): AsyncGenerator<Figure> {
  // Has its own way into the file and is closed before the next connection opens, so the two
  // readers are timed one after the other.
  const engine = new SqlEngine(path);
  const query = { sql: 'SELECT status, count(*) FROM v_tasks_v1 GROUP BY 1', views: ['v_tasks_v1'] };
  yield atMost('saved: a panel counts 10,000 tasks', await medianMs(() => engine.query(query)), 'ms', 50);
  engine.close();
  const db = new DatabaseSync(path, { readOnly: true });
  // The search needs this on the connection it runs on, so it comes before the first query.
  registerTaskSearch(db);
  // `boardSince` lies after the closing of every filled task, the latest of which closed an hour
  // earlier.
  const search = () => selectClosedTasks(db, { text: 'login 77', boardSince: NOW, limit: 50 });
  yield atMost('saved: a search through 10,000 closed tasks', await medianMs(search), 'ms', 100);
  db.close();
}

/**
 * Makes a record with the given number of closed tasks, and beside them the same open tasks, tag
 * and automation whatever that number is. Only what belongs to closed tasks grows, which the
 * comparison of the two records rests on.
 */
function fill(folder: string, closed: number) {
  const db = openDatabase(folder);
  const cards = new CardStore(db, () => NOW);
  const activity = new ActivityStore(db, () => NOW);
  const schedules = new ScheduleStore(db);
  const tags = new ProjectTagStore(db);
  const usage = new UsageStore(db);
  // One transaction for everything, as a commit for each of the many thousand rows would take far
  // longer.
  db.transaction(() => {
    // Written as plain SQL so that the times of opening and closing can be set freely.
    const addTask = db.prepare(
      `INSERT INTO tasks (id, key, title, project_id, status, created_at, closed_at)
      VALUES (?, ?, ?, 'scratch', ?, ?, ?)`,
    );
    // The card store's clock stands still at `NOW`, so the time a card was answered is set by hand
    // to lie in the past.
    const resolve = db.prepare('UPDATE cards SET resolved_at = ? WHERE id = ?');
    // Files one task with one card and one message on it. A closed task counts as closed at the
    // moment it was created, and its card as answered then; an open one keeps its card unanswered.
    const file = (id: string, at: number, isClosed: boolean) => {
      addTask.run(id, `SCR-${id}`, `Mend login ${id}`, isClosed ? 'done' : 'open', at, isClosed ? at : null);
      cards.upsert({
        id: `card-${id}-1`,
        taskId: id,
        author: 'crewmate',
        priority: 30,
        title: 'Which way?',
        meta: '',
        body: '<p>One or two?</p>'.repeat(20),
        actions: [{ id: 'one', label: 'One' }],
        status: 'ready',
        createdAt: at,
      });
      cards.appendMessage({ cardId: `card-${id}-1`, who: 'captain', text: 'Two.' });
      if (isClosed) resolve.run(at, `card-${id}-1`);
    };
    const model = { provider: 'xai', id: 'grok-5' };
    for (let index = 0; index < closed; index += 1) {
      // The closed tasks lie an hour apart, counted back from `NOW`. Index 0 closed one hour
      // before and index 9,999 closed 10,000 hours before. The last few hours therefore hold the
      // same tasks in both records, as the read of recently answered cards requires.
      const at = NOW - (index + 1) * HOUR_MS;
      file(`closed-${index}`, at, true);
      // Ten calls for each task make the 100,000 records of usage in the larger database.
      for (let call = 0; call < USAGE_OF_TASK; call += 1) {
        usage.record({ taskId: `closed-${index}`, model, at, usage: { input: 900, output: 80, cost: 0.01 } });
      }
      activity.record({ type: 'steerwright_note', text: 'Mended', taskId: `closed-${index}` });
    }
    for (let index = 0; index < OPEN_CARDS; index += 1) file(`open-${index}`, NOW, false);
    // Stored with a capital and looked up above as `billing`. If the case mattered, that read
    // would find nothing and stop the benchmark.
    tags.change({ op: 'add', projectId: 'scratch', name: 'Billing' });
    // Joins the tasks with the tags without a condition, so each task gets the tag. It has to
    // follow both, as rows added later would go without.
    db.exec(`INSERT INTO task_tags (task_id, tag_id, state, set_by, at)
      SELECT tasks.id, project_tags.id, 'on', 'captain', 1 FROM tasks, project_tags`);
    schedules.insert({
      id: 'k3j9x2ab',
      spec: { kind: 'every', minutes: 30 },
      prompt: 'Look at the releases',
      state: 'enabled',
      captainRequested: true,
      revision: 1,
      createdAt: NOW,
    });
  });
  return { path: join(folder, DATABASE_FILE), db, cards, activity, schedules, tags, usage };
}
