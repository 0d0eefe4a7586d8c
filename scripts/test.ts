// Runs the checks, then every test. Words after `npm test --` go to Node's test runner; files among them are run
// instead of all.

import { spawn } from 'node:child_process';
import { existsSync, globSync } from 'node:fs';
import { join } from 'node:path';
import { aptInstall } from './aptInstall.mjs';

const ROOT = join(import.meta.dirname, '..');
const TEST_LIMIT_MS = 2 * 60_000;
const RUN_LIMIT_MS = 45 * 60_000;
/** A person's own programs, which some tests try the app with. */
const PROGRAMS = ['zsh', 'sqlite3'];

await import('./check.ts');
if (!process.exitCode) await import('./browser.ts');
if (!process.exitCode) {
  // Its tests tell by themselves when it can't be had.
  const missing = PROGRAMS.filter((program) => !existsSync(`/usr/bin/${program}`));
  if (missing.length > 0) aptInstall(missing, `Installing ${missing.join(' and ')} for some tests.`);
  process.exitCode = await runTests(process.argv.slice(2));
}

function runTests(words: readonly string[]): Promise<number> {
  const namesFiles = words.some((word) => !word.startsWith('-'));
  const files = namesFiles ? [] : globSync('{src,scripts,test}/**/*.test.ts', { cwd: ROOT });
  const options = [
    '--test',
    '--test-reporter=spec',
    `--test-timeout=${TEST_LIMIT_MS}`,
    '--import=./scripts/testFileLimit.ts',
  ];
  // A test that never lets go of its process can't time out: the runner, interrupted, names its file.
  const limit = { timeout: RUN_LIMIT_MS, killSignal: 'SIGINT' } as const;
  const runner = spawn(process.execPath, [...options, ...words, ...files], {
    cwd: ROOT,
    stdio: 'inherit',
    // No test finds the Claude Code client of whoever runs it.
    env: { ...process.env, AMBROVEX_CLAUDE_CLI: join(ROOT, 'no-claude') },
    ...limit,
  });
  return new Promise((resolve) => runner.on('exit', (code) => resolve(code ?? 1)));
}
