// Everything a person types in a clone begins here, on whatever Node.js from 18 on the machine has: this makes the
// clone ready, then goes on with a TypeScript file on the project's own Node.js.
//
//   node scripts/begin.mjs scripts/check.ts words…

import { spawn, spawnSync } from 'node:child_process';
import { existsSync, readFileSync, realpathSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { constants } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { aptInstall } from './aptInstall.mjs';

const ROOT = dirname(dirname(fileURLToPath(import.meta.url)));
const NODE_MAJOR = 26;
const NODE_PACKAGE = `node_modules/node-${process.platform}-${process.arch}`;
const INSTALL_LOCK = join(ROOT, '.install.lock');
const LOCK_BEAT_MS = 1_000;
const LOCK_STALE_MS = 10_000;

/** What stood on the command line behind the file that this process began with. */
export const WORDS = process.argv.slice(2);

/**
 * Runs `file` with `words` as its arguments once each file of `preparations` has ended well; all are paths in the
 * clone. They run in one process, so none may ask whether it is the main module. On another Node.js than the project's
 * the whole command begins anew on that one.
 * @param {string} file
 * @param {string[]} words
 * @param {string[]} [preparations]
 */
export async function begin(file, words, preparations = []) {
  if (!(await installPackages())) fail('The packages could not be installed; the reason stands above.');
  const node = projectNode();
  if (node !== process.execPath) {
    process.exitCode = await run(node, process.argv.slice(1));
    return;
  }
  // What an older Node.js doesn't know is loaded here, and not before.
  const { keepCompiledCode } = await import('../src/main/keepCompiledCode.mjs');
  keepCompiledCode();
  for (const step of new Set(['scripts/messages.ts', ...preparations, file])) {
    const path = join(ROOT, step);
    process.argv = [node, path, ...(step === file ? words : [])];
    await import(pathToFileURL(path).href);
    if (process.exitCode) return;
  }
}

/** Answers whether they are there. When two start at once, one installs and the other waits for it. */
export async function installPackages() {
  let told = false;
  while (!packagesMatch()) {
    if (takeInstallLock()) {
      const beat = setInterval(() => utimesSync(INSTALL_LOCK, new Date(), new Date()), LOCK_BEAT_MS);
      const code = packagesMatch() ? 0 : await runNpm();
      clearInterval(beat);
      rmSync(INSTALL_LOCK, { force: true });
      return code === 0;
    }
    if (!told) console.error('Waiting for another start that is installing the packages.');
    told = true;
    await delay(LOCK_BEAT_MS / 4);
  }
  return true;
}

/** The Node.js that the clone has brought here, or the one that runs. */
export function ownNode() {
  const own = join(ROOT, NODE_PACKAGE, 'bin/node');
  return existsSync(own) ? own : process.execPath;
}

/** A start that died while installing stops beating, and its lock counts no more. */
function takeInstallLock() {
  const lock = statSync(INSTALL_LOCK, { throwIfNoEntry: false });
  if (lock && Date.now() - lock.mtimeMs > LOCK_STALE_MS) rmSync(INSTALL_LOCK, { force: true });
  try {
    writeFileSync(INSTALL_LOCK, '', { flag: 'wx' });
    return true;
  } catch (error) {
    if (existsSync(INSTALL_LOCK)) return false;
    throw error;
  }
}

/** Reads npm's own record of what is installed: it writes it last, so a broken-off install never matches. */
function packagesMatch() {
  const wanted = packagesListed('package-lock.json');
  const present = packagesListed('node_modules/.package-lock.json');
  if (wanted[NODE_PACKAGE] && !present[NODE_PACKAGE]) return false;
  return (
    Object.keys(present).every((path) => path in wanted) &&
    Object.entries(wanted).every(([path, { integrity, optional }]) =>
      path in present ? present[path]?.integrity === integrity : path === '' || optional,
    )
  );
}

/**
 * @param {string} lockFile
 * @returns {Record<string, { integrity?: string, optional?: boolean }>}
 */
function packagesListed(lockFile) {
  const path = join(ROOT, lockFile);
  return existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')).packages : {};
}

/** npm must not run on the Node.js that it is about to replace, nor leave out what a setting calls needless. */
function runNpm() {
  console.error('Installing the packages. This happens once and takes about a minute.');
  const own = join(ROOT, 'node_modules/.bin');
  const path = process.env.PATH?.split(delimiter).filter((folder) => folder !== own);
  return run('npm', ['ci', '--include=dev', '--include=optional'], {
    cwd: ROOT,
    env: { ...process.env, PATH: path?.join(delimiter) },
    shell: process.platform === 'win32',
  });
}

/** The Node.js among the packages; where there is none or it can't run, the person's own if it is new enough. */
function projectNode() {
  const own = join(ROOT, NODE_PACKAGE, 'bin/node');
  if (existsSync(own)) {
    if (realpathSync(own) === process.execPath) return process.execPath;
    const trial = spawnSync(own, ['--version'], { encoding: 'utf8' });
    if (trial.status === 0) return own;
    if (trial.stderr?.includes('libatomic')) {
      if (aptInstall(['libatomic1'], 'Installing libatomic1, which Node.js needs.')) return own;
      return fail(
        'Ambrovex needs the system library libatomic: install the package libatomic1 and start again.',
      );
    }
  }
  if (Number.parseInt(process.versions.node, 10) >= NODE_MAJOR) return process.execPath;
  return fail(`Ambrovex needs Node.js ${NODE_MAJOR} or later on this system: install it and start again.`);
}

/**
 * Ctrl-C reaches the child by itself; the other signals that ask for an end are passed on.
 * @param {string} command
 * @param {string[]} args
 * @param {import('node:child_process').SpawnOptions} [options]
 * @returns {Promise<number>}
 */
function run(command, args, options) {
  const child = spawn(command, args, { stdio: 'inherit', ...options });
  /** @param {NodeJS.Signals} signal */
  const passOn = (signal) => child.kill(signal);
  const wait = () => {};
  process.on('SIGTERM', passOn).on('SIGHUP', passOn).on('SIGINT', wait);
  return new Promise((resolve) => {
    child.on('error', (error) => {
      console.error(error.message);
      resolve(1);
    });
    child.on('close', (code, signal) => {
      process.off('SIGTERM', passOn).off('SIGHUP', passOn).off('SIGINT', wait);
      resolve(code ?? (signal ? 128 + constants.signals[signal] : 1));
    });
  });
}

/**
 * @param {string} sentence
 * @returns {never}
 */
function fail(sentence) {
  console.error(sentence);
  process.exit(1);
}

const [, started, file, ...words] = process.argv;
if (started && file && realpathSync(started) === fileURLToPath(import.meta.url)) await begin(file, words);
