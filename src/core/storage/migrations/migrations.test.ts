/*
 * Checks the migrations by running them on real SQLite databases, in memory or in temporary
 * folders. The usual path is to open a database at an older version, write rows as that version
 * held them, upgrade it with `openDatabase` or `migrate`, and read the rows back. Other tests
 * compare whole schemas and ledgers, so that a file upgraded in stages, or after a kill, ends up
 * like a fresh one. Rows pass through `plain` before they are compared with object literals.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { type AppDatabase, DATABASE_VERSION, openDatabase, openInMemoryDatabase } from '../database.ts';
import { migrate } from '../migrate.ts';
import * as boundaries from './index.ts';
import { addColumn, MIGRATIONS } from './index.ts';

test('each step stands at its number, and a named boundary is one of them', () => {
  // `DATABASE_VERSION` is the length of the list, which equals the newest number only while the
  // versions run 1, 2, 3 without a gap, a repeat or a swap.
  assert.deepEqual(
    MIGRATIONS.map((migration) => migration.version),
    MIGRATIONS.map((_, index) => index + 1),
  );
  // Picks the boundaries up by the ending of their names, so a newly exported one is checked
  // without a change here. `DATABASE_VERSION` is left out because it moves with each new step.
  const named = Object.entries(boundaries).flatMap(([name, value]) =>
    name.endsWith('_VERSION') && name !== 'DATABASE_VERSION' ? [Number(value)] : [],
  );
  // Two names for one step would make the set smaller than the list.
  assert.equal(new Set(named).size, named.length);
  // A value that isn't a number becomes NaN and fails both comparisons.
  assert.ok(named.every((version) => version >= 1 && version <= DATABASE_VERSION));
  assert.equal(boundaries.REVIEW_EDGES_VERSION, 107);
});

test('a file upgraded one version at a time has the schema and the ledger of a fresh one', (t) => {
  const folder = temporaryFolder(t);
  // Each round opens the file at one version more and closes it, so each step meets a file that
  // was saved and reopened. The fresh database below takes all the steps in one opening.
  for (let version = 1; version <= DATABASE_VERSION; version += 1) openDatabase(folder, version).close();
  const stepped = openDatabase(folder);
  const fresh = openInMemoryDatabase();
  assert.deepEqual(schemaOf(stepped), schemaOf(fresh));
  assert.deepEqual(ledgerOf(stepped), ledgerOf(fresh));
  // After all those openings there is still one scratch project, and its counter still stands at
  // 1.
  assert.deepEqual(stepped.prepare('SELECT id, key, name, next_seq FROM projects').all().map(plain), [
    { id: 'scratch', key: 'SCR', name: 'Scratch', next_seq: 1 },
  ]);
  stepped.close();
});

test('no step that files have received is changed: a change is a new step', () => {
  // Stops at 107, so later steps can be added without touching the digest, while a change to the
  // schema SQL of an earlier one shows.
  const db = openInMemoryDatabase(107);
  // Views are left out, so they may change freely. The fixed order keeps the digest independent of
  // the order of creation.
  const tables = db.prepare("SELECT sql FROM sqlite_schema WHERE type <> 'view' ORDER BY type, name").all();
  // Hashes the SQL text as SQLite stores it, so even different spacing inside a CREATE statement
  // gives another digest.
  const digest = createHash('sha256')
    .update(JSON.stringify(tables.map((table) => table.sql)))
    .digest('hex');
  assert.equal(digest, '948c8da73d60005fc3f3e33e503cb5de986cb31160787b82b8ae032e6895617d');
});

/** Rows as releases of these versions left them. */
const SAVED: Readonly<Record<number, string>> = {
  16: `
    INSERT INTO repos (id, name, path) VALUES ('r1', 'Web shop', '/code/shop');
    INSERT INTO tasks (id, kind, title, prompt, repo_id, repo_dir, worktree_dir, branch, status, created_at) VALUES
      ('t1', 'work', 'Mend the cart', 'Please mend it', 'r1', '/code/shop', '/wt/t1', 'zw/t1', 'running', 10),
      ('t2', 'work', 'Old question', '', NULL, '', '', '', 'answered', 20),
      ('t3', 'work', 'Held', '', 'gone', '', '', '', 'paused', 30),
      ('t4', 'work', 'Second', '', 'r1', '', '', '', 'queued', 40);
    INSERT INTO captain_asks (id, text, at) VALUES ('a1', 'mend the cart', 5);
    INSERT INTO inbox (recipient, payload, created_at) VALUES ('t1', 'Go on with "this"', 11)`,
  28: `
    INSERT INTO cards (id, task_id, kind, priority, title, meta, body, actions_json, status, created_at, resolved_at) VALUES
      ('whole', 't1', 'decision', 1, 'Pick', '', '', '[{"id":"merge-pr"},{"id":"later"}]', 'ready', 1, NULL),
      ('cut', 't1', 'decision', 1, 'Pick', '', '', '[{"id":"merge-pr"', 'ready', 2, NULL),
      ('object', 't1', 'decision', 1, 'Pick', '', '', '{"id":"merge-pr"}', 'ready', 3, NULL),
      ('closed', 't1', 'decision', 1, 'Pick', '', '', '[{"id":"merge-pr"}]', 'ready', 4, 5);
    INSERT INTO card_messages (card_id, who, text, at) VALUES
      ('whole', 'captain', 'Why?', 6), ('whole', 'host', 'revised: Pick', 7), ('cut', 'captain', 'Hm', 8),
      ('cut', 'crewmate', 'Because', 9)`,
  59: `INSERT INTO schedules (id, spec_kind, interval_minutes, prompt, next_fire, created_at)
      VALUES ('every30', 'every', 30, 'Look', 100, 1)`,
  84: `INSERT INTO task_links (from_id, to_id, type, actor, created_at) VALUES
      ('a', 'b', 'blocks', 'steerwright', 1), ('a', 'c', 'related', 'captain', 2)`,
  113: `INSERT INTO tasks (id, title, status, created_at, updated_at, gate_json) VALUES
      ('time', 'T', 'open', 1, 1, '{"kind":"at-time","until":9}'),
      ('sign-in', 'T', 'active', 2, 2, '{"kind":"captain","ref":"forge-sign-in:host.test"}'),
      ('card', 'T', 'open', 3, 3, '{"kind":"captain","ref":"card-1"}'),
      ('cut', 'T', 'open', 4, 4, '{"kind":"at-ti')`,
};

/**
 * Each saved version has its own block, matched to its rows in `SAVED`. A new entry there needs a
 * block here, or its rows go unchecked.
 */
function assertUpgraded(db: AppDatabase, savedAt: number): void {
  const one = (sql: string) => db.prepare(sql).all().map(plain);
  if (savedAt === 16) {
    // One old status becomes several fields: 'running' turns into active with activity running,
    // 'queued' into open, 'answered' into done with a closing reason. Keys count within each
    // project, so t1 and t4 of 'Web shop' become WS-1 and WS-2. t2 has no repository and t3 names
    // one that isn't saved, so both go to scratch.
    assert.deepEqual(
      one(
        'SELECT id, key, project_id, status, activity, closed_reason, workspace_state FROM task_records ORDER BY id',
      ),
      [
        {
          id: 't1',
          key: 'WS-1',
          project_id: 'proj-r1',
          status: 'active',
          activity: 'running',
          closed_reason: null,
          workspace_state: 'present',
        },
        {
          id: 't2',
          key: 'SCR-1',
          project_id: 'scratch',
          status: 'done',
          activity: null,
          closed_reason: 'answered',
          workspace_state: 'none',
        },
        {
          id: 't3',
          key: 'SCR-2',
          project_id: 'scratch',
          status: 'paused',
          activity: null,
          closed_reason: null,
          workspace_state: 'none',
        },
        {
          id: 't4',
          key: 'WS-2',
          project_id: 'proj-r1',
          status: 'open',
          activity: null,
          closed_reason: null,
          workspace_state: 'none',
        },
      ],
    );
    // The row was saved without `updated_at` and takes its creation time, 10.
    assert.deepEqual(
      one("SELECT prompt, worktree_dir, branch, updated_at FROM task_records WHERE id = 't1'"),
      [{ prompt: 'Please mend it', worktree_dir: '/wt/t1', branch: 'zw/t1', updated_at: 10 }],
    );
    // Two tasks took numbers 1 and 2 in each project, so both counters stand at 3.
    assert.deepEqual(one('SELECT key, next_seq FROM projects ORDER BY key'), [
      { key: 'SCR', next_seq: 3 },
      { key: 'WS', next_seq: 3 },
    ]);
    assert.deepEqual(one('SELECT delivery, turn_state FROM captain_asks'), [
      { delivery: 'legacy', turn_state: 'closed' },
    ]);
    // The bare text is wrapped in JSON, and its quotation marks must come through escaped.
    assert.deepEqual(one('SELECT payload FROM inbox'), [
      { payload: '{"v":1,"text":"Go on with \\"this\\""}' },
    ]);
    // Only t1 was saved with a branch; t4 is in the same repository but its branch is blank, so it
    // gets no change.
    assert.deepEqual(one('SELECT task_id, branch FROM changes'), [{ task_id: 't1', branch: 'zw/t1' }]);
    assert.deepEqual(one("SELECT value FROM settings WHERE key = 'keyboard'"), [], 'known keys stay');
  }
  if (savedAt === 28) {
    // In 'whole' the captain's question is followed only by a host line, so it still awaits an
    // answer; in 'cut' a crewmate has replied. The actions stay exactly as saved, even the text
    // that was cut short.
    assert.deepEqual(one('SELECT id, actions_json, awaiting FROM cards ORDER BY created_at'), [
      { id: 'whole', actions_json: '[{"id":"merge-pr"},{"id":"later"}]', awaiting: 'answer' },
      { id: 'cut', actions_json: '[{"id":"merge-pr"', awaiting: null },
      { id: 'object', actions_json: '{"id":"merge-pr"}', awaiting: null },
      { id: 'closed', actions_json: '[{"id":"merge-pr"}]', awaiting: null },
    ]);
    // Of the four cards only 'whole' is noted: 'cut' doesn't parse, 'object' holds no list, and
    // 'closed' is already resolved.
    assert.deepEqual(one('SELECT card_id, action_ids_json FROM card_effect_backfill'), [
      { card_id: 'whole', action_ids_json: '["merge-pr","later"]' },
    ]);
  }
  if (savedAt === 59) {
    assert.deepEqual(one('SELECT interval_minutes, captain_requested FROM schedules'), [
      { interval_minutes: 30, captain_requested: 0 },
    ]);
  }
  if (savedAt === 84) {
    assert.deepEqual(one('SELECT type, holds_merge FROM task_links ORDER BY created_at'), [
      { type: 'blocks', holds_merge: 1 },
      { type: 'related', holds_merge: 0 },
    ]);
  }
  if (savedAt === 113) {
    // 'time' isn't held by the captain, and 'sign-in' is but its ref starts with 'forge-sign-in:',
    // so both copy their gate. 'card' waits on a card and 'cut' isn't valid JSON, so their hold
    // stays NULL, which equals nothing in SQL and drops them here.
    assert.deepEqual(one('SELECT id FROM tasks WHERE hold_json = gate_json ORDER BY created_at'), [
      { id: 'time' },
      { id: 'sign-in' },
    ]);
  }
}

// Object keys are strings, while `assertUpgraded` compares with `===`, so they are turned back
// into numbers.
for (const savedAt of Object.keys(SAVED).map(Number)) {
  test(`rows saved at version ${savedAt} read the same after an upgrade that was killed and begun again`, (t) => {
    const folder = temporaryFolder(t);
    const old = openDatabase(folder, savedAt);
    old.exec(SAVED[savedAt] ?? '');
    const before = schemaOf(old);
    old.close();

    // The kill needs a process of its own, since SIGKILL ends it with no chance to clean up. The
    // child replaces `exec` and dies when it is handed the UPDATE of step 115, so the versions in
    // `SAVED` must be below 115 and the text it looks for must match that step. Code given with
    // `-e` has no file beside which to resolve an import, so the module's URL goes in through the
    // environment.
    const killed = spawnSync(process.execPath, ['--input-type=module-typescript', '-e', KILLED_UPGRADE], {
      env: {
        ...process.env,
        SAVED_FOLDER: folder,
        DATABASE: new URL('../database.ts', import.meta.url).href,
      },
      encoding: 'utf8',
    });
    // A child that fails early or finishes the upgrade has no signal, and its error output then
    // becomes the message.
    assert.equal(killed.signal, 'SIGKILL', killed.stderr);
    // Opened at the old version so that no step runs: the schema must equal the one before the
    // kill, and the ledger must hold one row for each old step. This shows that the steps before
    // the kill were rolled back with it.
    const stopped = openDatabase(folder, savedAt);
    assert.deepEqual(schemaOf(stopped), before);
    assert.equal(ledgerOf(stopped).length, savedAt);
    stopped.close();

    // The second upgrade starts from the saved version again and must reach the schema of a fresh
    // database.
    const upgraded = openDatabase(folder);
    assert.deepEqual(schemaOf(upgraded), schemaOf(openInMemoryDatabase()));
    assertUpgraded(upgraded, savedAt);
    upgraded.close();
  });
}

/** Opens the folder and dies at one of the last steps, when the views are gone and most rows have moved. */
const KILLED_UPGRADE = `
  const { AppDatabase, openDatabase } = await import(process.env.DATABASE);
  const { exec } = AppDatabase.prototype;
  AppDatabase.prototype.exec = function (sql) {
    if (sql.includes('hold_json = gate_json')) process.kill(process.pid, 'SIGKILL');
    exec.call(this, sql);
  };
  openDatabase(process.env.SAVED_FOLDER);`;

test('the wide row reads back whole from its sub-records', () => {
  // Mixes nested objects, lists, null, false and quotation marks with a key that no step knows and
  // a `rigor_ask` of the wrong type; all of it must come back.
  const shape = {
    kind: 'fix',
    kind_source: 'classifier:x',
    deliverable: 'change',
    basis: 'SCR-1',
    needs_merge: ['SCR-2', 'SCR-1'],
    runs_on_ask: 'mini',
    computer_move: { from: null, to: 'mini', at: 1, phase: 'waiting' },
    in_folder: true,
    program: { script: 'a "quoted" one' },
    autonomy_ask: false,
    delivery_ask: 'direct-pr',
    rigor_ask: 7,
    unheard_of: { kept: null },
  };
  const delivery = {
    headSha: 'abc',
    prNumber: 7,
    validationHead: 'def',
    cardRefusal: { at: 1 },
    presentation: { text: 'é\n' },
    captainWait: { at: 2 },
    unheard_of: [1],
  };
  // One version short of the split, so the rows can still be written with the wide JSON columns.
  const db = openInMemoryDatabase(boundaries.SUB_RECORDS_VERSION - 1);
  const insert = db.prepare(`INSERT INTO tasks
    (id, key, project_id, title, status, created_at, updated_at, goal, intent_json, model, shape_json, delivery_json)
    VALUES (?, ?, 'scratch', 'T', 'active', 1, 2, 'goal', '{"goal":"goal"}', 'p/m', ?, ?)`);
  insert.run('t1', 'SCR-1', JSON.stringify(shape), JSON.stringify(delivery));
  // Two kinds of unusable text: JSON that was cut off, and valid JSON that is a list where an
  // object belongs.
  insert.run('t2', 'SCR-2', '{"kind":"fi', '[]');
  insert.run('t3', 'SCR-3', null, null);
  migrate(db);

  const read = db.prepare('SELECT * FROM task_records WHERE id = ?');
  // If the row were missing, the empty object would make `JSON.parse` throw on 'undefined', so the
  // test still fails.
  const record = read.get('t1') ?? {};
  // Compares parsed values, so the order of the keys may differ from what was saved.
  assert.deepEqual(JSON.parse(String(record.shape_json)), shape);
  assert.deepEqual(JSON.parse(String(record.delivery_json)), delivery);
  assert.deepEqual([record.goal, record.intent_json, record.model], ['goal', '{"goal":"goal"}', 'p/m']);
  // Each entry of `needs_merge` becomes a row of its own, in list order. The refs are task keys
  // and resolve to ids: SCR-2 to t2, and SCR-1 to t1, the task that holds the reference.
  assert.deepEqual(
    db.prepare('SELECT kind, ref, target_id FROM task_references ORDER BY rowid').all().map(plain),
    [
      { kind: 'basis', ref: 'SCR-1', target_id: 't1' },
      { kind: 'needs-merge', ref: 'SCR-2', target_id: 't2' },
      { kind: 'needs-merge', ref: 'SCR-1', target_id: 't1' },
    ],
  );
  // False is stored as 0. The 7 isn't a usable rigor, so the column stays NULL, yet the shape
  // compared above still gives it back. Tasks without asks get no row.
  assert.deepEqual(
    db.prepare('SELECT autonomy_ask, delivery_ask, rigor_ask FROM task_policies').all().map(plain),
    [{ autonomy_ask: 0, delivery_ask: 'direct-pr', rigor_ask: null }],
  );
  // `headSha` and `validationHead` each become a row, told apart by `fact`.
  assert.deepEqual(db.prepare('SELECT fact, head_sha FROM change_versions').all().map(plain), [
    { fact: 'delivered', head_sha: 'abc' },
    { fact: 'validated', head_sha: 'def' },
  ]);
  // Both read as NULL: t3 had nothing, and what t2 had couldn't be read.
  for (const id of ['t2', 't3']) {
    assert.deepEqual([read.get(id)?.shape_json, read.get(id)?.delivery_json], [null, null]);
  }
  // The texts of t2 are kept word for word beside the task, so nothing is lost. The NULLs of t3
  // leave no row.
  assert.deepEqual(
    db.prepare('SELECT task_id, field, text FROM task_unread_texts ORDER BY field').all().map(plain),
    [
      { task_id: 't2', field: 'delivery_json', text: '[]' },
      { task_id: 't2', field: 'shape_json', text: '{"kind":"fi' },
    ],
  );
});

test('policy asks saved between the two moves are read on the shape and kept as policies', () => {
  // Here the contracts have their own table, but the step that moves the policies out of them
  // hasn't run yet.
  const db = openInMemoryDatabase(boundaries.TASK_POLICIES_VERSION - 1);
  db.exec(`INSERT INTO tasks (id, status, created_at) VALUES ('t1', 'open', 1);
    INSERT INTO task_contracts VALUES ('t1', '{"autonomy_ask":true}')`);
  const read = () => db.prepare('SELECT shape_json FROM task_records').get()?.shape_json;
  assert.equal(read(), '{"autonomy_ask":true}');
  migrate(db);
  // The value now lies in `task_policies` as 1, and the shape must still give the JSON `true`, not
  // the number.
  assert.equal(read(), '{"autonomy_ask":true}');
  assert.equal(db.prepare('SELECT autonomy_ask FROM task_policies').get()?.autonomy_ask, 1);
});

test('teaching becomes ongoing work', () => {
  // Opens with the policies step done, so only later steps run in `migrate`. The three tasks are
  // teaching without a contract, teaching with one, and a fix.
  const db = openInMemoryDatabase(boundaries.TASK_POLICIES_VERSION);
  db.exec(`
    INSERT INTO task_routing_requests VALUES ('a', '{"kind":"teach","kind_source":"x"}'), ('b', '{"kind":"teach"}'), ('c', '{"kind":"fix"}');
    INSERT INTO task_contracts VALUES ('b', '{"deliverable":"answer"}'), ('c', '{"deliverable":"change"}')`);
  migrate(db);
  const values = (table: string) =>
    db
      .prepare(`SELECT value_json FROM ${table} ORDER BY task_id`)
      .all()
      .map((row) => row.value_json);
  // 'a' gains a contract, 'b' keeps its deliverable beside the new flag, and 'c' is untouched.
  // These are compared as text, so the order of the keys counts.
  assert.deepEqual(values('task_contracts'), [
    '{"ongoing":true}',
    '{"deliverable":"answer","ongoing":true}',
    '{"deliverable":"change"}',
  ]);
  assert.deepEqual(values('task_routing_requests'), [
    '{"kind":"unclear","kind_source":"x","intelligence":"high"}',
    '{"kind":"unclear","intelligence":"high"}',
    '{"kind":"fix"}',
  ]);
});

test("only the host's links from a review it raised onto that review's builder go", () => {
  const db = openInMemoryDatabase(boundaries.REVIEW_EDGES_VERSION - 1);
  // The links are told apart by `created_at`, 1 to 5. Link 1 meets every condition, and each other
  // link misses at least one.
  db.exec(`
    INSERT INTO tasks (id, status, created_at, parent_id) VALUES
      ('builder', 'open', 1, NULL), ('review', 'done', 1, 'builder'), ('step', 'open', 1, 'builder');
    INSERT INTO task_routing_requests VALUES ('review', '{"kind_source":"host:review"}'), ('step', '{"kind_source":"none"}');
    INSERT INTO task_links (from_id, to_id, type, actor, created_at, holds_merge) VALUES
      ('review', 'builder', 'blocks', 'host', 1, 1), ('review', 'step', 'blocks', 'host', 2, 1),
      ('review', 'builder', 'related', 'host', 3, 0), ('step', 'builder', 'blocks', 'host', 4, 1),
      ('builder', 'step', 'blocks', 'steerwright', 5, 0)`);
  migrate(db);
  // Only link 1 is gone. Link 2 points at a step instead of the builder, 3 is of another type, 4
  // starts from a task that isn't a host's review, and 5 is the steerwright's. The rest keep their
  // `holds_merge`.
  assert.deepEqual(
    db.prepare('SELECT created_at, holds_merge FROM task_links ORDER BY created_at').all().map(plain),
    [
      { created_at: 2, holds_merge: 1 },
      { created_at: 3, holds_merge: 0 },
      { created_at: 4, holds_merge: 1 },
      { created_at: 5, holds_merge: 0 },
    ],
  );
});

test('a column that is there is left alone', () => {
  const db = openInMemoryDatabase();
  const before = schemaOf(db);
  // `title` exists as TEXT; asking for INTEGER shows that the name alone decides and the type
  // isn't altered.
  assert.equal(addColumn(db, 'cards', 'title', 'INTEGER'), false);
  assert.deepEqual(schemaOf(db), before);
});

/**
 * Gives each caller a folder with a unique name, so tests don't share a file, and removes it after
 * the test, whether that passed or failed.
 */
function temporaryFolder(t: TestContext): string {
  const folder = mkdtempSync(join(tmpdir(), 'ambrovex-record-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/**
 * Covers tables, indexes, triggers and views with their SQL, sorted so that the order of creation
 * doesn't matter.
 */
function schemaOf(db: AppDatabase): unknown[] {
  return db.prepare('SELECT type, name, sql FROM sqlite_schema ORDER BY type, name').all().map(plain);
}

function ledgerOf(db: AppDatabase): unknown[] {
  return db
    .prepare('SELECT version FROM schema_migrations ORDER BY version')
    .all()
    .map((row) => row.version);
}

/**
 * The strict `deepEqual` compares prototypes too; the copy is an ordinary object whatever
 * prototype the row has, so it can match a literal.
 */
function plain(row: object): object {
  return { ...row };
}
