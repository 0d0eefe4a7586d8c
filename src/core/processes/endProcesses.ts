import { setTimeout as wait } from 'node:timers/promises';
import { processAlive } from '../common/liveProcess.ts';
import { type ListedProcess, listProcesses } from './processTable.ts';

/** How long a program that is asked to end has for it. */
const END_GRACE_MS = 2_000;
/** After this long the system itself can't end what is left. */
const GIVE_UP_MS = 10_000;
const LOOK_MS = 10;
/** A program that is just being started shows no environment yet, and only the next look finds it. */
const CLEAR_LOOKS = 2;

/** A program that was asked to end, and what came of it. */
export interface EndedProcess extends Pick<ListedProcess, 'pid' | 'name' | 'started'> {
  readonly outcome: 'ended' | 'killed' | 'survived';
}

/**
 * Ends the processes that `isMeant` picks with everything that runs below them, asked first and by force where that
 * doesn't help. Resolves once none is left, whatever they started meanwhile included, with what it ended.
 */
export async function endProcesses(
  variable: string,
  isMeant: (process: ListedProcess) => boolean,
): Promise<readonly EndedProcess[]> {
  const begun = performance.now();
  /** A child that has lost its parent still belongs to what is ended. */
  const met = new Map<number, EndedProcess>();
  const isLeft = (one: ListedProcess) => met.get(one.pid)?.started === one.started || isMeant(one);
  for (let clearLooks = 0; clearLooks < CLEAR_LOOKS; ) {
    const left = withDescendants(listProcesses(variable), isLeft);
    const passed = performance.now() - begun;
    if (passed >= GIVE_UP_MS) {
      for (const { pid, name, started } of left) met.set(pid, { pid, name, started, outcome: 'survived' });
      break;
    }
    if (left.length === 0) {
      clearLooks += 1;
      await wait(LOOK_MS);
      continue;
    }
    clearLooks = 0;
    const isForced = passed >= END_GRACE_MS;
    for (const { pid, name, started } of left) {
      if (isForced) signal(pid, 'SIGKILL');
      else if (met.get(pid)?.started !== started) signal(pid, 'SIGTERM');
      met.set(pid, { pid, name, started, outcome: isForced ? 'killed' : 'ended' });
    }
    await goneWithin(left, isForced ? END_GRACE_MS : END_GRACE_MS - passed);
  }
  return [...met.values()];
}

/**
 * Parents before their children: a shell whose command ends first would go on with its next one. This process, and those
 * that it runs under, are never among them.
 */
function withDescendants(
  all: readonly ListedProcess[],
  isMeant: (process: ListedProcess) => boolean,
): readonly ListedProcess[] {
  const byPid = new Map(all.map((one) => [one.pid, one]));
  const children = Map.groupBy(all, ({ parent }) => parent);
  const spared = new Set<number>();
  for (let own = byPid.get(process.pid); own && !spared.has(own.pid); own = byPid.get(own.parent)) {
    spared.add(own.pid);
  }
  const found = new Set<ListedProcess>();
  const take = (one: ListedProcess): void => {
    if (found.has(one) || spared.has(one.pid)) return;
    found.add(one);
    children.get(one.pid)?.forEach(take);
  };
  const isBelowAnother = ({ parent }: ListedProcess) => {
    const above = byPid.get(parent);
    return above !== undefined && isMeant(above);
  };
  const meant = all.filter(isMeant);
  for (const one of meant) if (!isBelowAnother(one)) take(one);
  meant.forEach(take);
  return [...found];
}

function signal(pid: number, name: 'SIGTERM' | 'SIGKILL'): void {
  try {
    process.kill(pid, name);
  } catch {
    // It has gone meanwhile, or belongs to somebody else.
  }
}

async function goneWithin(processes: readonly ListedProcess[], ms: number): Promise<void> {
  const until = performance.now() + ms;
  while (performance.now() < until && processes.some(({ pid }) => processAlive(pid))) await wait(LOOK_MS);
}
