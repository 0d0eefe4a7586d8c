import type { ChildProcess } from 'node:child_process';

export interface ProgramEnd {
  readonly code: number | null;
  readonly signal: NodeJS.Signals | null;
}

/**
 * How a program ended, once all that it printed was read. What it left running may hold its output open: whatever comes
 * later than `lateMs` is not waited for.
 */
export function afterLastWords(child: ChildProcess, lateMs: number): Promise<ProgramEnd> {
  return new Promise((resolve) => {
    child.once('exit', (code, signal) => {
      const end = () => resolve({ code, signal });
      // In a process that was held up the time is over before what lies ready was read, so one more look follows it.
      const late = setTimeout(() => setImmediate(end), lateMs);
      child.once('close', () => {
        clearTimeout(late);
        end();
      });
    });
  });
}
