/*
 * Plays a person against the hand-over of an older data folder, in a recorded window and in a
 * terminal, on real folders below a test folder. The helper olderWork builds the older folder and
 * the dependencies, and shown drives the window to its end with a list of presses. Single tests
 * then put in a held lock, a full disk, a step that throws or an older process that won't stop.
 * The last test looks at the markup alone and runs no move.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setImmediate as soon } from 'node:timers/promises';
import { moveDeps } from '../../../test/standins/earlierEdition.ts';
import { olderRun } from '../../../test/standins/olderRun.ts';
import { RecordingWebView, type RecordingWindow } from '../../../test/standins/recordingWebView.ts';
import { testFolder } from '../../../test/standins/testCore.ts';
import type { MoveDeps, MoveRefusal } from '../../core/folderMove/folderMove.ts';
import { openDatabase } from '../../core/storage/database.ts';
import { isProfileRetired } from '../../core/storage/dataFolder/retiredProfile.ts';
import { holdDataFolder } from '../launch/folderLock.ts';
import type { Program } from '../program.ts';
import { dueHandOver } from './dueHandOver.ts';
import { type HandOver, handOverInWindow } from './handOver.ts';
import { actionOf, HAND_OVER_ADDRESS, type HandOverAction, handOverBody, liveBody } from './handOverPage.ts';
import { HAND_OVER_NAMES as names, refusalWords } from './handOverWords.ts';
import { MoveWindow } from './moveWindow.ts';
import { runHandOverInTerminal } from './terminalHandOver.ts';

/**
 * About eleven and a half days, so the wait for an older run never ends first, and still below the
 * 2^31 - 1 ms that a Node timer can hold.
 */
const FOREVER_MS = 1e9;

/**
 * Only the older folder is made, with a database in it. The new one is left out, so a test that
 * wants the question about two places has to create it and put something there.
 */
function olderWork(t: TestContext, deps: Partial<MoveDeps> = {}): HandOver {
  const root = testFolder(t);
  const move = { from: join(root, 'steerwright-3000'), to: join(root, 'ambrovex') };
  mkdirSync(move.from);
  openDatabase(move.from).close();
  return {
    move,
    deps: moveDeps(join(root, 'claude'), deps),
    takeOver: {
      ...{ hostName: olderRun.hostName, programs: [olderRun.program], runsUnder: () => false },
      waitMs: FOREVER_MS,
    },
  };
}

/** A person at the window: they read each page, and press what the test says. */
async function shown(handOver: HandOver, presses: readonly (HandOverAction | 'close')[]) {
  const webView = new RecordingWebView();
  const window = new MoveWindow(webView, names);
  // Not awaited yet: the hand-over waits for presses that only the loop below makes, so awaiting
  // it here would hang.
  const over = handOverInWindow(handOver, window);
  const pages: string[] = [];
  let isOver = false;
  void over.finally(() => {
    isOver = true;
  });
  const left = [...presses];
  while (!isOver) {
    // Gives the event loop a turn, so that the move and the window get on between two looks at the
    // page.
    await soon();
    const [drawn] = webView.windows as RecordingWindow[];
    const page = drawn && String((await webView.load('app-page://hand-over/'))?.body);
    const title = /<h1>(.*?)<\/h1>/.exec(page ?? '')?.[1]?.replaceAll('&#39;', "'");
    // A page counts as new by its title alone, so a view drawn again under the same title is
    // neither recorded nor answered twice.
    if (!drawn || !title || title === pages.at(-1)) continue;
    pages.push(title);
    // A page without a form can't be answered, and a press on the page of the running move would
    // stop it. Neither uses up a press.
    if (!page?.includes('<form') || title.startsWith('Bringing')) continue;
    // With no press left the address ends in do=undefined, which actionOf takes for no action.
    const press = left.shift();
    if (press === 'close') drawn.end();
    else drawn.tell('leave', { address: `${HAND_OVER_ADDRESS}?do=${press}` });
  }
  return { goesOn: await over, pages };
}

test('each choice does what it says where both folders hold work', async (t) => {
  // Each row holds the press, whether the start goes on, and whether the older folder is retired
  // afterwards. Putting the question off goes on without retiring it, and closing the window ends
  // the start.
  const cases = [
    ['bring', true, true],
    ['keep', true, true],
    ['later', true, false],
    ['close', false, false],
  ] as const;
  for (const [press, goesOn, isRetired] of cases) {
    const handOver = olderWork(t);
    const { from, to } = handOver.move;
    mkdirSync(to);
    // A file of the new folder's own makes it hold work, which leads to the question. Its absence
    // at the end shows that the older work took its place, which only bring may do.
    writeFileSync(join(to, 'own'), 'work');
    const told = await shown(handOver, [press]);
    assert.equal(told.goesOn, goesOn, press);
    assert.equal(told.pages[0], 'Ambrovex found saved work in two places');
    assert.deepEqual([isProfileRetired(from), existsSync(join(to, 'own'))], [isRetired, press !== 'bring']);
  }
});

test('a start beside the app that runs leaves the question that was put off', (t) => {
  const { move } = olderWork(t);
  const program: Program = { args: [], path: '', version: '1.0.0', packaged: true, flavor: 'release' };
  const config = process.env.XDG_CONFIG_HOME;
  // The function under test reads process.env itself, so the variable has to point at the folder
  // above the older one.
  process.env.XDG_CONFIG_HOME = dirname(move.from);
  t.after(() => {
    // Assigning undefined would leave the text "undefined" in the environment, so a variable that
    // wasn't set has to be deleted.
    if (config === undefined) delete process.env.XDG_CONFIG_HOME;
    else process.env.XDG_CONFIG_HOME = config;
  });
  mkdirSync(move.to);
  // Holding the lock plays the app that runs on the new folder. While it is held no move is due,
  // and after letGo the same move is due again.
  const letGo = holdDataFolder(move.to);
  assert.equal(dueHandOver(program), undefined);
  letGo?.();
  assert.deepEqual(dueHandOver(program), move);
});

test('a refusal can be tried again, or ends the start', async (t) => {
  let free = 1_000;
  // The function reads the variable at each call, so a later change counts for this hand-over too.
  const handOver = olderWork(t, { free: async () => free });
  const title = 'The disk has too little room';
  assert.deepEqual(await shown(handOver, ['quit']), { goesOn: false, pages: [title] });
  const again = shown(handOver, ['again']);
  free = 1e15;
  assert.equal((await again).goesOn, true);
  assert.equal(existsSync(join(handOver.move.to, 'steerwright.db')), true);
});

test('a step that throws is shown as well', async (t) => {
  let isFull = true;
  const handOver = olderWork(t, {
    // The error leaves runMove as a rejection, which the window's hand-over turns into a refusal
    // page instead of failing itself.
    ownWorkRuns: () => {
      if (isFull) throw new Error('ENOSPC: no space left on device, write');
      return false;
    },
  });
  // The caught error is also logged, which would only clutter the test's output.
  t.mock.method(console, 'error', () => {});
  const title = 'Steerwright 3000&#39;s work could not be brought over';
  const pages = await shown(handOver, ['quit']);
  assert.deepEqual(pages, { goesOn: false, pages: [title.replaceAll('&#39;', "'")] });
  isFull = false;
  // The same folders serve again, so the failed run must have left the older work movable. No
  // press is needed, as the new folder holds nothing to ask about.
  assert.equal((await shown(handOver, [])).goesOn, true);
});

test('an older run that doesn’t stop is ended only by the person’s own word', async (t) => {
  for (const press of ['quit', 'force'] as const) {
    const older = await olderRun.start(t, ['run'], { stubborn: true });
    const handOver = olderWork(t);
    const move = { ...handOver.move, from: older.from };
    openDatabase(older.from).close();
    // A wait of 0 gives the stubborn process up at once, which brings the page that offers to end
    // it.
    const { pages, goesOn } = await shown(
      { ...handOver, move, takeOver: { ...handOver.takeOver, waitMs: 0 } },
      [press, 'again'],
    );
    assert.ok(pages.includes('Steerwright 3000 has not stopped'));
    // Quitting ends the start and leaves the older process running; force ends the process and the
    // start goes on.
    assert.deepEqual([goesOn, older.isRunning()], press === 'force' ? [true, false] : [false, true]);
  }
});

test('a terminal tells each step, and asks before it ends anything', async (t) => {
  // One terminal hand-over against a fresh older process. Without an answer ask is left out
  // altogether, as in a terminal where nobody can be asked.
  const tell = async (answer: string | undefined, stubborn: boolean, stop = new AbortController()) => {
    const older = await olderRun.start(t, ['work', 'run'], { stubborn });
    openDatabase(older.from).close();
    const base = olderWork(t);
    const loaded: string[] = [];
    const lines: string[] = [];
    const end = await runHandOverInTerminal(
      {
        ...base,
        move: { ...base.move, from: older.from },
        takeOver: { ...base.takeOver, unloadAgent: async () => {}, waitMs: stubborn ? 0 : FOREVER_MS },
        // Counts the agents started again: 1 where the older copy was let go for nothing, 0 after
        // a move.
        loadAgent: async ({ label }) => void loaded.push(label),
      },
      {
        print: (line) => void lines.push(line),
        stop: stop.signal,
        ...(answer !== undefined && {
          ask: async (prompt) => {
            assert.equal(prompt, 'Type yes to stop it now: ');
            return answer;
          },
        }),
      },
    );
    return { end, lines, isRunning: older.isRunning(), loaded: loaded.length };
  };
  const clean = await tell(undefined, false);
  assert.deepEqual([clean.end, clean.isRunning, clean.loaded], ['here', false, 0]);
  assert.equal(clean.lines[0], "Stopping Steerwright 3000's background work");
  assert.deepEqual(clean.lines.slice(-2), [
    'Checking the copy.',
    "Steerwright 3000's work is now in Ambrovex.",
  ]);
  // The line break that comes with typed input must not spoil the yes.
  const forced = await tell('yes\n', true);
  assert.deepEqual([forced.end, forced.isRunning], ['here', false]);
  // A no and a missing ask end alike: exit code 1, the older process still running and its agent
  // started again.
  for (const answer of ['no', undefined]) {
    const refused = await tell(answer, true);
    assert.partialDeepStrictEqual(refused.end, { reason: 'start-failed', exitCode: 1 });
    assert.deepEqual([refused.isRunning, refused.loaded], [true, 1]);
  }
  const stop = new AbortController();
  // Aborted before the run begins, so even a yes ends nothing, and the exit code is 0 because
  // stopping is no failure.
  stop.abort();
  const stopped = await tell('yes', true, stop);
  assert.partialDeepStrictEqual(stopped.end, { reason: 'signal', exitCode: 0 });
  assert.deepEqual([stopped.isRunning, stopped.loaded], [true, 1]);
});

test('the pages say what the person can do', () => {
  // Finds only values that close their tag, with or without autofocus. The value of a progress bar
  // is followed by max and doesn't match.
  const buttons = (body: string) =>
    [...body.matchAll(/value="(\w+)"( autofocus)?>/g)].map(([, name]) => name);
  const refused = (refusal: MoveRefusal) => handOverBody({ kind: 'refused', refusal }, names);
  const cases = [
    [{ reason: 'no-space', needed: 4_800_000_000, free: 1_200_000_000 }, ['again', 'quit']],
    [{ reason: 'own-work-running' }, ['again', 'quit']],
    [{ reason: 'old-app-open' }, ['again', 'quit']],
    [{ reason: 'unsupported' }, ['quit']],
    [{ reason: 'app-runs-inside' }, ['quit']],
  ] as const;
  for (const [refusal, offered] of cases) assert.deepEqual(buttons(refused(refusal)), offered);
  // Sizes are told in powers of 1000, the needed one first: 4,800,000,000 bytes read as 4.8 GB.
  assert.match(refusalWords(cases[0][0], names).text, /4\.8 GB.*1\.2 GB/);
  assert.deepEqual(buttons(handOverBody({ kind: 'stopping' }, names)), []);
  assert.deepEqual(buttons(handOverBody({ kind: 'wont-stop' }, names)), ['force', 'quit']);
  assert.equal(actionOf(`${HAND_OVER_ADDRESS}?do=force`), 'force');
  const working = (phase: 'verifying' | 'finishing', stepElapsedMs: number) =>
    liveBody(
      {
        kind: 'working',
        progress: { phase, done: 10, total: 100 },
        clock: { elapsedMs: stepElapsedMs, stepElapsedMs },
      },
      names,
    );
  assert.match(working('verifying', 1_000), />10 of 100 files and folders · 1 s so far</);
  // Ten of 100 in 10 s leaves 90 s at the same pace, told as about 2 min. After 1 s, above, no
  // estimate is given yet.
  assert.match(working('verifying', 10_000), /· 10 s so far · about 2 min left</);
  // The style sheet hides the form by this class, so the quit button goes once the move is
  // finishing.
  assert.match(working('finishing', 1_000), /class="last"/);
});
