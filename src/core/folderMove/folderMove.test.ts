/*
 * Runs moves of saved work on a real folder tree and checks what lies on the disk afterwards. The
 * tree is built once at load and copied to a template; tests that use it call anew first, put
 * their case into the folders, then start a move through runs with some dependencies replaced.
 * contentsOf makes a folder comparable as a map, and assertMoved holds what must be true of a
 * finished move. Since these tests share one pair of paths, they must run one after another, as
 * node:test does by default within a file.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import fs, {
  cpSync,
  existsSync,
  lutimesSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { hostname } from 'node:os';
import { dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { test } from 'node:test';
import { DyingDisk } from '../../../test/standins/dyingDisk.ts';
import { earlierEdition, moveDeps } from '../../../test/standins/earlierEdition.ts';
import { git, repositoriesFolder } from '../../../test/standins/gitRepos.ts';
import { testFolder } from '../../../test/standins/testCore.ts';
import { clientName } from '../claude/record/transcripts.ts';
import { moveLockPathFor } from '../storage/dataFolder/moveLock.ts';
import { dueMove, stagedFolderFor, stagedFolders } from './dueMove.ts';
import { keepOwnWork, MOVE_STOPPED, type MoveDeps, runMove, wasMovedTo } from './folderMove.ts';
import { readGitLink } from './gitLinks.ts';
import { readMoveRecord, writeMoveRecord } from './moveRecord.ts';

const root = repositoriesFolder();
/**
 * Lies beside root and not in it, so anew can remove the home folder without losing what it
 * restores from.
 */
const template = `${root}-template`;
const world = earlierEdition(join(root, 'home'));
const { from, to, project, claude } = world;
const move = { from, to };
// Node.js copies whole seconds exactly, and needs no program for it.
for (const name of readdirSync(join(root, 'home'), { recursive: true })) {
  // Stamps a link itself, where utimesSync would follow it. With everything at 1,000 seconds, a
  // file that a test stamps with 2,000 counts as changed.
  lutimesSync(join(root, 'home', String(name)), 1_000, 1_000);
}
/**
 * Without verbatimSymlinks cpSync would turn relative link targets into absolute ones, and the
 * restored tree would no longer equal the first.
 */
const sameTimes = { recursive: true, preserveTimestamps: true, verbatimSymlinks: true } as const;
cpSync(join(root, 'home'), template, sameTimes);
process.once('exit', () => rmSync(template, { recursive: true, force: true }));

/** The computer as it was before any move. */
function anew(): void {
  rmSync(join(root, 'home'), { recursive: true, force: true });
  cpSync(template, join(root, 'home'), sameTimes);
}

function runs(deps: Partial<MoveDeps> = {}, choice?: 'bring') {
  return runMove(move, moveDeps(claude, deps), choice);
}

/** Every file of a folder with what it holds. A temporary file of a write that never ended is none. */
function contentsOf(folder: string, without: readonly string[] = []): Readonly<Record<string, string>> {
  // Keys are paths below the folder, so trees in different places can be compared. Folders add no
  // entry of their own, which leaves an empty one unseen.
  const files: Record<string, string> = {};
  for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name);
    if (without.includes(entry.name) || entry.name.endsWith('.tmp')) continue;
    // A link counts by its target text and is never followed, so a link that leads to the wrong
    // folder shows as a difference even where both targets hold the same bytes.
    if (entry.isSymbolicLink()) files[path.slice(folder.length)] = readlinkSync(path);
    else if (entry.isFile())
      files[path.slice(folder.length)] = createHash('sha1').update(readFileSync(path)).digest('hex');
  }
  return files;
}

/**
 * Taken at load, before a test can change the folder; it stays valid because anew restores that
 * same tree.
 */
const older = contentsOf(from);

function assertOlderWhole(): void {
  // The marker is left out because retire writes it into the older folder; any other file that is
  // added, lost or changed there fails.
  assert.deepEqual(contentsOf(from, ['retired-profile.json']), older);
}

/** The work is in its new place, and goes on there. */
function assertMoved(): void {
  assertOlderWhole();
  assert.equal(wasMovedTo(from, to), true);
  // Needs two things at once: the record must say 'done', or isSwapped keeps the move due, and the
  // older folder, which still exists, must count as retired.
  assert.equal(dueMove(dirname(to), 'amx', 'release'), undefined);
  assert.equal(readMoveRecord(to)?.state, 'done');
  assert.deepEqual(stagedFolders(to), []);
  assert.equal(existsSync(moveLockPathFor(from)), false);
  // Filtering for the names that exist makes a failure show which of them came along.
  assert.deepEqual(
    ['Preferences', 'Local Storage', 'retired-profile.json'].filter((name) => existsSync(join(to, name))),
    [],
  );
  const session = join(to, 'steerwright', 'sessions', 'said.jsonl');
  const db = new DatabaseSync(join(to, 'steerwright.db'), { readOnly: true });
  const read = (key: string) => db.prepare('SELECT value FROM settings WHERE key = ?').get(key)?.value;
  // A path inside a sentence stays as it was said, while the same path as a whole value, alone or
  // in a JSON list, must lead to the new folder.
  const inWords = `It lies in ${join(from, 'steerwright', 'sessions', 'said.jsonl')}`;
  assert.equal(read('session'), session);
  assert.deepEqual(JSON.parse(String(read('places'))), { files: [session], said: inWords });
  db.close();
  assert.equal(readlinkSync(join(to, 'fleet', 'shown.ts')), join(to, 'fleet', 'personal', 'panel.ts'));
  // The folder's name is derived from the worktree's path, so once the worktree has moved, its
  // conversation must be found under the name of the new path.
  const spoken = join(claude, 'projects', clientName(join(to, 'worktrees', 'a')), 'talk.jsonl');
  assert.equal(existsSync(spoken), true);
  const [copy, ownCopy] = [join(to, 'worktrees', 'a'), join(to, 'worktrees', 'b')];
  assert.equal(readFileSync(join(copy, 'unsaved.txt'), 'utf8'), 'not committed yet\n');
  for (const [place, repo, branch] of [
    [copy, project, 'task-a'],
    [ownCopy, join(to, 'fleet', 'personal'), 'task-b'],
  ] as const) {
    assert.match(git(repo, 'worktree', 'list', '--porcelain'), new RegExp(`^worktree ${place}$`, 'm'));
    // Commits in the moved worktree and reads the commit back through the repository's branch, so
    // the links between the two must work in practice and not only be listed.
    git(place, 'commit', '-q', '--allow-empty', '-m', 'On from here');
    assert.equal(git(repo, 'log', '-1', '--format=%s', branch), 'On from here');
  }
  // The older edition's own repository has none of it.
  assertOlderWhole();
}

test('a move is due once, for an installed copy of this edition alone', () => {
  anew();
  const appData = dirname(to);
  assert.deepEqual(dueMove(appData, 'amx', 'release'), move);
  assert.equal(dueMove(appData, 'zw', 'release'), undefined);
  assert.equal(dueMove(appData, 'amx', 'dev'), undefined);
  // Neither folder exists here, nor their parent, so stagedFolders must answer with an empty list
  // instead of failing to read it.
  assert.equal(dueMove(join(appData, 'missing'), 'amx', 'release'), undefined);
});

test('saved work moves whole, and the older folder gains its marker alone', async () => {
  anew();
  const seen = new Set<string>();
  assert.deepEqual(await runs({ progress: ({ phase }) => void seen.add(phase) }), { kind: 'moved' });
  // A Set drops repeats but keeps the order of first sight, so this checks the order of the phases
  // however often each is reported.
  assert.deepEqual([...seen], ['copying', 'verifying', 'finishing']);
  assertMoved();
  assert.deepEqual(await runs(), { kind: 'moved' }, 'a second start finds it done');
});

/** What a move leaves, file by file; of the record only whether it is there. */
function left() {
  // Git's index holds file times and inode numbers, so its bytes can differ between two moves that
  // ended alike.
  const outside = contentsOf(join(project, '.git', 'worktrees'), ['index', 'index.lock']);
  // A lock that was being made is of no more use than its name.
  const beside = readdirSync(dirname(to)).filter((name) => !name.includes('.move-lock.'));
  const names = Object.fromEntries(
    beside.map((name) => [name, contentsOf(join(dirname(to), name), ['steerwright.db'])]),
  );
  return { outside, names, claude: contentsOf(claude) };
}

/** A kill can leave half a copy. */
const copy: MoveDeps['copy'] = async (source, staged, { without = () => false }) => {
  // Not recursive, so it throws if the folder is still there: stageMove has to remove earlier
  // staged copies before it copies.
  mkdirSync(staged);
  const names = readdirSync(source).filter((name) => !without(name));
  writeFileSync(join(staged, 'half'), '');
  rmSync(join(staged, 'half'));
  // One call for each top-level name, so a stop between two calls leaves some names in the copy
  // and others missing.
  for (const name of names) cpSync(join(source, name), join(staged, name), sameTimes);
};

/** A process of that number never runs. */
const GONE = 999_999_999;

/** This app was already in use when the older work was found. */
function ownWork(): void {
  mkdirSync(join(to, 'word-profile-abc123'), { recursive: true });
  writeFileSync(join(to, 'word-profile.json'), '{}');
  writeFileSync(join(to, 'update-channel.json'), '"early"');
  // This file is what makes the folder count as saved work. With only a channel and a word profile
  // folder, as in a later test, the move goes ahead unasked.
  writeFileSync(join(to, 'steerwright.db'), 'own');
  writeFileSync(join(to, 'window-theme'), 'light');
}

test('a move that is killed after any change on the disk is finished by the next start', async () => {
  const brings = async (deps: Partial<MoveDeps> = {}) => {
    // A fixed clock gives the folder that is set aside the same name in each round, ending in
    // 1970-01-01.
    const outcome = await runs({ copy, now: () => 0, ...deps });
    return outcome.kind === 'ask' ? runs({ copy, now: () => 0, ...deps }, 'bring') : outcome;
  };
  anew();
  ownWork();
  await brings();
  // What an uninterrupted move leaves is the measure for the interrupted ones below.
  const whole = left();
  assert.deepEqual(Object.keys(whole.names).sort(), [
    'ambrovex',
    'ambrovex.set-aside-1970-01-01',
    'steerwright-3000',
  ]);
  using disk = new DyingDisk();
  // The number of rounds isn't written down: each allows one change more than the last, until
  // disk.run reports that the move came to its end. A step added to the move is thus covered
  // without a change here.
  for (let changes = 0, isWhole = false; !isWhole; changes += 1) {
    anew();
    ownWork();
    // The killed start uses a process number that isn't running, so the next start, under another
    // number, has to get past the lock and the staged folder that it left.
    isWhole = await disk.run(changes, () => brings({ pid: GONE }));
    assertOlderWhole();
    assert.deepEqual(await brings(), { kind: 'moved' }, `after ${changes} changes`);
    // Own work that was set aside twice would show here: without putBackOwnWork the second start
    // could find the first name taken and add a folder ending in -2.
    assert.deepEqual(left(), whole, `after ${changes} changes`);
  }
  assertMoved();
});

test('where both folders hold work the person says which counts, and neither is lost', async () => {
  anew();
  ownWork();
  const own = contentsOf(to);
  assert.deepEqual(await runs(), { kind: 'ask' });
  assert.deepEqual(contentsOf(to), own);
  assert.equal(await keepOwnWork(move, process.pid), true);
  assert.deepEqual([contentsOf(to), dueMove(dirname(to), 'amx', 'release')], [own, undefined]);
  // keepOwnWork retires the folder without a destination. JSON.stringify drops the undefined
  // movedTo, so the marker closes the folder but names no place.
  assert.equal(wasMovedTo(from, to), false);
  assertOlderWhole();
});

test('a new installation keeps its channel, and a box that is open its profile', async () => {
  anew();
  mkdirSync(join(to, 'word-profile-abc123'), { recursive: true });
  writeFileSync(join(to, 'update-channel.json'), '"early"');
  // The two channels differ, so the check below shows which survived: emptyInto renames the new
  // folder's file over the copied one.
  writeFileSync(join(from, 'update-channel.json'), '"usual"');
  assert.deepEqual(await runs(), { kind: 'moved' });
  assert.equal(readFileSync(join(to, 'update-channel.json'), 'utf8'), '"early"');
  assert.equal(existsSync(join(to, 'word-profile-abc123')), true);
});

test('a move that can’t be made changes nothing, and says why', async (t) => {
  const stop = new AbortController();
  const fails = (error: Error) => async () => Promise.reject(error);
  // stageMove goes by the code, not the message. In the case that uses it the free space is ample,
  // so the refusal must come from the failed copy and not from the check before it.
  const full = Object.assign(new Error('write'), { code: 'ENOSPC' });
  /** The copy as it is, and then something happens to it. */
  const altered = (change: (staged: string) => void): Partial<MoveDeps> => ({
    // The change comes after the copy and before compareTrees, so the comparison has to find it.
    copy: async (...args) => {
      await copy(...args);
      change(args[1]);
    },
  });
  const said = (staged: string) => join(staged, 'steerwright', 'sessions', 'said.jsonl');
  const cases: readonly (readonly [string, object, Partial<MoveDeps>, (() => void)?])[] = [
    [
      'asleep',
      failed('The computer went to sleep.'),
      { copy: fails(new Error('The computer went to sleep.')) },
    ],
    ['full', { reason: 'no-space', free: 1e12 }, { copy: fails(full), free: async () => 1e12 }],
    ['small', { reason: 'no-space', free: 1000 }, { free: async () => 1000 }],
    ['inside', { reason: 'app-runs-inside' }, { programDir: join(from, 'app') }],
    ['running', { reason: 'own-work-running' }, { ownWorkRuns: () => true }],
    ['later', failed(/a different time/), altered((staged) => utimesSync(said(staged), 1, 1))],
    [
      'other bytes',
      failed(/different contents/),
      altered((staged) => {
        // The times are put back after the write, so the contents are what differs; the case
        // before this one covers a changed time.
        const { atime, mtime } = statSync(said(staged));
        writeFileSync(said(staged), '{"said":"Nay"}\n');
        utimesSync(said(staged), atime, mtime);
      }),
      () => utimesSync(said(from), 2000, 2000),
    ],
    [
      'stopped',
      failed(MOVE_STOPPED),
      { signal: stop.signal, ...altered(() => stop.abort(new Error(MOVE_STOPPED))) },
    ],
    [
      'open',
      { reason: 'old-app-open' },
      {},
      () => symlinkSync(`${hostname()}-${process.pid}`, join(from, 'SingletonLock')),
    ],
    [
      'newer',
      { reason: 'unsupported' },
      {},
      () => {
        // A migration number beyond those this edition knows must make the saved data unsupported,
        // which refusalBefore reports before anything is copied.
        const db = new DatabaseSync(join(from, 'steerwright.db'));
        db.exec('INSERT INTO schema_migrations (version) VALUES (100000)');
        db.close();
      },
    ],
  ];
  for (const [name, expected, deps, before] of cases) {
    await t.test(name, async () => {
      anew();
      before?.();
      const outcome = await runs(deps);
      assert.partialDeepStrictEqual(outcome, { kind: 'refused' });
      const refusal = outcome.kind === 'refused' ? outcome.refusal : undefined;
      // A pattern can't be compared as a value, so it is matched against the detail; the other
      // cases compare the refusal's fields.
      if ('detail' in expected && expected.detail instanceof RegExp) {
        assert.match(refusal?.reason === 'failed' ? refusal.detail : '', expected.detail);
      } else {
        assert.partialDeepStrictEqual(refusal, expected);
      }
      // The older folder must be all that is left there: no new data folder and no staged copy.
      assert.deepEqual(readdirSync(dirname(to)), ['steerwright-3000']);
      assert.equal(existsSync(join(from, 'retired-profile.json')), false);
    });
  }
});

function failed(detail: string | RegExp) {
  return { reason: 'failed', detail, committed: false };
}

test('a copy that was checked is taken as it is, unless the older edition has worked on', async () => {
  for (const hasWorkedOn of [false, true]) {
    anew();
    // ownWorkRuns is asked first in refusalBefore and again in commitMove. Answering true only the
    // second time stops the move once the copy is checked, and that copy stays.
    await runs({ copy, ownWorkRuns: secondTime() });
    assert.equal(stagedFolders(to).length, 1);
    if (hasWorkedOn) {
      const later = join(from, 'steerwright', 'sessions', 'later.jsonl');
      writeFileSync(later, 'later');
      utimesSync(later, 2_000, 2_000);
    }
    let copied = 0;
    const counts: MoveDeps['copy'] = (...args) => {
      copied += 1;
      return copy(...args);
    };
    assert.deepEqual(await runs({ copy: counts }), { kind: 'moved' });
    // With later.jsonl added, compareTrees fails against the checked copy, so takesCheckedCopy
    // turns it down and one new copy is made; otherwise none is.
    assert.equal(copied, hasWorkedOn ? 1 : 0);
    assert.equal(existsSync(join(to, 'steerwright', 'sessions', 'later.jsonl')), hasWorkedOn);
  }
});

test('what the earlier edition saves while its folder is copied comes along, or the move waits', async () => {
  const opens = (staysOpen: boolean) => () => {
    const lock = join(from, 'SingletonLock');
    // The link names this computer and this running process, so the folder counts as held by an
    // open copy.
    symlinkSync(`${hostname()}-${process.pid}`, lock);
    const said = join(from, 'steerwright', 'sessions', 'said.jsonl');
    writeFileSync(said, 'later');
    utimesSync(said, 2_000, 2_000);
    // Making and removing the lock changes the folder's modification time, which lastOpened
    // notices, so runMove stages again. If the lock stays, the loop ends and commitMove refuses.
    if (!staysOpen) rmSync(lock);
  };
  for (const staysOpen of [false, true]) {
    anew();
    // The copy has been compared by then.
    const settle = once(opens(staysOpen));
    const outcome = await runs({ copy, settle });
    const isMoved = outcome.kind === 'moved';
    assert.equal(isMoved, !staysOpen);
    if (!isMoved) assert.partialDeepStrictEqual(outcome, { refusal: { reason: 'old-app-open' } });
    rmSync(join(from, 'SingletonLock'), { force: true });
    assert.deepEqual(await runs({ copy }), { kind: 'moved' });
    assert.equal(readFileSync(join(to, 'steerwright', 'sessions', 'said.jsonl'), 'utf8'), 'later');
  }
});

function once(act: () => void): () => Promise<void> {
  let isDone = false;
  return async () => {
    // stageMove can run twice in one move. Were act to run in both, the folder would change again
    // each time and the loop in runMove would not settle.
    if (!isDone) act();
    isDone = true;
  };
}

test('own work that appears during the move is never set aside unasked', async () => {
  anew();
  // settle runs after runMove has looked for own work and before the commit, so emptyInto is what
  // has to notice it, and it throws before it removes anything.
  const outcome = await runs({ copy, settle: once(ownWork) });
  assert.partialDeepStrictEqual(outcome, { kind: 'refused', refusal: { committed: false } });
  assert.match(JSON.stringify(outcome), /steerwright\.db appeared in .*ambrovex during the move\./);
  assert.equal(readFileSync(join(to, 'steerwright.db'), 'utf8'), 'own');
  assert.deepEqual(await runs({ copy }), { kind: 'ask' });
});

test('half of a copy that was being removed is never taken for a checked one', async (t) => {
  using disk = new DyingDisk();
  for (let changes = 0, isWhole = false; !isWhole; changes += 1) {
    const appData = testFolder(t);
    const [older, own] = [join(appData, 'steerwright-3000'), join(appData, 'ambrovex')];
    const staged = stagedFolderFor(own, GONE);
    for (const folder of [older, staged]) {
      mkdirSync(folder);
      // The names sort before and after folder-move.json, so a removal in name order would take
      // the record between them. removeStaged has to take it first.
      for (const name of ['a', 'z']) writeFileSync(join(folder, name), name);
    }
    writeMoveRecord(staged, { state: 'verified', outside: [] });
    isWhole = await disk.run(changes, () => keepOwnWork({ from: older, to: own }, GONE));
    // The person has no more use for it.
    rmSync(older, { recursive: true });
    const isTaken = dueMove(appData, 'amx', 'release') !== undefined;
    const holds = existsSync(staged) ? readdirSync(staged).length : 0;
    // A whole staged folder holds three entries: a, z and the record. Being taken is right only
    // with all three; with the older folder gone, the record alone decides whether a move is due.
    assert.equal(isTaken && holds < 3, false, `after ${changes} changes`);
  }
});

test('a data folder that a link leads elsewhere takes the work there', async (t) => {
  anew();
  const disk = testFolder(t);
  mkdirSync(join(disk, 'data'));
  writeFileSync(join(disk, 'data', 'update-channel.json'), '"early"');
  symlinkSync(join(disk, 'data'), to);
  assert.deepEqual(await runs(), { kind: 'moved' });
  assertMoved();
  // The link must still lead to the same place, and the staged copy, which was made beside the
  // real folder, must be gone.
  assert.deepEqual([readlinkSync(to), readdirSync(disk)], [join(disk, 'data'), ['data']]);
  assert.equal(readFileSync(join(to, 'update-channel.json'), 'utf8'), '"early"');
});

test('a link that can’t be written keeps nobody from the moved work', async (t) => {
  anew();
  t.mock.method(console, 'error', () => {});
  const listed = join(project, '.git', 'worktrees', 'a', 'gitdir');
  // The real function is taken before the mock replaces it; read later, the mock would call
  // itself.
  const { renameSync } = fs;
  t.mock.method(fs, 'renameSync', (before: string, after: string) => {
    if (after === listed) throw Object.assign(new Error('read-only'), { code: 'EROFS' });
    renameSync(before, after);
  });
  // Named imports of node:fs keep the real renameSync until this call updates them. It is needed
  // again after restoreAll, or later tests would go on with the mock.
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  assert.deepEqual(await runs({ copy }), { kind: 'moved' });
  assert.equal(readMoveRecord(to)?.state, 'done');
});

test('a start that comes to the move once another has made it goes on', async () => {
  anew();
  await runs({ copy });
  // The move is no longer due, so refusalBefore is skipped; asked, it would refuse because own
  // work runs.
  assert.deepEqual(await runs({ ownWorkRuns: () => true }), { kind: 'moved' });
});

/** False when it is first asked, and true from then on. */
function secondTime(): () => boolean {
  let asked = 0;
  return () => ++asked > 1;
}

test('a lock that a crash left before this computer last started holds nothing', async () => {
  anew();
  const lock = join(from, 'SingletonLock');
  // Process 1 exists on a running Unix system, so a missing process can't be what frees the lock.
  // Its time, one second after the epoch, has to.
  symlinkSync(`${hostname()}-1`, lock);
  lutimesSync(lock, 1, 1);
  assert.deepEqual(await runs({ copy }), { kind: 'moved' });
});

test('only what is a link of git’s is read as one', () => {
  const cases = [
    ['worktree', 'gitdir: /a b/c\n', '/a b/c', 'gitdir: /new\n'],
    ['worktree', '/a\n', undefined],
    ['worktree', 'gitdir: /a\n/b\n', undefined],
    ['repository', '/a b/.git\r\n', '/a b/.git', '/new\n'],
    ['repository', '/a\n/b\n', undefined],
    ['repository', '\n', undefined],
  ] as const;
  for (const [kind, text, path, next] of cases) {
    // Text that isn't a link gives undefined for both values. A path may hold spaces and end in
    // CRLF, but a second line rules it out, and naming writes a plain newline.
    const link = readGitLink(text, kind);
    assert.deepEqual([link?.path, link?.naming('/new')], [path, next], text);
  }
});
