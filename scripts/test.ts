// Runs the checks, then every test: `npm test`.
//
//   npm test -- --changed            the tests that can be reached by what differs from main
//   npm test -- src/core/tasks/*     these files alone
//
// Other words go to Node's test runner.

import { spawn } from 'node:child_process';
import { existsSync, globSync } from 'node:fs';
import { join } from 'node:path';
import { aptInstall } from './aptInstall.mjs';
import { testsOfChange } from './changedTests.ts';

const ROOT = join(import.meta.dirname, '..');
const TEST_LIMIT_MS = 2 * 60_000;
const RUN_LIMIT_MS = 45 * 60_000;
/** A person's own programs, which some tests try the app with. */
const PROGRAMS = ['zsh', 'sqlite3'];
const CHANGED = '--changed';

await import('./check.ts');
if (!process.exitCode) await import('./browser.ts');
if (!process.exitCode) {
  // Its tests tell by themselves when it can't be had.
  const missing = PROGRAMS.filter((program) => !existsSync(`/usr/bin/${program}`));
  if (missing.length > 0) aptInstall(missing, `Installing ${missing.join(' and ')} for some tests.`);
  process.exitCode = await runTests(process.argv.slice(2));
}

function testsFor(words: readonly string[]): readonly string[] {
  const named = words.filter((word) => !word.startsWith('-'));
  if (named.length > 0) return named;
  return words.includes(CHANGED)
    ? testsOfChange(ROOT)
    : globSync('{src,scripts,test}/**/*.test.ts', { cwd: ROOT });
}

function runTests(words: readonly string[]): Promise<number> {
  const files = testsFor(words);
  if (files.length === 0) {
    console.log('No test can reach what differs from main.');
    return Promise.resolve(0);
  }
  const options = [
    '--test',
    '--test-reporter=spec',
    `--test-timeout=${TEST_LIMIT_MS}`,
    '--import=./scripts/testFileLimit.ts',
    ...words.filter((word) => word.startsWith('-') && word !== CHANGED),
  ];
  // A test that never lets go of its process can't time out: the runner, interrupted, names its file.
  const limit = { timeout: RUN_LIMIT_MS, killSignal: 'SIGINT' } as const;
  const runner = spawn(process.execPath, [...options, ...files], {
    cwd: ROOT,
    stdio: 'inherit',
    // No test finds the Claude Code client of whoever runs it.
    env: { ...process.env, AMBROVEX_CLAUDE_CLI: join(ROOT, 'no-claude') },
    ...limit,
  });
  return new Promise((resolve) => runner.on('exit', (code) => resolve(code ?? 1)));
}
