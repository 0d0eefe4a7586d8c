import { workerData } from 'node:worker_threads';

/** Far beyond what the core allows, so that only a child without a core comes to it. */
const RUNAWAY_MS = 30_000;

const state: Int32Array = workerData;
for (;;) {
  Atomics.wait(state, 0, 0);
  if (Atomics.wait(state, 0, 1, RUNAWAY_MS) === 'timed-out') process.kill(process.pid, 'SIGKILL');
}
