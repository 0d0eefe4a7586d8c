/*
 * Measures what a home pays for serving other computers and yields each result with its ceiling. A
 * core runs in a temporary folder, and a forked process plays the viewers, so their work stays out
 * of this process's CPU time. The two talk by messages, one question and one answer at a time. The
 * views must connect before anything else is asked of them, and a warm-up round comes before the
 * timed ones. The finally block stops the views before it closes the connection, the core and the
 * folder.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { dataPath } from '../../src/core/common/dataFolder.ts';
import { claimLink } from '../../src/core/connection/claimLink.ts';
import { rehearseConnection } from '../../src/core/connection/rehearsal.ts';
import { startCore } from '../../src/core/index.ts';
import { LocalWindow } from '../../src/main/link/localWindow.ts';
import { startConnection } from '../../src/main/link/startConnection.ts';
import type { DeviceGrant } from '../../src/shared/records/device.ts';
import { testHost } from '../../test/standins/testCore.ts';
import { atMost, type Figure, median } from '../figures.ts';
import type { Asked, Measured } from './link/views.ts';

const VIEWS = 10;
const EVENTS_A_SECOND = 5_000;
const SECONDS = 4;
const BURST_MS = 10;
const MISSED = 1_000;
const REQUESTS = 300;
const WARM_REQUESTS = 2_000;

/** What other computers cost the home, and how long they wait for it. They run in a process of their own. */
export default async function* (): AsyncGenerator<Figure> {
  const root = mkdtempSync(join(tmpdir(), 'ambrovex-bench-'));
  const host = testHost(root);
  const core = await startCore(host);
  // As the app does while its browser starts.
  await rehearseConnection();
  const opening = performance.now();
  const connection = await startConnection(core, host.app);
  const window = new LocalWindow({
    ...{ core, door: dataPath(root, 'local-door'), tell: () => {}, placeChanged: () => {} },
    openPage: async () => {},
  });
  await window.start();
  await window.dispatch('amx:app:healthcheck', []);
  const doorMs = performance.now() - opening;
  await window.dispose();
  const views = fork(new URL('./link/views.ts', import.meta.url));
  // The answer carries no mark of its question: the next message is taken for it. Two asks must
  // therefore never be open at once.
  const ask = async (asked: Asked): Promise<Measured> => {
    views.send(asked);
    const [measured] = await once(views, 'message');
    return measured as Measured;
  };
  const emit = (count: number) => {
    for (let event = 0; event < count; event += 1) {
      core.events.emit('amx:event', { type: 'assistant_delta', taskId: 'task-1', text: 'some words ' });
    }
  };
  const sendFor = async (seconds: number) => {
    const began = performance.now();
    // Each burst has its due time counted from the start, so a late one shortens the next wait
    // instead of shifting all that follow. One second makes 100 bursts of 5,000 × 10 / 1,000 = 50
    // events.
    for (let burst = 1; burst <= (seconds * 1_000) / BURST_MS; burst += 1) {
      emit((EVENTS_A_SECOND * BURST_MS) / 1_000);
      await delay(Math.max(0, began + burst * BURST_MS - performance.now()));
    }
  };
  try {
    yield atMost('link: the door delays the first answer', doorMs, 'ms', 40);
    const grants: DeviceGrant[] = [];
    for (let view = 0; view < VIEWS; view += 1) {
      const { link } = await core.dispatch('amx:devices:invite', [{ kind: 'view' }]);
      grants.push(await claimLink(link, { kind: 'view', name: `View ${view}` }));
    }
    await ask({ ask: 'connect', grants });

    // A home runs for days, and what it has just started is slower.
    await ask({ ask: 'requests', count: WARM_REQUESTS });
    await sendFor(1);

    const direct: number[] = [];
    for (let request = 0; request < REQUESTS; request += 1) {
      const began = performance.now();
      await core.dispatch('amx:app:healthcheck', []);
      direct.push(performance.now() - began);
    }
    const { ms: linked } = await ask({ ask: 'requests', count: REQUESTS });
    yield atMost('link: a request costs more than the direct one', linked - median(direct), 'ms', 0.2);

    const before = process.cpuUsage();
    const began = performance.now();
    await sendFor(SECONDS);
    const { user, system } = process.cpuUsage(before);
    // cpuUsage counts microseconds, so the division by 1,000 gives milliseconds to set against the
    // elapsed ones. 800 ms of work in 4,000 ms is 0.2, or 20% of a core.
    const share = (user + system) / 1_000 / (performance.now() - began);
    yield atMost(
      `link: ${EVENTS_A_SECOND} events a second to ${VIEWS} views`,
      share * 100,
      '% of a core',
      20,
    );

    // Asked without awaiting, because the answer comes only after the events below are sent. The
    // 200 ms let the other process break its line first, so that the events fall into the gap.
    const missing = ask({ ask: 'missed', count: MISSED });
    await delay(200);
    emit(MISSED);
    yield atMost(`link: ${MISSED} missed pushes are back`, (await missing).ms, 'ms', 100);
  } finally {
    views.kill();
    await connection.close();
    await core.dispose();
    rmSync(root, { recursive: true, force: true });
  }
}
