/*
 * Checks which data folders are refused and which are accepted, and that the check changes nothing
 * in them. Each test gets its own folder, brings it into some state, takes a snapshot of names,
 * times and hashes, and compares that after the call. The broken states are made from real
 * databases where possible, by cutting, damaging or copying their files. Helpers put further files
 * beside the data folder, inside the same outer one, so that they are removed with it.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import {
  chmodSync,
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { type TestContext, test } from 'node:test';
import { damageRecord } from '../../../test/standins/damagedRecord.ts';
import { assertSavedDataCompatible, DATABASE_FILE, openDatabase } from './database.ts';
import { recordPersistedFormat } from './dataFolder/sourceRunCopy.ts';

/** What a folder can hold that this build must leave alone. */
const REFUSED: Readonly<Record<string, (folder: string) => void>> = {
  'only the beginning of a database': (folder) =>
    writeFileSync(
      join(folder, DATABASE_FILE),
      Buffer.concat([Buffer.from('SQLite format 3\0'), Buffer.alloc(5, 7)]),
    ),
  'a copy that never finished': (folder) => {
    openDatabase(folder).close();
    const whole = readFileSync(join(folder, DATABASE_FILE));
    // The first half still begins with a proper header, so the start of the file alone doesn't
    // show that pages are missing.
    writeFileSync(join(folder, DATABASE_FILE), whole.subarray(0, whole.length / 2));
  },
  'text that is no database': (folder) => writeFileSync(join(folder, DATABASE_FILE), 'hello '.repeat(500)),
  "another program's database": (folder) => write(folder, 'CREATE TABLE notes (text)'),
  'a ledger of a newer release': (folder) => {
    openDatabase(folder).close();
    write(folder, 'INSERT INTO schema_migrations VALUES (100000)');
  },
  'a newer ledger that is only in the log': (folder) =>
    leaveInLog(folder, 'INSERT INTO schema_migrations VALUES (100000)'),
  'a damaged page behind a run that never closed the record': (folder) => {
    // The log comes first: `leaveInLog` copies a whole database file into the folder and would
    // overwrite the damage.
    leaveInLog(folder, "INSERT INTO settings VALUES ('a', '1')");
    damageRecord(folder, 'card_messages');
  },
  'an empty file where a start had gone well': (folder) => {
    writeFileSync(join(folder, DATABASE_FILE), '');
    // This record is what makes the difference, as an empty file without it is accepted in the
    // next test.
    recordPersistedFormat(folder);
  },
};

for (const [name, make] of Object.entries(REFUSED)) {
  test(`refuses ${name} and leaves every byte`, (t) => {
    const folder = temporaryFolder(t);
    make(folder);
    const before = contentsOf(folder);
    for (const open of [assertSavedDataCompatible, openDatabase]) {
      assert.throws(() => open(folder), {
        name: 'UnsupportedSavedDataError',
        code: 'unsupported-saved-data',
      });
      // Compared after each of the two calls, so the second one starts from the same bytes. A log
      // or journal left behind would show up as another name.
      assert.deepEqual(contentsOf(folder), before);
    }
  });
}

test('accepts a folder without a record, an empty file, and a record with work in its log, changing nothing', (t) => {
  const folder = temporaryFolder(t);
  assertSavedDataCompatible(folder);
  assert.deepEqual(readdirSync(folder), []);
  writeFileSync(join(folder, DATABASE_FILE), '');
  assertSavedDataCompatible(folder);
  // This copies over the empty file from the step before.
  leaveInLog(folder, "INSERT INTO settings VALUES ('a', '1')");
  const before = contentsOf(folder);
  assertSavedDataCompatible(folder);
  assert.deepEqual(contentsOf(folder), before);
  // Opening shows that the row that lay only in the log is still there after the check.
  const db = openDatabase(folder);
  assert.equal(db.prepare("SELECT value FROM settings WHERE key = 'a'").get()?.value, '1');
  db.close();
});

test('a first start killed while the file was made is no reason to refuse', (t) => {
  const folder = temporaryFolder(t);
  const source = join(folder, '..', 'source.db');
  const db = new DatabaseSync(source);
  db.exec(
    'CREATE TABLE schema_migrations (version INTEGER PRIMARY KEY); INSERT INTO schema_migrations VALUES (1)',
  );
  // With a cache of one page, SQLite has to write uncommitted pages into the file before the
  // commit. The 500 rows of 800 characters below, some 400,000 in all, are far more than it holds.
  db.exec('PRAGMA cache_size = 1; PRAGMA cache_spill = 1; BEGIN; CREATE TABLE filler (text)');
  db.exec(
    'WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 500) INSERT INTO filler SELECT hex(randomblob(400)) FROM n',
  );
  // Both files are copied while the transaction is open; the rollback would restore the one and
  // remove the other.
  cpSync(source, join(folder, DATABASE_FILE));
  cpSync(`${source}-journal`, join(folder, `${DATABASE_FILE}-journal`));
  db.exec('ROLLBACK');
  db.close();
  const before = contentsOf(folder);
  assertSavedDataCompatible(folder);
  assert.deepEqual(contentsOf(folder), before);
});

test('a record that is kept elsewhere is read there, with its log', (t) => {
  const folder = temporaryFolder(t);
  const elsewhere = join(folder, '..', 'elsewhere');
  mkdirSync(elsewhere);
  leaveInLog(elsewhere, 'INSERT INTO schema_migrations VALUES (100000)');
  // The link's target is relative to the folder that holds the link. The log lies beside the real
  // file only, and the newer version is only in that log, so looking beside the link would miss
  // it.
  symlinkSync(join('..', 'elsewhere', DATABASE_FILE), join(folder, DATABASE_FILE));
  const before = contentsOf(elsewhere);
  assert.throws(() => assertSavedDataCompatible(folder), { code: 'unsupported-saved-data' });
  assert.deepEqual(contentsOf(elsewhere), before);
});

test('a disk without room is never taken for damaged work', (t) => {
  const folder = temporaryFolder(t);
  openDatabase(folder).close();
  // The child prints the error's code and message; its output goes through a pipe, which the limit
  // on file size doesn't touch.
  const source = `const { assertSavedDataCompatible } = await import(process.env.DATABASE);
    try { assertSavedDataCompatible(process.env.FOLDER); } catch ({ code, message }) { console.log(code, message); }`;
  // No file may grow in the child: what a full disk does to it, without one.
  const child = spawnSync(
    'sh',
    ['-c', 'trap "" XFSZ; ulimit -f 0; exec "$0" "$@"', process.execPath, '-e', source],
    {
      env: { ...process.env, FOLDER: folder, DATABASE: import.meta.resolve('./database.ts') },
      encoding: 'utf8',
    },
  );
  // The leading "undefined" is the missing code: the error must not carry the one for unsupported
  // data.
  assert.match(child.stdout, /^undefined .*The disk may be full/, child.stderr);
});

test('the record is closed to other accounts, wherever its folder lies', (t) => {
  const folder = temporaryFolder(t);
  // Others may enter this folder, so only the modes of the files keep them out.
  chmodSync(folder, 0o755);
  const db = openDatabase(folder);
  // Read while the database is open, since closing removes the log and its shared index, and three
  // files are expected.
  const modes = readdirSync(folder).map((name) => statSync(join(folder, name)).mode & 0o777);
  db.close();
  assert.deepEqual(modes, [0o600, 0o600, 0o600]);
});

function temporaryFolder(t: TestContext): string {
  const outer = mkdtempSync(join(tmpdir(), 'ambrovex-folder-'));
  t.after(() => rmSync(outer, { recursive: true, force: true }));
  const folder = join(outer, 'data');
  mkdirSync(folder);
  return folder;
}

/**
 * Goes past `openDatabase`, so the statement runs without its checks or setup.
 */
function write(folder: string, sql: string): void {
  const db = new DatabaseSync(join(folder, DATABASE_FILE));
  db.exec(sql);
  db.close();
}

/** A record as a killed process leaves it: what was written last lies only in the log. */
function leaveInLog(folder: string, sql: string): void {
  const home = join(folder, '..', 'home');
  mkdirSync(home);
  const db = openDatabase(home);
  // The checkpoint moves all earlier work into the main file and empties the log, so only `sql` is
  // in the log afterwards.
  db.exec(`PRAGMA wal_checkpoint(TRUNCATE); ${sql}`);
  // Copied before the close, which would fold the log into the main file.
  for (const name of [DATABASE_FILE, `${DATABASE_FILE}-wal`]) cpSync(join(home, name), join(folder, name));
  db.close();
}

function contentsOf(folder: string): unknown[] {
  return readdirSync(folder).map((name) => {
    const path = join(folder, name);
    // The time of change also gives away a file that was rewritten with the same bytes.
    return [name, statSync(path).mtimeMs, createHash('sha256').update(readFileSync(path)).digest('hex')];
  });
}
