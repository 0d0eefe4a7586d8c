/*
 * Runs ScheduleStore against real SQLite databases, mostly in memory, and on disk where a database
 * must be closed and opened again. Rules go in through the store, and raw SQL then looks at the
 * columns or spoils them, to show what a reader makes of a row that the store itself would not
 * write. Each test opens databases of its own, so the shared rule id never collides. Within a test
 * the steps build on each other and their order matters.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { type AutomationSpec, HEARTBEAT_RULE_ID } from '../../../shared/records/automation.ts';
import { openDatabase, openInMemoryDatabase } from '../database.ts';
import type { ScheduleRule } from './ruleRow.ts';
import { ScheduleStore } from './scheduleStore.ts';

/**
 * The given fields are spread last, so they replace any default, the id included.
 */
function rule(spec: AutomationSpec, fields: Partial<ScheduleRule> = {}): ScheduleRule {
  return {
    id: 'k3j9x2ab',
    spec,
    prompt: 'check the release dashboard',
    state: 'enabled',
    captainRequested: true,
    revision: 1,
    createdAt: 1_000,
    ...fields,
  };
}

test("a rule's schedule lies in the columns of its kind alone and reads back from them", () => {
  // Lists each schedule column as null unless the case sets it, so a value that strays into
  // another kind's column fails the comparison. Its keys also make up the SELECT below.
  const columns = (set: Readonly<Record<string, unknown>>) => ({
    interval_minutes: null,
    hour: null,
    minute: null,
    moment: null,
    days: null,
    time_zone: null,
    integration: null,
    event: null,
    filter_json: null,
    waits_for: null,
    ...set,
  });
  const cases: readonly (readonly [AutomationSpec, Readonly<Record<string, unknown>>])[] = [
    [{ kind: 'every', minutes: 30 }, { interval_minutes: 30 }],
    [
      { kind: 'daily', hour: 9, minute: 5 },
      { hour: 9, minute: 5 },
    ],
    [
      { kind: 'weekly', days: [1, 3, 5], hour: 0, minute: 0, timeZone: 'Europe/Lisbon' },
      { hour: 0, minute: 0, days: '1,3,5', time_zone: 'Europe/Lisbon' },
    ],
    [{ kind: 'once', at: 7_000 }, { moment: 7_000 }],
    [
      { kind: 'event', integration: 'gmail', event: 'message', filter: { from: 'ana' }, waitsFor: 'urgent' },
      { integration: 'gmail', event: 'message', filter_json: '{"from":"ana"}', waits_for: 'urgent' },
    ],
    [
      { kind: 'event', integration: 'gmail', event: 'message' },
      { integration: 'gmail', event: 'message' },
    ],
  ];
  for (const [spec, set] of cases) {
    const db = openInMemoryDatabase();
    const store = new ScheduleStore(db);
    store.insert(rule(spec));
    const row = db.prepare(`SELECT ${Object.keys(columns({})).join(', ')} FROM schedules`).get();
    // Copied into a plain object first, because the strict comparison also looks at prototypes.
    assert.deepEqual({ ...row }, columns(set));
    // Puts values into columns of other kinds. The daily rule must still read as 9:05: coalesce
    // keeps its hour of 9, and the interval, moment and days are not its own. For kinds without an
    // hour it fills in 3.
    db.exec("UPDATE schedules SET interval_minutes = 5, moment = 5, days = '0', hour = coalesce(hour, 3)");
    if (spec.kind === 'daily') assert.deepEqual(store.get('k3j9x2ab')?.spec, spec);
  }
  const store = new ScheduleStore(openInMemoryDatabase());
  // Days are sorted when written, so [5, 1, 3] is saved as "1,3,5" and comes back in that order.
  store.insert(rule({ kind: 'weekly', days: [5, 1, 3], hour: 8, minute: 0 }));
  assert.deepEqual(store.list()[0]?.spec, { kind: 'weekly', days: [1, 3, 5], hour: 8, minute: 0 });
});

test('a rule is saved, read by a new store, and deleted with its runs and notes', () => {
  const db = openInMemoryDatabase();
  const store = new ScheduleStore(db);
  const saved = rule({ kind: 'once', at: 7_000 }, { id: HEARTBEAT_RULE_ID, nextFire: 7_000, name: 'Once' });
  store.insert(saved);
  // The undefined fields are spelled out because readRuleRow sets every key, and a strict
  // comparison tells an undefined key from an absent one.
  const fired: ScheduleRule = {
    ...saved,
    state: 'completed',
    nextFire: undefined,
    lastFired: 7_001,
    failing: { since: 1, reason: 'signed out' },
    projectId: 'p1',
    heldTask: undefined,
  };
  store.save(fired);
  store.moveCursor(HEARTBEAT_RULE_ID, 'page 2');
  // Saving again after the cursor moved shows that save leaves it alone: ruleColumns has no cursor
  // among its columns.
  store.save(fired);
  assert.deepEqual({ ...new ScheduleStore(db).get(HEARTBEAT_RULE_ID) }, fired);
  assert.equal(store.cursor(HEARTBEAT_RULE_ID), 'page 2');

  const run = store.addRun({
    ruleId: HEARTBEAT_RULE_ID,
    plannedAt: 7_000,
    firedAt: 7_001,
    catchUp: true,
    missed: 3,
    delivery: 'waiting',
    inboxId: 12,
  });
  assert.deepEqual(store.waiting(HEARTBEAT_RULE_ID), [run]);
  // The count of missed times has no column of its own; it makes the trip through details_json.
  assert.equal(store.runOf(12)?.missed, 3);
  store.saveRun({ ...run, delivery: 'handled', handledAt: 7_500 });
  // Only "waiting" and "retrying" count as unread, so the handled run drops out here but stays in
  // the history.
  assert.deepEqual(store.waiting(HEARTBEAT_RULE_ID), []);
  assert.equal(store.runs(HEARTBEAT_RULE_ID)[0]?.handledAt, 7_500);

  const page = { author: 'captain', at: 8_000, ruleRevision: 1 };
  store.addNotes(HEARTBEAT_RULE_ID, { ...page, text: 'Ana is away' });
  // An empty page is a version too. The first note gets 1 + 0 and this one 1 + 1, so clearing
  // keeps the older text in the history.
  store.addNotes(HEARTBEAT_RULE_ID, { ...page, text: '' });
  assert.deepEqual(
    store.notesHistory(HEARTBEAT_RULE_ID).map(({ version, text }) => [version, text]),
    [
      [2, ''],
      [1, 'Ana is away'],
    ],
  );
  assert.equal(store.delete(HEARTBEAT_RULE_ID), true);
  assert.equal(store.delete(HEARTBEAT_RULE_ID), false);
  // save is a plain UPDATE, so a late write can't bring the deleted rule back.
  store.save(fired);
  assert.deepEqual(
    [store.list(), store.runs(HEARTBEAT_RULE_ID), store.notesHistory(HEARTBEAT_RULE_ID)],
    [[], [], []],
  );
});

test('a rule that lost its filter waits for a review, and one without a readable schedule never fires', () => {
  const db = openInMemoryDatabase();
  const store = new ScheduleStore(db);
  store.insert(rule({ kind: 'event', integration: 'gmail', event: 'message', filter: { from: 'ana' } }));
  // The JSON is cut off but the column isn't null. That is how a lost filter differs from a rule
  // that never had one, which keeps its state.
  db.exec("UPDATE schedules SET filter_json = '{cut'");
  assert.equal(store.get('k3j9x2ab')?.state, 'draft');
  // The changes pile up on one row: an unknown kind, then a daily rule at hour 31, then a weekly
  // one without days.
  for (const change of ["spec_kind = 'lunar'", "spec_kind = 'daily', hour = 31", "spec_kind = 'weekly'"]) {
    db.exec(`UPDATE schedules SET ${change}`);
    assert.deepEqual(store.list(), [], change);
  }
  // Rows that can't be read are skipped by list, not deleted.
  assert.equal(db.prepare('SELECT count(*) AS rows FROM schedules').get()?.rows, 1);
});

test('a rule from before it was kept who asked for one reads as not asked for by the captain', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'ambrovex-schedules-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const old = openDatabase(folder, 59);
  // The insert names neither captain_requested nor state, so what is read for them below was not
  // set by this test.
  old.exec(`INSERT INTO schedules (id, spec_kind, interval_minutes, prompt, next_fire, created_at)
    VALUES ('a1b2c3d4', 'every', 30, 'look', 9, 1)`);
  old.close();
  const db = openDatabase(folder);
  const read = new ScheduleStore(db).get('a1b2c3d4');
  assert.deepEqual(
    [read?.captainRequested, read?.state, read?.spec],
    [false, 'enabled', { kind: 'every', minutes: 30 }],
  );
  db.close();
});
