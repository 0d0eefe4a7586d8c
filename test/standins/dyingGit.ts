import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync } from 'node:fs';
import { join } from 'node:path';
import { write } from './gitRepos.ts';

/** Before or after the step of git whose command has these words. */
export type Moment = readonly ['DIE_BEFORE' | 'DIE_AFTER', step: string];

const REAL_GIT = execFileSync('which', ['git'], { encoding: 'utf8' }).trim();

/** A git in this folder that ends whoever runs it, before or after the one step that is named. */
export function dyingGit(folder: string) {
  const programs = join(folder, 'programs');
  write(
    join(programs, 'git'),
    `#!/bin/sh
# A small process of the app's starts its programs.
die() { kill -KILL "$(awk '/^PPid:/ { print $2 }' "/proc/$PPID/status")"; exit 1; }
case "$*" in
  *"$DIE_BEFORE"*) die ;;
  *"$DIE_AFTER"*) ${REAL_GIT} "$@"; die ;;
esac
exec ${REAL_GIT} "$@"
`,
  );
  chmodSync(join(programs, 'git'), 0o755);

  /** Runs a module's source in a process of its own, which ends at the moment or ends itself. */
  return async (source: string, [when, step]: Moment): Promise<void> => {
    const moments = { DIE_BEFORE: 'no such step', DIE_AFTER: 'no such step', [when]: step };
    const env = { ...process.env, ...moments, PATH: `${programs}:${process.env.PATH}` };
    const child = spawn(process.execPath, ['--input-type=module', '--eval', source], {
      env,
      stdio: 'inherit',
    });
    // The runner would wait for whoever outlives a test file that it gives up.
    const end = () => child.kill('SIGKILL');
    process.once('exit', end);
    const [, signal] = await once(child, 'exit');
    process.off('exit', end);
    assert.equal(signal, 'SIGKILL', `${when} ${step}`);
  };
}
