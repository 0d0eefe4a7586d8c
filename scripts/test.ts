// Runs the checks, then every test: `npm test`.
//
//   npm test -- --changed            the tests that can be reached by what differs from main
//   npm test -- src/core/tasks/*     these files alone, without the checks
//
// Other words, such as --test-name-pattern=WORDS, go to the Node.js of each test file.

import { spawnSync } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  globSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statfsSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { availableParallelism, freemem } from 'node:os';
import { join } from 'node:path';
import { run } from 'node:test';
import { spec } from 'node:test/reporters';
import { aptInstall } from './aptInstall.mjs';
import { testsOfChange } from './changedTests.ts';
import { makePages } from './pages.ts';

const ROOT = join(import.meta.dirname, '..');
/** So long takes only what never ends, also beside other programs that keep the computer busy. */
const TEST_LIMIT_MS = 5 * 60_000;
const RUN_LIMIT_MS = 45 * 60_000;
/** A person's own programs, which some tests try the app with. */
const PROGRAMS = ['zsh', 'sqlite3'];
const CHANGED = '--changed';
const MEMORY_FOLDER = '/dev/shm';
/** What a run that was broken off has left goes with the next. */
const TESTS_FOLDER = 'ambrovex-tests-';
const MEMORY_NEEDED_BYTES = 6e9;
/** What tests take that start whole apps, pages, repositories or code hosts, and last longest. */
const LONG =
  /standins\/(?:\w+\/)*(?:\w*Home|\w*World|github|gitlab|bitbucketCloud|dataCenter|page|gitRepos)\.ts'/;

const words = process.argv.slice(2);
const named = words.filter((word) => !isFlag(word));
if (named.length === 0) await import('./check.ts');
if (!process.exitCode) await import('./browser.ts');
if (!process.exitCode) {
  // Its tests tell by themselves when it can't be had.
  const missing = PROGRAMS.filter((program) => !existsSync(`/usr/bin/${program}`));
  if (missing.length > 0) aptInstall(missing, `Installing ${missing.join(' and ')} for some tests.`);
  await runTests(words.filter(isFlag));
}

async function runTests(flags: readonly string[]): Promise<void> {
  const files = testsFor(flags.includes(CHANGED));
  if (files.length === 0) {
    console.log(named.length > 0 ? `There is no test file ${named.join(' ')}.` : 'There is no test to run.');
    process.exitCode = named.length > 0 ? 1 : 0;
    return;
  }
  const longestFirst = files.map((file) => ({ file, weight: weightOf(file) })).toSorted(byWeight);
  // Else each of the first tests would make them by itself.
  if (longestFirst.filter(({ weight }) => weight > 0).length > 1) await makePages(true);
  const folder = folderInMemory();
  const results = run({
    cwd: ROOT,
    files: longestFirst.map(({ file }) => file),
    // Most of them wait for programs that they have started.
    concurrency: Math.ceil(availableParallelism() * 1.5),
    timeout: TEST_LIMIT_MS,
    signal: AbortSignal.timeout(RUN_LIMIT_MS),
    execArgv: ['--import=./scripts/testFileLimit.ts', ...flags.filter((flag) => flag !== CHANGED)],
    env: {
      ...process.env,
      // No test finds the Claude Code client of whoever runs it.
      AMBROVEX_CLAUDE_CLI: join(ROOT, 'no-claude'),
      NODE_COMPILE_CACHE: join(ROOT, 'out/code'),
      ...(folder && { TMPDIR: folder }),
    },
  });
  results.on('test:summary', ({ success }) => {
    if (!success) process.exitCode = 1;
  });
  results.compose(new spec()).pipe(process.stdout);
}

/** What begins last should be short, or all wait for it; among long ones the longer file has more to do. */
function weightOf(file: string): number {
  const text = readFileSync(join(ROOT, file), 'utf8');
  return file.startsWith('test/') || LONG.test(text) ? text.length : 0;
}

function byWeight(one: { readonly weight: number }, other: { readonly weight: number }): number {
  return other.weight - one.weight;
}

/** What tests write is thrown away a moment later, so it lies in memory where there is room and programs may start. */
function folderInMemory(): string | undefined {
  try {
    const { bavail, bsize } = statfsSync(MEMORY_FOLDER);
    if (bavail * bsize < MEMORY_NEEDED_BYTES || freemem() < MEMORY_NEEDED_BYTES) return undefined;
    for (const left of globSync(`${MEMORY_FOLDER}/${TESTS_FOLDER}*`)) {
      if (statSync(left).mtimeMs < Date.now() - RUN_LIMIT_MS) rmSync(left, { recursive: true, force: true });
    }
    const folder = mkdtempSync(join(MEMORY_FOLDER, TESTS_FOLDER));
    // Some tests act as another user, who has to get in as in any folder for temporary files.
    chmodSync(folder, 0o755);
    process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
    const program = join(folder, 'starts');
    writeFileSync(program, '#!/bin/sh\n', { mode: 0o700 });
    return spawnSync(program).status === 0 ? folder : undefined;
  } catch {
    return undefined;
  }
}

function testsFor(isForChange: boolean): readonly string[] {
  if (named.length > 0) return globSync(named, { cwd: ROOT });
  return isForChange ? testsOfChange(ROOT) : globSync('{src,scripts,test}/**/*.test.ts', { cwd: ROOT });
}

function isFlag(word: string): boolean {
  return word.startsWith('-');
}
