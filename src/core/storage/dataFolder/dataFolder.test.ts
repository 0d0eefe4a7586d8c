/*
 * Checks how the data folder is closed to other accounts, locked for a move, marked as retired and
 * copied before a run from source. Windows is played by canned answers or by a small script in
 * place of its shell, so the access tests need no Windows. The other tests work on real files in a
 * new folder for each test, which is removed afterwards. Several of them are sequences in which
 * each assertion relies on the state the earlier steps left.
 */
import assert from 'node:assert/strict';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { copyFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { type TestContext, test } from 'node:test';
import { DATABASE_FILE, openDatabase } from '../database.ts';
import { acquireMoveLock, moveLockPathFor, releaseMoveLock } from './moveLock.ts';
import {
  type AccessAnswer,
  type AccessAsk,
  clearPrivateTemp,
  dataFolderRefusal,
  keepDataFolderPrivate,
  PRIVATE_TEMP_DIR,
  UNCHECKED_FOLDER_TITLE,
  UNFINISHED_FOLDER_TITLE,
  UNSAFE_FOLDER_TITLE,
} from './privacy.ts';
import { privateCopy } from './privateCopy.ts';
import { isProfileRetired, RETIRED_PROFILE_MARKER } from './retiredProfile.ts';
import {
  formatChangeDue,
  keepRecordBeforeSourceRun,
  recordPersistedFormat,
  SOURCE_RUN_COPY_DIR,
} from './sourceRunCopy.ts';
import { askWindowsAccess } from './windowsAccess.ts';

/**
 * The account that the canned answers name as the asker. An entry for it in a descriptor doesn't
 * count as access by others.
 */
const USER = 'S-1-5-21-1-2-3-1001';
/**
 * Closed: its three entries name the owner, the system and the user. The owner part before "D:"
 * has to be skipped when the entries are read.
 */
const OWN = `O:${USER}D:PAI(A;OICI;FA;;;OW)(A;OICI;FA;;;SY)(A;OICI;FA;;;${USER})`;
/**
 * Open: the entry for BU is neither the user nor a trusted account, which is enough to count as
 * reached by others.
 */
const DRIVE_TOP = 'D:AI(A;OICIID;FA;;;BA)(A;OICIID;0x1200a9;;;BU)(A;ID;0x1301bf;;;AU)';

/** Windows as it answers for a data folder and a temporary folder. */
function windows(error: string | null, dataFolder: string | null, temp: string | null) {
  // Answers by position, so it relies on the data folder being asked about first and the system's
  // temporary folder second.
  return async (ask: AccessAsk): Promise<AccessAnswer> => ({
    user: USER,
    set: ask.set.map(({ path }) => ({ path, error })),
    read: ask.read.map((path, index) => ({ path, sddl: index === 0 ? dataFolder : temp, error: null })),
  });
}

// The wording of the error decides the first two cases: "another process" means that closing
// stopped midway, while an access error means unsafe. In the fourth, setting the descriptor
// succeeds but the one read back is still open, and what was read back wins.
test('a data folder on Windows is closed to other accounts, or refused with the reason', async (t) => {
  const folder = temporaryFolder(t);
  const cases = [
    [
      windows('UnauthorizedAccessException: Attempted to perform an unauthorized operation.', null, OWN),
      UNSAFE_FOLDER_TITLE,
    ],
    [
      windows('The process cannot access the file because it is being used by another process.', null, OWN),
      UNFINISHED_FOLDER_TITLE,
    ],
    [() => Promise.reject(new Error('blocked by policy')), UNCHECKED_FOLDER_TITLE],
    [windows(null, DRIVE_TOP, OWN), UNSAFE_FOLDER_TITLE],
    [windows(null, OWN, OWN), undefined],
  ] as const;
  for (const [run, title] of cases) {
    const environment = { TEMP: 'mine' };
    const privacy = await keepDataFolderPrivate('win32', folder, environment, 'C:\\Temp', run);
    // The titles are functions, called here because they depend on the language. For the last case
    // both sides are undefined, as there is no refusal.
    assert.equal(dataFolderRefusal(folder, privacy)?.title, title?.());
    // The system's temporary folder is closed or never judged in these cases, so the environment
    // must keep its value.
    assert.deepEqual([privacy.temp, environment.TEMP], [null, 'mine']);
  }
});

test('temporary files move into the data folder only where other accounts reach the system’s', async (t) => {
  const folder = temporaryFolder(t);
  const environment: Record<string, string | undefined> = {};
  const temp = join(folder, PRIVATE_TEMP_DIR);
  const privacy = await keepDataFolderPrivate(
    'win32',
    folder,
    environment,
    'C:\\Temp',
    windows(null, OWN, DRIVE_TOP),
  );
  assert.deepEqual(privacy, { refused: null, temp });
  // Both variables have to change, since programs may look at either one.
  assert.deepEqual(environment, { TEMP: temp, TMP: temp });
  mkdirSync(join(temp, 'deep'));
  writeFileSync(join(temp, 'deep', 'file'), 'x');
  clearPrivateTemp(temp);
  // The folder itself stays, because the environment still points to it; only its contents go,
  // nested folders included.
  assert.deepEqual(readdirSync(temp), []);
});

test('elsewhere nothing is asked or changed', async () => {
  const never = () => {
    throw new Error('asked');
  };
  // The platform is checked before anything else, so the callback that throws is never reached and
  // '/nowhere' is not created.
  assert.deepEqual(await keepDataFolderPrivate('linux', '/nowhere', {}, '/tmp', never), {
    refused: null,
    temp: null,
  });
});

// Each script is written to the same path, so one answer must be awaited before the next script is
// written.
test('the system’s shell gets the ask and its answer is checked', async (t) => {
  const shell = join(temporaryFolder(t), 'shell');
  const answering = (script: string) => {
    writeFileSync(shell, `#!/usr/bin/env node\n${script}`);
    chmodSync(shell, 0o700);
    return askWindowsAccess({ set: [], read: ['C:\\Tëmp'] }, shell);
  };
  // Sends back the path it was given, so the "ë" has to survive the way in and out.
  const echo = `let ask = ''; process.stdin.on('data', (part) => { ask += part; }).on('end', () => {
    const { read: [path] } = JSON.parse(ask);
    console.log(JSON.stringify({ user: 'S', set: [], read: [{ path, sddl: null, error: null }] }));
  });`;
  assert.deepEqual((await answering(echo)).read, [{ path: 'C:\\Tëmp', sddl: null, error: null }]);
  // Valid JSON without the expected fields is refused as well; a shell that exits with 1 fails in
  // the next line.
  await assert.rejects(answering("console.log('{}')"));
  await assert.rejects(answering('process.exit(1)'));
});

test('the marker alone retires a folder', (t) => {
  const folder = temporaryFolder(t);
  assert.equal(isProfileRetired(folder), false);
  // The content is no JSON on purpose: the marker counts by being there, so a broken one still
  // retires the folder.
  writeFileSync(join(folder, RETIRED_PROFILE_MARKER), 'no JSON');
  assert.equal(isProfileRetired(folder), true);
  assert.equal(isProfileRetired(join(folder, 'missing')), false);
});

test('one live process holds the move lock; one that is gone, or from before the last start, does not', (t) => {
  const folder = temporaryFolder(t);
  const path = moveLockPathFor(folder);
  t.after(() => rmSync(path, { force: true }));
  // The parent process stands in as the other holder, since it is alive for as long as this test
  // runs.
  assert.equal(acquireMoveLock(path, process.ppid), true);
  assert.equal(acquireMoveLock(path, process.pid), false);
  // A release by a process that isn't the holder does nothing, so the next attempt still fails.
  releaseMoveLock(path, process.pid);
  assert.equal(acquireMoveLock(path, process.pid), false);
  // Dates the lock to one second after the epoch, long before the parent began. The number is
  // alive but can't be the process that wrote the lock, so it may be taken.
  utimesSync(path, 1, 1);
  assert.equal(acquireMoveLock(path, process.pid), true);
  assert.equal(readFileSync(path, 'utf8'), String(process.pid));
  // A holder number that no running process should have: the lock is left over and can be taken at
  // once.
  writeFileSync(path, '999999999');
  assert.equal(acquireMoveLock(path, process.pid), true);
  releaseMoveLock(path, process.pid);
  assert.equal(existsSync(path), false);
  // The lock and its short-lived helper files lie beside the folder, so the parent must list
  // nothing but 'data'.
  assert.deepEqual(readdirSync(join(folder, '..')), ['data'], 'nothing is left beside the folder');
});

test('a private copy is a file of its own', async (t) => {
  const folder = temporaryFolder(t);
  writeFileSync(join(folder, 'a'), 'before');
  await privateCopy(join(folder, 'a'), join(folder, 'b'));
  // Writing in place would show through a hard link, so this tells a real copy from a second name.
  writeFileSync(join(folder, 'a'), 'after');
  assert.equal(readFileSync(join(folder, 'b'), 'utf8'), 'before');
});

test('the record is kept once before a run from source, with what is only in its log', async (t) => {
  const folder = temporaryFolder(t);
  assert.equal(await keepRecordBeforeSourceRun(folder, copyFile), null);
  assert.deepEqual(readdirSync(folder), []);
  const db = openDatabase(folder);
  // The checkpoint empties the log first, so the new row lies only there. The connection stays
  // open until the copy is made, because closing it would move the row into the database file.
  db.exec("PRAGMA wal_checkpoint(TRUNCATE); INSERT INTO settings VALUES ('said', 'last')");
  mkdirSync(join(folder, 'knowledge'));
  writeFileSync(join(folder, 'knowledge', 'knowledge.db'), 'known');
  recordPersistedFormat(folder);

  let copies = 0;
  const failsAtSecond = async (source: string, destination: string) => {
    copies += 1;
    // The first file is already copied by then, so there is a partial copy to clear away before
    // the error is passed on.
    if (copies === 2) throw new Error('disk full');
    await copyFile(source, destination);
  };
  await assert.rejects(keepRecordBeforeSourceRun(folder, failsAtSecond), /disk full/);
  assert.deepEqual(
    readdirSync(folder).filter((name) => name.includes(SOURCE_RUN_COPY_DIR)),
    [],
  );

  const kept = join(folder, SOURCE_RUN_COPY_DIR);
  assert.equal(await keepRecordBeforeSourceRun(folder, copyFile), kept);
  // A copy is there already and no format change is due, so nothing is copied again.
  assert.equal(await keepRecordBeforeSourceRun(folder, copyFile), null);
  db.close();
  const copy = new DatabaseSync(join(kept, DATABASE_FILE));
  assert.equal(copy.prepare("SELECT value FROM settings WHERE key = 'said'").get()?.value, 'last');
  copy.close();
  assert.equal(readFileSync(join(kept, 'knowledge', 'knowledge.db'), 'utf8'), 'known');
  assert.equal(JSON.parse(readFileSync(join(kept, 'saved-data-format.json'), 'utf8')).schemaVersion, 1);
});

test('a kept record is replaced before a change of the saved form, and not for one that can’t be read', async (t) => {
  const folder = temporaryFolder(t);
  openDatabase(folder, 28).close();
  const kept = await keepRecordBeforeSourceRun(folder, copyFile);
  assert.ok(kept);
  assert.equal(formatChangeDue(folder), true);
  // With a change due, the existing copy is replaced and its path returned, where the test above
  // got null.
  assert.equal(await keepRecordBeforeSourceRun(folder, copyFile), kept);
  const before = readFileSync(join(kept, DATABASE_FILE));
  // An unreadable record must not replace the last good copy, so no change is reported and the
  // kept bytes stay the same.
  writeFileSync(join(folder, DATABASE_FILE), 'not a database any more');
  assert.equal(formatChangeDue(folder), false);
  assert.equal(await keepRecordBeforeSourceRun(folder, copyFile), null);
  assert.deepEqual(readFileSync(join(kept, DATABASE_FILE)), before);
});

function temporaryFolder(t: TestContext): string {
  const outer = mkdtempSync(join(tmpdir(), 'ambrovex-folder-'));
  t.after(() => rmSync(outer, { recursive: true, force: true }));
  // One level down, so that what is made beside the data folder is also removed with the outer
  // one.
  const folder = join(outer, 'data');
  mkdirSync(folder);
  return folder;
}
