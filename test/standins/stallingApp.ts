// A program whose main thread stops answering in the way that its argument names, with the real watchdog beside it.

import { execFileSync } from 'node:child_process';
import { pbkdf2Sync } from 'node:crypto';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { PassSteps } from '../../src/core/clock/passSteps.ts';
import { armWatchdog } from '../../src/core/freeze/armWatchdog.ts';
import { FreezeRecorder } from '../../src/core/freeze/freezeRecorder.ts';

const [folder = '', ...ways] = process.argv.slice(2);

function busyLoop(ms = 450) {
  // A look at the stack meets no function of Node.js in this clock, as it can in `performance`.
  const end = Date.now() + ms;
  while (Date.now() < end);
}

const STALLS: Readonly<Record<string, () => void>> = {
  loop: () => busyLoop(),
  child: () => void execFileSync('sleep', ['0.45']),
  native: () => void pbkdf2Sync('a', 'b', 1_200_000, 64, 'sha512'),
  collect: () => {
    globalThis.gc?.();
    globalThis.gc?.();
    busyLoop();
  },
  killed: () => {
    busyLoop();
    process.kill(process.pid, 'SIGKILL');
  },
};

// The watchdog holds no program up.
const alive = setInterval(() => {}, 1_000);
const recovered = Promise.withResolvers<void>();
let heard = Promise.withResolvers<void>();
const steps = new PassSteps();
const end = new FreezeRecorder({
  watchdog: armWatchdog(),
  watch: {
    freezes: join(folder, 'freezes.jsonl'),
    passes: join(folder, 'clock-passes.jsonl'),
    build: { computer: 'desk', version: '1.0.0-alpha.1', commit: null, mutable: false },
  },
  steps,
  tally: { add: () => {}, flush: () => {} },
  windowState: () => 'hidden',
  onFreeze: () => heard.resolve(),
  onRecovered: recovered.resolve,
}).start();
await recovered.promise;
await delay(150);
for (const way of ways) {
  heard = Promise.withResolvers();
  steps.run(way, STALLS[way] ?? (() => {}));
  await heard.promise;
}
end();
clearInterval(alive);
