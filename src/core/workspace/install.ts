import { join } from 'node:path';
import { errorWords } from '../../shared/common/errorWords.ts';
import { atUtilityQos } from '../common/utilityPriority.ts';
import { hostEnv, type TaskShell, withTaskShell } from '../processes/hostEnv.ts';
import { FailedProgramError, outputOf, ProgramLimitError } from '../processes/runProgram.ts';
import type { InstallResult } from './workspace.ts';
import { exists } from './worktreeFolder.ts';

const INSTALL_LIMIT_MS = 10 * 60_000;
const ERROR_LENGTH = 200;

/** Installs what a project's lock file names, first from what this computer has already, and leaves that file alone. */
export async function installPackages(
  cwd: string,
  shell: TaskShell,
  pnpm = 'pnpm',
  limitMs = INSTALL_LIMIT_MS,
): Promise<InstallResult> {
  const started = performance.now();
  const ms = () => Math.round(performance.now() - started);
  if (!(await exists(join(cwd, 'pnpm-lock.yaml')))) return { outcome: 'skipped', ms: ms() };
  const install = (...more: readonly string[]) =>
    outputOf({
      ...atUtilityQos(pnpm, ['install', '--frozen-lockfile', ...more]),
      cwd,
      // It asks nothing then, such as whether it may replace what was installed.
      env: { ...withTaskShell(hostEnv(), shell), CI: 'true' },
      limitMs,
    });
  try {
    await install('--offline');
    return { outcome: 'offline', ms: ms() };
  } catch {
    // Something isn't on this computer yet.
  }
  try {
    await install();
    return { outcome: 'online', ms: ms() };
  } catch (error) {
    return { outcome: 'failed', ms: ms(), error: installError(error) };
  }
}

/** One line that says why. */
function installError(error: unknown): string {
  if (error instanceof ProgramLimitError && error.limit === 'time') return 'timed out';
  const printed = error instanceof FailedProgramError ? `${error.answer.stderr}\n${error.answer.stdout}` : '';
  const message = errorWords(error);
  const lines = `${printed}\n${message}`.split('\n').flatMap((line) => line.trim() || []);
  const line = lines.find((text) => /ERR_|error/i.test(text)) ?? lines.at(-1) ?? 'unknown error';
  return line.length > ERROR_LENGTH ? `${line.slice(0, ERROR_LENGTH)}...` : line;
}
