import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { AgentPrograms } from '../../src/core/processes/agentPrograms.ts';
import { createRunning } from '../../src/core/running/createRunning.ts';
import { atMost, type Figure, median } from '../figures.ts';

const PROCESSES = 2_000;
const LOOKS = 7;

/** How little the core feels of the looks at what its computer runs. */
export default async function* (): AsyncGenerator<Figure> {
  const folder = mkdtempSync(join(tmpdir(), 'ambrovex-bench-'));
  const others = await crowd(PROCESSES);
  const agentPrograms = new AgentPrograms();
  try {
    const holds: number[] = [];
    for (let look = 0; look < LOOKS; look += 1) {
      // A new one each time, since a look is shared for some seconds.
      const { lookAtComputer } = createRunning({ paths: { userData: folder }, agentPrograms });
      holds.push(await longestHold(() => lookAtComputer()));
    }
    const what = `load: longest hold of the core's loop by a look at ${PROCESSES.toLocaleString('en')} processes`;
    yield atMost(what, median(holds), 'ms', 10);
  } finally {
    others.kill();
    await agentPrograms.close();
    rmSync(folder, { recursive: true, force: true });
  }
}

/** In the thread's own time: that others use the processors too is no hold. */
async function longestHold(work: () => Promise<unknown>): Promise<number> {
  let longest = 0;
  let isDone = false;
  const working = work().finally(() => {
    isDone = true;
  });
  for (let before = cpuMs(); !isDone; ) {
    await nextTurn();
    const now = cpuMs();
    longest = Math.max(longest, now - before);
    before = now;
  }
  await working;
  return longest;
}

function cpuMs(): number {
  const { user, system } = process.threadCpuUsage();
  return (user + system) / 1_000;
}

/** Starts as many processes as the computer lacks; they end with the one that is answered. */
async function crowd(count: number): Promise<ChildProcess> {
  const missing = count - readdirSync('/proc').filter((name) => /^\d+$/.test(name)).length;
  const script = `trap 'kill $(jobs -p); exit' TERM; for i in $(seq ${missing}); do sleep 600 & done; echo ready; wait`;
  const child = spawn('bash', ['-c', script], { stdio: ['ignore', 'pipe', 'inherit'] });
  if (child.stdout) await once(child.stdout, 'data');
  return child;
}
