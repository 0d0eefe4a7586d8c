/*
 * Checks how a start of the program is judged and carried out: what its words ask for, which
 * folder keeps the data, who holds that folder, and how a later launch reaches the open window or
 * the person. Locks, links and child processes are real here, while the person's answers and the
 * readings on Windows come from stubs. Many tests run a table of cases through one function.
 * Within a test the order of the steps matters, since a step often starts from the lock, the files
 * or the counters that an earlier one left.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import fs, {
  existsSync,
  lutimesSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as delay, setImmediate as nextTurn } from 'node:timers/promises';
import { testFolder } from '../../../test/standins/testCore.ts';
import { relaunchArgs } from '../relaunch.ts';
import { commandPipeHeld, holdCommandPipe } from '../run/commandPipe.ts';
import { markRunning } from '../run/runRecords.ts';
import { argsThroughStarter } from '../starter.ts';
import { appDataFolder, chooseUserDataDir, sourceRunIsolated } from './dataFolder.ts';
import { holdDataFolder, lockHolder } from './folderLock.ts';
import { launchMode, type PersonWord } from './launchWords.ts';
import { askPersonWord, oneWordAtATime, WORD_RECORDS } from './personWord.ts';
import { endWithRequesterGone, requesterOf } from './showPersonWord.ts';
import { type TellPerson, takeDataFolder } from './takeDataFolder.ts';
import { answerLaunches } from './windowAsks.ts';
import { type HolderReading, tellWindowsHolder } from './windowsHolder.ts';

test('the first word behind the program and its entry says what a launch is', () => {
  // Unpackaged, the first word that is no switch is the entry: run alone opens the window there,
  // while index.ts run is a run. A case without a fourth entry expects a mode that carries no
  // words, which differs from the empty list of a plain run.
  const cases: readonly (readonly [args: string, unpackaged: boolean, mode: string, words?: string])[] = [
    ['run', false, 'run', ''],
    ['--no-sandbox run --settings x', false, 'run', '--settings x'],
    ['index.ts run', true, 'run', ''],
    ['index.ts --no-sandbox run', true, 'run', ''],
    ['run', true, 'window'],
    ['run index.ts', true, 'window'],
    ['work run', false, 'work', 'run'],
    ['work status', false, 'work', 'status'],
    ['status --json', false, 'status', '--json'],
    ['link --phone', false, 'link', '--phone'],
    ['', false, 'window'],
    ['--user-data-dir=/run', false, 'window'],
    ['index.ts --start-here', true, 'window'],
    ['index.ts --person-word=dock run', true, 'person-word'],
    ['index.ts --person-word=other run', true, 'run', ''],
  ];
  for (const [args, unpackaged, kind, words] of cases) {
    // Splitting an empty line gives one empty string, so the filter is what makes that case a
    // launch without arguments.
    const mode = launchMode(args.split(' ').filter(Boolean), unpackaged);
    assert.deepEqual([mode.kind, 'words' in mode ? mode.words.join(' ') : undefined], [kind, words], args);
  }
});

test('the data folder is the one that is named, else the own one of the build', () => {
  const facts = { args: [], packaged: false, flavor: 'release', env: {}, appData: '/data' } as const;
  const named = { AMBROVEX_USER_DATA_DIR: '/named' };
  // A value of blanks is trimmed to nothing and counts as not set. A packaged build passes over
  // the environment, but the switch still names the folder there.
  const cases: readonly (readonly [Partial<Parameters<typeof chooseUserDataDir>[0]>, string, string])[] = [
    [{}, 'own', '/data/ambrovex'],
    [{ packaged: true, flavor: 'dev' }, 'own', '/data/ambrovex-dev'],
    [{ env: named }, 'environment', '/named'],
    [{ env: { ZW3000_USER_DATA_DIR: '/older' } }, 'environment', '/older'],
    [{ env: { AMBROVEX_USER_DATA_DIR: '  ' } }, 'own', '/data/ambrovex'],
    [{ packaged: true, env: named }, 'own', '/data/ambrovex'],
    [{ packaged: true, env: named, args: ['x', '--user-data-dir=/switched'] }, 'switch', '/switched'],
  ];
  for (const [more, kind, dir] of cases) {
    assert.deepEqual(chooseUserDataDir({ ...facts, ...more }), { kind, dir });
  }
  // Either of the two variables isolates a run from source, and a blank one doesn't.
  assert.deepEqual(
    [{}, { AMBROVEX_USER_DATA_DIR: ' ' }, named, { AMBROVEX_HELPER_DATA_DIR: '/work' }].map((env) =>
      sourceRunIsolated(env, false),
    ),
    [false, false, true, true],
  );
  assert(sourceRunIsolated({}, true) && sourceRunIsolated({}, false, '/own'));
  // The home folder is handed in, so the result doesn't depend on the account that runs the test.
  assert.equal(appDataFolder('darwin', {}, '/home/kim'), '/home/kim/Library/Application Support');
  assert.equal(appDataFolder('linux', {}, '/home/kim'), '/home/kim/.config');
});

test('a folder is held by one process, named by its lock, and a lock that nobody holds is taken over', (t) => {
  const folder = testFolder(t);
  const link = join(folder, 'SingletonLock');
  const letGo = holdDataFolder(folder);
  // Asked as Windows, the holder is found by the lock alone, so the answer is an empty object:
  // held, without a pid.
  assert.deepEqual([lockHolder(folder), lockHolder(folder, 'win32')], [{ pid: process.pid }, {}]);
  // The same process is refused too, once the lock's short timeout has passed, so no second
  // process is needed to play the rival.
  assert.equal(holdDataFolder(folder), undefined);
  // Dates the link itself back to 1970, not what it points to: the age of a link must not cost a
  // living holder its pid.
  lutimesSync(link, 0, 0);
  assert.deepEqual(lockHolder(folder), { pid: process.pid }, 'the clock was set since');
  rmSync(link);
  assert.deepEqual(lockHolder(folder), {}, 'held, by somebody');
  // The link is removed by force, so it does no harm that it has gone already; closing the
  // database then ends the lock.
  letGo?.();
  assert.deepEqual([lockHolder(folder), lockHolder(folder, 'win32')], [null, null]);

  // The parent serves as another living program on this host. The database lock is free by now, so
  // it is the link alone that makes the hold fail.
  symlinkSync(`${hostname()}-${process.ppid}`, link);
  assert.equal(holdDataFolder(folder), undefined, 'another program holds it by the link alone');
  // A pid that nobody has, another host and a text without host or pid: none of them counts as a
  // holder, and the hold puts its own link in their place.
  for (const stale of [`${hostname()}-99999999`, 'other-host-1', 'nothing']) {
    const own = testFolder(t);
    symlinkSync(stale, join(own, 'SingletonLock'));
    const take = holdDataFolder(own);
    assert.deepEqual(lockHolder(own), { pid: process.pid }, stale);
    take?.();
  }
});

const besideRunIn = (folder: string) => ({ folder: join(folder, 'beside-window'), startsHere: false });

test('a launch on a held folder asks the window once, and the person about anything else', async (t) => {
  const folder = testFolder(t);
  const letGo = holdDataFolder(folder);
  const asked: PersonWord[] = [];
  let came = 0;
  // Plays the person. The first question is answered with 0, so the launch leaves. During the
  // second the holder lets go, and the stub then waits to be called off.
  const tell: TellPerson = async (word, signal) => {
    asked.push(word);
    if (word === 'dock') return 0;
    if (asked.length === 1) return 0;
    letGo?.();
    // Resolves only through the signal, so the test would never end if the launch didn't withdraw
    // its question after getting the folder.
    await new Promise((resolve) => signal?.addEventListener('abort', resolve));
    return null;
  };
  const endAnswers = answerLaunches(folder, () => {
    came += 1;
  });
  assert.equal(await takeDataFolder(folder, tell, besideRunIn(folder)), 'came-forward');
  assert.deepEqual([came, asked], [1, []], 'the window came forward, and nothing was said');
  assert.deepEqual(readdirSync(join(folder, 'launches')), ['window']);
  // The lock is still held, but no window answers for the folder any more, so the next launch has
  // to turn to the person.
  endAnswers();

  assert.equal(await takeDataFolder(folder, tell, besideRunIn(folder)), 'left');
  const taken = await takeDataFolder(folder, tell, besideRunIn(folder));
  assert.deepEqual(asked, ['once-closed', 'once-closed']);
  assert.deepEqual(lockHolder(folder), { pid: process.pid }, 'opened as the holder let it go');
  // The outcome may also be a word or an object; only the function holds this folder and can let
  // it go.
  if (typeof taken === 'function') taken();
});

test('one window opens beside a command run, and later launches ask that', async (t) => {
  const folder = testFolder(t);
  const letGo = holdDataFolder(folder);
  const noScreen = { display: 'none', keychain: 'not-applicable' } as const;
  // Noted under the pid that holds the lock, this run is what makes the launch open beside it
  // instead of asking the person, as in the test before.
  markRunning(folder, { pid: process.pid, startedAt: new Date().toISOString() }, noScreen);
  const beside = besideRunIn(folder);
  const silent: TellPerson = async () => assert.fail('nobody is asked');
  const taken = await takeDataFolder(folder, silent, beside);
  assert(typeof taken === 'object');
  let came = 0;
  // Listens in the folder beside, although the later launch is aimed at the held one: it has to
  // find its way there.
  const endAnswers = answerLaunches(beside.folder, () => {
    came += 1;
  });
  // The elements are worked out in order, so the counter is read after the launch has been
  // answered.
  assert.deepEqual([await takeDataFolder(folder, silent, beside), came], ['came-forward', 1]);
  endAnswers();
  taken.letGoBeside();
  const asked: PersonWord[] = [];
  // push gives the new length, so the first question is answered with 0.
  const tell: TellPerson = async (word) => asked.push(word) - 1;
  assert.equal(await takeDataFolder(folder, tell, { ...beside, startsHere: true }), 'left');
  assert.deepEqual(asked, ['once-closed'], 'the app itself waits for the run');
  letGo?.();
});

test('a window hears a later launch where other programs have taken every file watcher', async (t) => {
  const folder = testFolder(t);
  const watch = t.mock.method(fs, 'watch', () => {
    throw new Error('ENOSPC: System limit for number of file watchers reached');
  });
  // Named imports of node:fs see the stub only after this call, and the real function again only
  // after the second one below.
  syncBuiltinESMExports();
  const letGo = holdDataFolder(folder);
  const endAnswers = answerLaunches(folder, () => {});
  watch.mock.restore();
  syncBuiltinESMExports();
  // The launch has its watcher back; just the window was set up without one. The stub's answer
  // could not bring the window forward, so the window itself must have heard.
  assert.equal(await takeDataFolder(folder, async () => 'unshown', besideRunIn(folder)), 'came-forward');
  endAnswers();
  letGo?.();
});

test('on Windows a command is told by its pipe, and only a window that took its place is asked', async () => {
  const reading = (state: string): HolderReading => ({
    lockHeld: state.includes('lock'),
    pipeHeld: state.includes('pipe'),
    noted: state.includes('note'),
  });
  // The states are read one after another. Lock and pipe without a note are read again; when the
  // pipe goes and the lock stays, the window is asked. The person hears of an unidentified holder
  // only in the cases where no reading showed a pipe.
  const cases: readonly (readonly [
    states: readonly string[],
    answers: boolean,
    holder: string,
    heard: string,
  ])[] = [
    [['lock pipe note'], true, 'run', ''],
    [['lock pipe', 'lock pipe', 'lock pipe note'], true, 'run', ''],
    [['lock pipe', 'lock'], true, 'window', 'ask'],
    [['lock pipe', 'lock'], false, 'free', 'ask'],
    [['lock pipe', ''], true, 'free', ''],
    [['lock', 'lock', ''], true, 'free', 'unidentified'],
    [[''], true, 'free', 'unidentified'],
  ];
  for (const [states, answers, holder, heard] of cases) {
    const left = [...states];
    const said: string[] = [];
    const told = await tellWindowsHolder({
      // Past the end of the list nothing is held. That is how the window that gives no answer ends
      // as free.
      read: async () => reading(left.shift() ?? ''),
      wait: async () => {},
      askWindow: async () => {
        said.push('ask');
        return answers;
      },
      tellUnidentified: () => said.push('unidentified'),
    });
    assert.deepEqual([told, said.join(' ')], [holder, heard], states.join(', '));
  }
});

test('a pipe is held for as long as its command runs', async (t) => {
  const pipe = join(testFolder(t), 'pipe');
  assert.equal(await commandPipeHeld(pipe), false);
  const letGo = await holdCommandPipe(pipe);
  assert.equal(await commandPipeHeld(pipe), true);
  // Not awaited: the very next question must already find the pipe free.
  letGo();
  assert.equal(await commandPipeHeld(pipe), false);
});

test("a copy of the app says the person's answer, and nothing else counts as one", async (t) => {
  const folder = testFolder(t);
  const copy = join(folder, 'copy.mjs');
  const script = (text: string) => writeFileSync(copy, text);
  const ask = (word: PersonWord, signal?: AbortSignal, program = process.execPath) =>
    askPersonWord(word, { program, args: [copy] }, join(folder, 'data'), signal);
  // Only a bare 0 or 1 with exit code 0 is an answer, and for the dock only 0. The longest script
  // prints 1 just when its last argument names this process as the requester; otherwise more text
  // is left, which counts as unshown.
  const cases: readonly (readonly [string, PersonWord, number | 'unshown'])[] = [
    ["setTimeout(() => process.stdout.write('1'), 100)", 'once-closed', 1],
    ["process.stdout.write('0')", 'once-closed', 0],
    ["process.stdout.write('0')", 'dock', 0],
    ["process.stdout.write('1')", 'dock', 'unshown'],
    ["process.stdout.write(' 1')", 'once-closed', 'unshown'],
    ["process.stdout.write('yes')", 'once-closed', 'unshown'],
    ["process.stdout.write('1'); process.exitCode = 1", 'once-closed', 'unshown'],
    [
      "process.stdout.write(process.argv.at(-1).replace('--word-requester=' + process.ppid, '1'))",
      'once-closed',
      1,
    ],
    ['', 'once-closed', 'unshown'],
  ];
  for (const [text, word, reply] of cases) {
    script(text);
    assert.equal(await ask(word), reply, text);
  }

  // One profile and one record after all these asks, so the profile was used again each time. The
  // hyphen sorts before the dot, which puts the profile folder first.
  const kept = readdirSync(join(folder, 'data')).toSorted();
  assert.match(kept.join(), /^word-profile-[0-9a-f]{6},word-profile\.json$/);
  assert.equal(statSync(join(folder, 'data', kept[0] ?? '')).mode & 0o777, 0o700);
  // Exits with 3 when it is given the profile named in HELD, as if that were in use, so the 1 it
  // also prints must not count until another profile is tried.
  script("process.exitCode = process.argv[3].endsWith(process.env.HELD) ? 3 : 0; process.stdout.write('1')");
  process.env.HELD = kept[0] ?? '';
  assert.equal(await ask('once-closed'), 1, 'another profile serves where one is held');
  assert.equal(readdirSync(join(folder, 'data')).length, 4);

  const shown = join(folder, 'shown');
  script(
    `(await import('node:fs')).writeFileSync(${JSON.stringify(shown)}, ''); setInterval(() => {}, 1000)`,
  );
  const reason = new AbortController();
  const unanswered = ask('dock', reason.signal);
  // Waits until the copy runs, so that the abort meets an open question and not one that has yet
  // to start.
  while (!existsSync(shown)) await delay(5);
  reason.abort();
  assert.equal(await unanswered, null);
  // A signal that has already fired wins over a program that can't be started, which would
  // otherwise give unshown.
  assert.equal(await ask('dock', reason.signal, '/no/such/program'), null);
  assert.equal(await askPersonWord('dock', { program: process.execPath, args: [] }, null), 'unshown');

  const other = join(folder, 'other');
  mkdirSync(other);
  // Files with the records' names but foreign content must stay as they are, and nothing may be
  // added beside them.
  for (const name of WORD_RECORDS) writeFileSync(join(other, name), 'mine');
  assert.equal(await askPersonWord('dock', { program: '/no/such/program', args: [] }, other), 'unshown');
  assert.deepEqual(readdirSync(other).toSorted(), [...WORD_RECORDS].toSorted());
  assert.equal(readFileSync(join(other, WORD_RECORDS[0]), 'utf8'), 'mine');
});

test('words are shown one at a time, also after one that failed', async () => {
  const inTurn = oneWordAtATime();
  const said: string[] = [];
  const say = (word: string) => async () => {
    said.push(`${word} begins`);
    // Gives the other word a chance to begin in between; without the turns, b would begin before a
    // ends.
    await nextTurn();
    said.push(`${word} ends`);
    if (word === 'a') throw new Error('no');
    return null;
  };
  const [first, second] = await Promise.allSettled([inTurn(say('a')), inTurn(say('b'))]);
  assert.deepEqual(said, ['a begins', 'a ends', 'b begins', 'b ends']);
  assert.deepEqual([first.status, second.status], ['rejected', 'fulfilled']);
});

test('a box ends with the launch that wanted it', (t) => {
  assert.deepEqual(
    ['4242', '', '-1', '1x'].map((value) => requesterOf([`--word-requester=${value}`])),
    [4242, null, null, null],
  );
  t.mock.timers.enable({ apis: ['setInterval'] });
  // The checks leave 2, 1 and then 0 lives, so two ticks end nothing and the third check does. The
  // ticks after it would raise the count further if the checks went on.
  let lives = 3;
  let ends = 0;
  endWithRequesterGone(
    4242,
    () => {
      ends += 1;
    },
    () => {
      lives -= 1;
      return lives > 0;
    },
    1,
  );
  t.mock.timers.tick(2);
  assert.equal(ends, 0);
  t.mock.timers.tick(10);
  assert.equal(ends, 1);
});

test('the next start keeps everything but what was asked for one start', () => {
  const args = ['index.ts', '--user-data-dir=/d', '--start-here', '--let-go-job', '--ozone-platform=x11'];
  const kept = ['index.ts', '--user-data-dir=/d', '--ozone-platform=x11'];
  assert.deepEqual(relaunchArgs(args, {}), kept);
  // Letting go of the job is passed on only together with starting here; alone it adds nothing.
  assert.deepEqual(relaunchArgs(args, { letGoJob: true }), kept);
  assert.deepEqual(relaunchArgs(args, { startHere: true }), [...kept, '--start-here']);
  assert.deepEqual(relaunchArgs(args, { startHere: true, letGoJob: true }), [
    ...kept,
    '--start-here',
    '--let-go-job',
  ]);
});

test('a copy that a starter began starts again through it, so that its next run can be updated', () => {
  const args = ['/clone/src/main/start.mjs', '--user-data-dir=/d'];
  const starter = { folder: '/clone/out/starter/1', root: '/clone', commit: 'a', edited: false };
  // Only the entry is exchanged, for the script under the starter's root; the switches behind it
  // stay.
  assert.deepEqual(argsThroughStarter({ args, starter }), ['/clone/scripts/ambrovex.mjs', args[1]]);
  assert.deepEqual(argsThroughStarter({ args }), args);
});

test('the app starts again once its process has gone', async (t) => {
  const folder = testFolder(t);
  const [next, mark] = [join(folder, 'next.mjs'), join(folder, 'mark')];
  // Writes under another name and renames, so that the wait below never finds a mark that is only
  // half written.
  writeFileSync(
    next,
    `import { writeFileSync } from 'node:fs';
    writeFileSync(process.argv[2] + '.new', process.argv.slice(3).join());
    (await import('node:fs')).renameSync(process.argv[2] + '.new', process.argv[2]);`,
  );
  const script = `const { startAgain } = await import(${JSON.stringify(import.meta.resolve('../relaunch.ts'))});
    process.once('exit', () => startAgain(process.execPath, ${JSON.stringify([next, mark, '--start-here'])}, {}));
    process.exit(0);`;
  execFileSync(process.execPath, ['--input-type=module', '-e', script]);
  // The process in between has ended by now, but the one it started may still be on its way to the
  // mark.
  while (!existsSync(mark)) await delay(20);
  // Empty because the new start was not asked to start here, so that switch was dropped from the
  // arguments.
  assert.equal(readFileSync(mark, 'utf8'), '');
});
