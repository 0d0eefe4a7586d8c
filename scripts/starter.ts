// Stands before each run of the app from a clone. A run that was asked for an update ends with that request in a folder
// that its process alone has, and begins here again: the clone moves on, and goes back where that doesn't work.

import { execFile, spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { installPackages, ownNode, WORDS } from './begin.mjs';
import { isRunning, leadBack, moveOn, ROOT, RUNS, readTrial } from './cloneMove.mjs';

interface Move {
  readonly from: string;
  readonly to: string;
}

type Step = 'move' | 'install' | 'build' | 'start';

export const FOLDER = join(RUNS, String(process.pid));
/** The app's request, with both commits. */
const REQUEST = join(FOLDER, 'update.json');
/** What the last update came to, where it failed. */
export const LAST = join(FOLDER, 'last.json');

forgetEarlierRuns();
// Numbers of processes come again: only what begins in the place of an earlier run has its folder.
if (process.env.AMBROVEX_DEV_STARTER !== FOLDER) rmSync(FOLDER, { recursive: true, force: true });
mkdirSync(FOLDER, { recursive: true });
process.env.AMBROVEX_DEV_STARTER = FOLDER;
if (existsSync(REQUEST)) await update();
if (readTrial(FOLDER)) followTrial();

/** What git says of the checkout, asked for while the pages are looked at. */
export const status = new Promise<string>((resolve) => {
  const words = ['--no-optional-locks', 'status', '--porcelain=v2', '--branch', '--untracked-files=no'];
  execFile('git', words, { cwd: ROOT }, (_error, stdout) => resolve(stdout));
});

/** Never comes back: whichever version the clone has afterwards begins in this process's place. */
async function update(): Promise<never> {
  const { to }: Move = JSON.parse(readFileSync(REQUEST, 'utf8'));
  for (const done of [REQUEST, LAST]) rmSync(done, { force: true });
  const move = { from: head(), to };
  console.error(`Updating from ${short(move.from)} to ${short(to)}.`);
  const failed = await failedStep(move);
  if (failed) goBack(move, failed);
  return startAnew();
}

/** The new version is built by its own scripts: this one's may not know how. */
async function failedStep({ from, to }: Move): Promise<Step | undefined> {
  try {
    if (!moveOn(FOLDER, from, to)) return 'move';
  } catch (error) {
    console.error(error);
    return 'move';
  }
  if (!(await installPackages())) return 'install';
  const built = spawnSync(ownNode(), ['scripts/ambrovex.mjs', '--prepare'], { cwd: ROOT, stdio: 'inherit' });
  return built.status === 0 ? undefined : 'build';
}

/** A start that fails leads back until the saved data are opened. After that the older version may not be able to read them. */
function followTrial(): void {
  process.once('exit', (code) => {
    const trial = readTrial(FOLDER);
    if (code === 0 || !trial) return;
    goBack(trial, 'start');
    startAnew();
  });
}

function goBack({ from, to }: Move, step: Step): void {
  console.error(`That failed, so this copy goes back to ${short(from)}.`);
  if (!leadBack(FOLDER)) {
    console.error('Git could not go back; its reason stands above.');
    process.exit(1);
  }
  try {
    writeFileSync(LAST, JSON.stringify({ outcome: 'went-back', from, to, step }));
  } catch (error) {
    console.error('Nobody will hear of it in the app:', error);
  }
}

/** The same process and terminal, on the Node.js that the clone has by now. */
function startAnew(): never {
  const node = ownNode();
  process.execve?.(node, [node, join(ROOT, 'scripts/ambrovex.mjs'), ...WORDS], process.env);
  throw new Error('This system starts no program in the place of another.');
}

function forgetEarlierRuns(): void {
  if (!existsSync(RUNS)) return;
  for (const name of readdirSync(RUNS)) {
    if (!isRunning(Number(name))) rmSync(join(RUNS, name), { recursive: true, force: true });
  }
}

function head(): string {
  return spawnSync('git', ['rev-parse', 'HEAD'], { cwd: ROOT, encoding: 'utf8' }).stdout.trim();
}

function short(commit: string): string {
  return commit.slice(0, 7);
}
