// What watches the app and tells of it must cost next to nothing.

import { appendFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { PassSteps } from '../../src/core/clock/passSteps.ts';
import { armWatchdog } from '../../src/core/freeze/armWatchdog.ts';
import { FreezeRecorder } from '../../src/core/freeze/freezeRecorder.ts';
import { SessionReadings } from '../../src/core/observe/sessionReadings.ts';
import { openInMemoryDatabase } from '../../src/core/storage/database.ts';
import { type RecordedUsage, UsageStore } from '../../src/core/storage/usage/usageStore.ts';
import { type UsageReportDestination, UsageReporter } from '../../src/core/usageReport/usageReporter.ts';
import { atMost, type Figure, median } from '../figures.ts';

const WATCHED_MS = 10_000;
const CALLS = 500;

/**
 * Yields three figures one after another, all files lying in one temporary folder that goes at the
 * end, even after a failure.
 */
export default async function* (): AsyncGenerator<Figure> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-told-'));
  try {
    yield atMost(
      "loadTold: main thread's time for the freeze recorder",
      await recorderShare(folder),
      '%',
      0.1,
    );
    // The awaits run in order, so the two sizes never compete for the disk or the thread. A ratio
    // near 1 means that a look does not grow with the file.
    const [short, long] = [await newLineMs(folder, 5), await newLineMs(folder, 50)];
    yield atMost('loadTold: Observe after a new line, 50 MB against 5', long / short, '×', 1.2);
    // The run without collectors is the price of recording itself; taking it away leaves what two
    // collectors add.
    const more = recordMs(2) - recordMs(0);
    yield atMost('loadTold: recording a call, two collectors against none', more, 'ms', 0.1);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Of an idle thread's time, in hundredths. */
async function recorderShare(folder: string): Promise<number> {
  // Counts only this thread's processor time, so waiting in a timer costs nothing here and other
  // threads do not show.
  const cpuMs = () => {
    const { user, system } = process.threadCpuUsage();
    return (user + system) / 1_000;
  };
  const idle = async () => {
    const before = cpuMs();
    await delay(WATCHED_MS);
    return cpuMs() - before;
  };
  // The baseline is taken before the recorder exists and is later subtracted, so that only the
  // recorder's own part remains.
  const alone = await idle();
  // The watchdog holds no program up.
  const alive = setInterval(() => {}, WATCHED_MS);
  const recovered = Promise.withResolvers<void>();
  const end = new FreezeRecorder({
    watchdog: armWatchdog(),
    watch: {
      freezes: join(folder, 'freezes.jsonl'),
      passes: join(folder, 'passes.jsonl'),
      build: { computer: 'bench', version: null, commit: null, mutable: true },
    },
    steps: new PassSteps(),
    tally: { add: () => {}, flush: () => {} },
    onFreeze: (line) =>
      console.error('  meanwhile the computer held it up:', 'wallMs' in line && line.wallMs),
    onRecovered: recovered.resolve,
  }).start();
  // The second stretch starts only after onRecovered has fired, which keeps the work up to then
  // out of the figure.
  await recovered.promise;
  const watched = await idle();
  end();
  clearInterval(alive);
  // 5 ms more over the 10,000 ms watched would be 0.05%, half of the ceiling.
  return ((watched - alone) / WATCHED_MS) * 100;
}

/** How long a look takes that finds one line more than the last. */
async function newLineMs(folder: string, megabytes: number): Promise<number> {
  const file = join(folder, `${megabytes}`, 'session.jsonl');
  mkdirSync(join(folder, `${megabytes}`));
  const line = (id: number) =>
    `${JSON.stringify({ type: 'message', id, message: { role: 'assistant', content: 'words '.repeat(600) } })}\n`;
  // The text is plain ASCII, so its length is also its size in bytes. The line for id 0 has 3,670
  // of them, which makes 1,429 lines for 5 MB and 14,286 for 50.
  const lines = Math.ceil((megabytes * 1024 ** 2) / line(0).length);
  writeFileSync(file, Array.from({ length: lines }, (_, id) => line(id)).join(''));
  const readings = new SessionReadings({ filesOf: async () => [] });
  // The first read meets the whole file and is not timed. The looks below use the same readings
  // object and id, so each finds just one line added since.
  await readings.read({ id: 'steerwright', file });
  const looks: number[] = [];
  for (let look = 0; look < 51; look += 1) {
    // Appended before the clock starts, since writing the line is not part of the look.
    appendFileSync(file, line(lines + look));
    const start = performance.now();
    await readings.read({ id: 'steerwright', file });
    looks.push(performance.now() - start);
  }
  return median(looks);
}

/** What the ledger's caller waits for. */
function recordMs(collectors: number): number {
  // A new database for each run, so that the calls recorded in one do not weigh on the other.
  const usage = new UsageStore(openInMemoryDatabase());
  const destinations = Array.from(
    { length: collectors },
    (_, index): UsageReportDestination => ({
      format: index === 0 ? 'claude-code' : 'standard',
      withWords: false,
      // Resolves at once, so no network time gets into the figure.
      post: async () => {},
    }),
  );
  const reporter = new UsageReporter({
    version: '1.0.0',
    destinations: () => destinations,
    isClaudeClient: () => false,
    turnWords: async () => undefined,
  });
  // Subscribed with no collectors as well, so the two runs differ only in the number of
  // destinations.
  usage.onRecord((used) => reporter.report(used));
  const call: RecordedUsage = {
    ...{ taskId: 't', model: { provider: 'openai', id: 'gpt' }, at: Date.now() },
    usage: { input: 1_000, output: 100, cost: 0.01 },
  };
  const times = Array.from({ length: CALLS }, () => {
    const start = performance.now();
    usage.record(call);
    return performance.now() - start;
  });
  return median(times);
}
