// Runs the checks, then every test; words after `npm test --` go to Node's test runner, files among them.

import { spawn } from 'node:child_process';
import { globSync } from 'node:fs';
import { join } from 'node:path';

const ROOT = join(import.meta.dirname, '..');
const TEST_LIMIT_MS = 2 * 60_000;
const RUN_LIMIT_MS = 45 * 60_000;

await import('./check.ts');
if (!process.exitCode) {
  const words = process.argv.slice(2);
  const files = words.some((word) => !word.startsWith('-'))
    ? []
    : globSync('{src,scripts,test}/**/*.test.ts', { cwd: ROOT });
  const runner = spawn(
    process.execPath,
    ['--test', '--test-reporter=spec', `--test-timeout=${TEST_LIMIT_MS}`, ...words, ...files],
    { cwd: ROOT, stdio: 'inherit', timeout: RUN_LIMIT_MS, killSignal: 'SIGINT' },
  );
  runner.on('exit', (code) => {
    process.exitCode = code ?? 1;
  });
}
