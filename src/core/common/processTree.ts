import { type ChildProcess, spawn } from 'node:child_process';

/**
 * Ends a child with everything it started. On Linux and macOS it must have been spawned `detached`, so that it
 * leads a process group; a child that is gone already is no failure.
 */
export function endProcessTree(child: Pick<ChildProcess, 'pid'>, signal: 'SIGTERM' | 'SIGKILL'): void {
  if (child.pid === undefined) return;
  if (process.platform === 'win32') {
    spawn('taskkill', ['/pid', String(child.pid), '/t', '/f'], { windowsHide: true }).on('error', () => {});
    return;
  }
  try {
    process.kill(-child.pid, signal);
  } catch (error) {
    if (!(error instanceof Error && 'code' in error && error.code === 'ESRCH')) throw error;
  }
}
