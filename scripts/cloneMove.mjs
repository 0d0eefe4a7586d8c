// A clone that moves on to a newer commit is on trial until the new version has opened the saved data. Whatever breaks that
// off, be it a failed step, Ctrl-C or a power cut, leads back. Plain JavaScript: after a cut the packages may be half there.

import { spawnSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';

/**
 * @typedef {object} Trial
 * @property {string} from
 * @property {string} to
 * @property {boolean} isMoving Git may have written some files, and not others.
 * @property {string} [boot] Numbers of processes mean nothing after another boot. Earlier versions kept none.
 */

export const ROOT = dirname(dirname(fileURLToPath(import.meta.url)));
/** Each run has a folder of its process's number there. */
export const RUNS = join(ROOT, 'out/starter');
const PACKAGES = join(ROOT, 'node_modules');

/** Brings the clone to a newer commit. Answers false where that fails, or would touch what the person changed. */
export function moveOn(/** @type {string} */ folder, /** @type {string} */ from, /** @type {string} */ to) {
  if (output('status', '--porcelain', '--untracked-files=no') !== '') return false;
  const unknown = new Set(names('ls-files', '--others', '--exclude-standard', '-z'));
  if (addedBy({ from, to }).some((name) => unknown.has(name))) return false;
  keepTrial(folder, { from, to, isMoving: true });
  const merged = git('merge', '--ff-only', '--quiet', to);
  if (merged === null) dropGitLock();
  if (merged !== 0) return false;
  keepTrial(folder, { from, to, isMoving: false });
  // Going back must not need the network.
  if (git('diff', '--quiet', from, to, '--', 'package-lock.json') !== 0) {
    renameSync(PACKAGES, oldPackages(folder));
  }
  return true;
}

/** Leads the clone back to where the trial began, if there is one, and answers whether it is there. */
export function leadBack(/** @type {string} */ folder) {
  const trial = readTrial(folder);
  if (!trial) return true;
  const { from, isMoving } = trial;
  // Nobody had changed anything when git began, so what differs now is what it left half done. New files go first: they may
  // have filled the disk.
  if (isMoving) for (const name of addedBy(trial)) rmSync(join(ROOT, name), { force: true });
  if (git('reset', isMoving ? '--hard' : '--keep', '--quiet', from) !== 0) return false;
  const packages = oldPackages(folder);
  if (existsSync(packages)) {
    rmSync(PACKAGES, { recursive: true, force: true });
    renameSync(packages, PACKAGES);
  }
  rmSync(trialOf(folder));
  return true;
}

/** Leads back what a process that is gone left in the middle of an update. */
export function undoBrokenOffMoves() {
  for (const name of existsSync(RUNS) ? readdirSync(RUNS) : []) {
    const folder = join(RUNS, name);
    const trial = readTrial(folder);
    const isOfThisBoot = trial?.boot === undefined || trial.boot === boot();
    if (!trial || (isOfThisBoot && isOfRunning(folder))) continue;
    console.error(`An update was broken off, so this copy goes back to ${trial.from.slice(0, 7)}.`);
    if (trial.isMoving) dropGitLock();
    if (!leadBack(folder)) {
      console.error('Git could not go back; its reason stands above.');
      process.exit(1);
    }
    rmSync(folder, { recursive: true, force: true });
  }
}

export function isRunning(/** @type {number} */ pid) {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

/** A process that only has the number of an earlier one is another. */
function isOfRunning(/** @type {string} */ folder) {
  const pid = Number(basename(folder));
  return pid === process.pid ? process.env.AMBROVEX_DEV_STARTER === folder : isRunning(pid);
}

/** A git that was killed leaves it behind, and then no other changes the checkout. */
function dropGitLock() {
  const path = output('rev-parse', '--git-path', 'index.lock').trim();
  rmSync(resolve(ROOT, path), { force: true });
}

/** As long as it is there, the new version has not opened the saved data. */
export function trialOf(/** @type {string} */ folder) {
  return join(folder, 'trial.json');
}

/**
 * @param {string} folder
 * @returns {Trial | undefined}
 */
export function readTrial(folder) {
  return existsSync(trialOf(folder)) ? JSON.parse(readFileSync(trialOf(folder), 'utf8')) : undefined;
}

function keepTrial(/** @type {string} */ folder, /** @type {Trial} */ trial) {
  const path = trialOf(folder);
  writeFileSync(`${path}.tmp`, JSON.stringify({ ...trial, boot: boot() }), { flush: true });
  renameSync(`${path}.tmp`, path);
}

/** The app removes them once the new version has opened the saved data. */
function oldPackages(/** @type {string} */ folder) {
  return join(folder, 'packages');
}

function boot() {
  const path = '/proc/sys/kernel/random/boot_id';
  return existsSync(path) ? readFileSync(path, 'utf8').trim() : undefined;
}

function addedBy(/** @type {Pick<Trial, 'from' | 'to'>} */ { from, to }) {
  return names('diff', '--name-only', '--no-renames', '--diff-filter=A', '-z', from, to);
}

function names(/** @type {string[]} */ ...words) {
  return output(...words)
    .split('\0')
    .filter((name) => name !== '');
}

/** Throws what git says where it fails. */
function output(/** @type {string[]} */ ...words) {
  const { status, stdout, stderr } = spawnSync('git', words, {
    cwd: ROOT,
    encoding: 'utf8',
    maxBuffer: 2 ** 28,
  });
  if (status !== 0) throw new Error(stderr);
  return stdout;
}

function git(/** @type {string[]} */ ...words) {
  return spawnSync('git', words, { cwd: ROOT, stdio: ['ignore', 'ignore', 'inherit'] }).status;
}
