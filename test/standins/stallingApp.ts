// A program whose main thread stops answering in the way that its argument names, with the real watchdog beside it.

import { execFileSync } from 'node:child_process';
import { pbkdf2Sync } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { PassSteps } from '../../src/core/clock/passSteps.ts';
import { armWatchdog } from '../../src/core/freeze/armWatchdog.ts';
import { type FreezeLine, isFinished } from '../../src/core/freeze/freezeLine.ts';
import { FreezeRecorder } from '../../src/core/freeze/freezeRecorder.ts';

const [folder = '', ...ways] = process.argv.slice(2);

const record = join(folder, 'freezes.jsonl');
writeFileSync(record, '', { flag: 'a' });

/** Holds the thread, in rounds, until the watchdog has noticed, and for one more round: it looks at the stack then. */
function untilNoticed(round: () => void): void {
  while (!readFileSync(record, 'utf8').includes('"started"')) round();
  round();
}

function busyLoop() {
  // On a busy computer the watchdog waits for its turn as well: time that this thread doesn't get isn't counted.
  const { user } = process.threadCpuUsage();
  while (process.threadCpuUsage().user - user < 100_000);
}

const STALLS: Readonly<Record<string, () => void>> = {
  loop: () => untilNoticed(busyLoop),
  child: () => untilNoticed(() => execFileSync('sleep', ['0.11'])),
  native: () => untilNoticed(() => pbkdf2Sync('a', 'b', 250_000, 64, 'sha512')),
  collect: () => {
    globalThis.gc?.();
    globalThis.gc?.();
    untilNoticed(busyLoop);
  },
  killed: () => {
    untilNoticed(busyLoop);
    process.kill(process.pid, 'SIGKILL');
  },
};

// The watchdog holds no program up.
const alive = setInterval(() => {}, 1_000);
const recovered = Promise.withResolvers<void>();
let heard = Promise.withResolvers<FreezeLine>();
const steps = new PassSteps();
const end = new FreezeRecorder({
  watchdog: armWatchdog(),
  watch: {
    freezes: record,
    passes: join(folder, 'clock-passes.jsonl'),
    build: { computer: 'desk', version: '1.0.0-alpha.1', commit: null, mutable: false },
  },
  steps,
  tally: { add: () => {}, flush: () => {} },
  windowState: () => 'hidden',
  onFreeze: (line) => heard.resolve(line),
  onRecovered: recovered.resolve,
}).start();
await recovered.promise;
await delay(150);
for (const way of ways) {
  let line: FreezeLine;
  do {
    heard = Promise.withResolvers();
    steps.run(way, STALLS[way] ?? (() => {}));
    line = await heard.promise;
    // On a busy computer the thread may have stood still before the step began.
  } while (!isFinished(line) || line.step !== way);
}
end();
clearInterval(alive);
