// Everything a person types in a clone begins here, on whatever Node.js from 18 on the machine has: this
// makes the clone ready, then goes on with a TypeScript file on the project's own Node.js.
//
//   node scripts/begin.mjs scripts/check.ts words…

import { spawn, spawnSync } from 'node:child_process';
import { existsSync, readFileSync, realpathSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { constants } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { fileURLToPath, pathToFileURL } from 'node:url';

const ROOT = dirname(dirname(fileURLToPath(import.meta.url)));
const NODE_MAJOR = 26;
const NODE_PACKAGE = `node_modules/node-${process.platform}-${process.arch}`;
const INSTALL_LOCK = join(ROOT, '.install.lock');
const LOCK_BEAT_MS = 1_000;
const LOCK_STALE_MS = 10_000;

/** Runs `file` with `words` as its arguments, after each file of `preparations`; all are paths in the clone. */
export async function begin(file, words, preparations = []) {
  await installPackages();
  const node = projectNode();
  for (const preparation of ['scripts/messages.ts', ...preparations]) {
    const code = await run(node, [join(ROOT, preparation)]);
    if (code !== 0) process.exit(code);
  }
  const path = join(ROOT, file);
  if (node !== process.execPath) process.exit(await run(node, [path, ...words]));
  process.argv = [node, path, ...words];
  await import(pathToFileURL(path).href);
}

/** When two start at once, one installs and the other waits for it. */
async function installPackages() {
  let told = false;
  while (!packagesMatch()) {
    if (takeInstallLock()) {
      const beat = setInterval(() => utimesSync(INSTALL_LOCK, new Date(), new Date()), LOCK_BEAT_MS);
      try {
        if (!packagesMatch()) await runNpm();
      } finally {
        clearInterval(beat);
        rmSync(INSTALL_LOCK, { force: true });
      }
      return;
    }
    if (!told) console.error('Waiting for another start that is installing the packages.');
    told = true;
    await delay(LOCK_BEAT_MS / 4);
  }
}

/** A start that died while installing stops beating, and its lock counts no more. */
function takeInstallLock() {
  const lock = statSync(INSTALL_LOCK, { throwIfNoEntry: false });
  if (lock && Date.now() - lock.mtimeMs > LOCK_STALE_MS) rmSync(INSTALL_LOCK, { force: true });
  try {
    writeFileSync(INSTALL_LOCK, '', { flag: 'wx' });
    return true;
  } catch (error) {
    if (error.code === 'EEXIST') return false;
    throw error;
  }
}

/** Reads npm's own record of what is installed: it writes it last, so a broken-off install never matches. */
function packagesMatch() {
  const wanted = packagesListed('package-lock.json');
  const present = packagesListed('node_modules/.package-lock.json');
  if (!present || (wanted[NODE_PACKAGE] && !present[NODE_PACKAGE])) return false;
  return (
    Object.keys(present).every((path) => path in wanted) &&
    Object.entries(wanted).every(([path, { integrity, optional }]) =>
      path in present ? present[path].integrity === integrity : path === '' || optional,
    )
  );
}

function packagesListed(lockFile) {
  const path = join(ROOT, lockFile);
  return existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')).packages : undefined;
}

/** npm must not run on the Node.js that it is about to replace, nor leave out what a setting calls optional. */
async function runNpm() {
  console.error('Installing the packages. This happens once and takes about a minute.');
  const path = process.env.PATH?.split(delimiter).filter(
    (folder) => folder !== join(ROOT, 'node_modules/.bin'),
  );
  const code = await run('npm', ['ci', '--include=dev', '--include=optional', '--loglevel=error'], {
    cwd: ROOT,
    env: { ...process.env, PATH: path?.join(delimiter) },
    shell: process.platform === 'win32',
  });
  if (code !== 0) fail('The packages could not be installed; npm says why above.');
}

function projectNode() {
  const own = join(ROOT, NODE_PACKAGE, 'bin/node');
  if (existsSync(own) && realpathSync(own) === process.execPath) return process.execPath;
  if (spawnSync(own, ['--version']).status === 0) return own;
  if (Number.parseInt(process.versions.node, 10) >= NODE_MAJOR) return process.execPath;
  return fail(`On this system Ambrovex needs Node.js ${NODE_MAJOR} or later: install it and start again.`);
}

/** Ctrl-C reaches the child by itself; the other signals that ask for an end are passed on. */
function run(command, args, options) {
  const child = spawn(command, args, { stdio: 'inherit', ...options });
  const passOn = (signal) => child.kill(signal);
  const wait = () => {};
  process.on('SIGTERM', passOn).on('SIGHUP', passOn).on('SIGINT', wait);
  return new Promise((resolve, reject) => {
    child.on('error', reject);
    child.on('exit', (code, signal) => {
      process.off('SIGTERM', passOn).off('SIGHUP', passOn).off('SIGINT', wait);
      resolve(code ?? 128 + constants.signals[signal]);
    });
  });
}

function fail(sentence) {
  console.error(sentence);
  process.exit(1);
}

if (process.argv[1] && realpathSync(process.argv[1]) === fileURLToPath(import.meta.url)) {
  await begin(process.argv[2], process.argv.slice(3));
}
