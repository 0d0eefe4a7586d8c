import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { text } from 'node:stream/consumers';
import { type TestContext, test } from 'node:test';

/**
 * This matches INSTALLED although two entries are absent there: begin.mjs lets '' pass, and b
 * because it is optional. Only a's integrity has to agree.
 */
const LOCK = {
  packages: { '': {}, 'node_modules/a': { integrity: 'sha512-1' }, 'node_modules/b': { optional: true } },
};
const INSTALLED = { packages: { 'node_modules/a': { integrity: 'sha512-1' } } };
const INSTALL_LOCK = '.install.lock';

test('two starts at once install the packages once, and later ones not at all', async (context) => {
  const clone = makeClone(context);
  const both = await Promise.all([clone.start('one'), clone.start('two')]);
  assert.deepEqual(
    both.map(({ code, out }) => [code, out]),
    [
      [0, 'ran one\n'],
      [0, 'ran two\n'],
    ],
  );
  // Both earlier starts must have ended by now, so this one finds a matching record and never
  // calls npm.
  assert.equal((await clone.start('three')).out, 'ran three\n');
  assert.equal(clone.installs(), 1);
});

test('packages that differ from the lock file are installed again', async (context) => {
  const clone = makeClone(context);
  // One case for each way to differ: a package is absent, its integrity is another, or one is
  // there that the lock file doesn't list.
  const stale = [
    { packages: {} },
    { packages: { 'node_modules/a': { integrity: 'sha512-0' } } },
    { packages: { ...INSTALLED.packages, 'node_modules/dropped': {} } },
  ];
  for (const [at, installed] of stale.entries()) {
    clone.write('node_modules/.package-lock.json', JSON.stringify(installed));
    assert.equal((await clone.start('on')).code, 0);
    // Each install writes the matching record again, so every round adds exactly one: 1, 2, then
    // 3.
    assert.equal(clone.installs(), at + 1, JSON.stringify(installed));
  }
});

test('an install that fails ends the start, and the next start tries again', async (context) => {
  const clone = makeClone(context);
  clone.write('offline', '');
  const { code, out, err } = await clone.start('on');
  assert.deepEqual([code, out], [1, '']);
  assert.match(err, /could not be installed/);
  // A lock left behind would make the next start wait until it is stale, which takes ten seconds.
  assert.equal(existsSync(join(clone.root, INSTALL_LOCK)), false);
  rmSync(join(clone.root, 'offline'));
  assert.equal((await clone.start('on')).code, 0);
});

test('the lock of a start that died holds nobody up', async (context) => {
  const clone = makeClone(context);
  clone.write(INSTALL_LOCK, '');
  // A modification time of 1970 is far beyond the ten seconds after which a lock counts as stale,
  // so the start removes it and takes its own.
  utimesSync(join(clone.root, INSTALL_LOCK), new Date(0), new Date(0));
  assert.equal((await clone.start('on')).out, 'ran on\n');
});

test('on another Node.js the project goes on with its own, and passes signals and the exit code on', async (context) => {
  const clone = makeClone(context);
  const own = join(clone.root, `node_modules/node-${process.platform}-${process.arch}/bin/node`);
  cpSync(process.execPath, own);
  const { child, done } = clone.run('waits');
  // The started file prints only after it has set its SIGTERM handler, so from the first output on
  // the signal can't come too early.
  await once(child.stdout ?? assert.fail(), 'readable');
  child.kill('SIGTERM');
  const { code, out } = await done;
  assert.deepEqual([code, out], [7, `waiting on ${own}\nSIGTERM\n`]);
});

const STARTED_FILE = `
const word = process.argv[2];
if (word === 'waits') {
  process.on('SIGTERM', (signal) => {
    console.log(signal);
    process.exit(7);
  });
  setInterval(() => {}, 1_000);
  console.log('waiting on', process.execPath);
} else {
  console.log('ran', word);
}
`;

/**
 * Stringified twice: once for the text of the record, and once to make that text a string literal
 * in this script. The delay of 300 ms gives a second start time to meet the lock.
 */
const NPM_STAND_IN = `#!${process.execPath}
const { appendFileSync, existsSync, mkdirSync, writeFileSync } = require('node:fs');
if (existsSync('offline')) process.exit(1);
appendFileSync('installs', '.');
setTimeout(() => {
  mkdirSync('node_modules', { recursive: true });
  writeFileSync('node_modules/.package-lock.json', ${JSON.stringify(JSON.stringify(INSTALLED))});
}, 300);
`;

/** A clone with the real first script, a file to start, and an npm that only notes what it installs. */
function makeClone(context: TestContext) {
  const root = mkdtempSync(join(tmpdir(), 'ambrovex-begin-'));
  context.after(() => rmSync(root, { recursive: true, force: true }));
  const write = (path: string, content: string) => {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), content);
  };
  write('package-lock.json', JSON.stringify(LOCK));
  write('package.json', '{}');
  // begin.mjs imports this before any other step, so it has to exist, even if empty.
  write('scripts/messages.ts', '');
  write('scripts/started.ts', STARTED_FILE);
  write('bin/npm', NPM_STAND_IN);
  chmodSync(join(root, 'bin/npm'), 0o755);
  for (const file of ['scripts/begin.mjs', 'scripts/aptInstall.mjs', 'src/main/keepCompiledCode.mjs']) {
    cpSync(join(import.meta.dirname, '..', file), join(root, file));
  }

  const run = (word: string) => {
    const child = spawn(process.execPath, ['scripts/begin.mjs', 'scripts/started.ts', word], {
      cwd: root,
      env: { ...process.env, PATH: [join(root, 'bin'), process.env.PATH].join(delimiter) },
    });
    return { child, done: ended(child) };
  };
  // One character stands for one install. It throws where none has taken place, because the file
  // is missing then.
  const installs = () => readFileSync(join(root, 'installs'), 'utf8').length;
  return { root, write, run, start: (word: string) => run(word).done, installs };
}

/**
 * Reads both streams while it waits for the end, since a child can stall on a full pipe that
 * nobody reads.
 */
async function ended(child: ChildProcess) {
  const [out, err, [code]] = await Promise.all([
    text(child.stdout ?? assert.fail()),
    text(child.stderr ?? assert.fail()),
    once(child, 'close'),
  ]);
  return { code, out, err };
}
