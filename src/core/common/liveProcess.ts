import { readFileSync } from 'node:fs';
import { uptime } from 'node:os';

/** How far the clocks behind a process's start and a file's time may lie apart. */
const CLOCK_SLACK_MS = 2_000;
const TICKS_PER_SECOND = 100;

/** Whether a process of that number runs. One that has ended and that nobody has asked after yet does not. */
export function processAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
  } catch (error) {
    return error instanceof Error && 'code' in error && error.code === 'EPERM';
  }
  return linuxStat(pid)?.state !== 'Z';
}

/** Whether the process of that number ran already at a time. A number that was given anew since did not. */
export function ranAlreadyAt(pid: number, time: number): boolean {
  const stat = linuxStat(pid);
  const bootedAt = Date.now() - uptime() * 1_000;
  const startedAt = bootedAt + (stat === undefined ? 0 : (stat.startTicks / TICKS_PER_SECOND) * 1_000);
  return startedAt <= time + CLOCK_SLACK_MS;
}

/** What Linux tells of a process; nothing on other systems. Its name stands in brackets and may hold anything. */
function linuxStat(pid: number): { readonly state: string; readonly startTicks: number } | undefined {
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, 'utf8');
    const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
    return { state: fields[0] ?? '', startTicks: Number(fields[19]) };
  } catch {
    return undefined;
  }
}
