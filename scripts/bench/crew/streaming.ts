/*
 * Lets twenty crewmates stream at once from a model in a separate process, and samples the delay
 * of this process's event loop meanwhile. The order matters: the speaker must print its port
 * before the crew's home can be configured, and sampling begins only once the active tasks are
 * running. The speaker lives apart so that its own timers do not burden the loop being measured.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { CrewHome, serveModels } from '../../../test/standins/crewHome.ts';
import { repository } from '../../../test/standins/gitRepos.ts';
import { atMost, type Figure } from '../../figures.ts';

const CREWMATES = 20;
const FOR_MS = 4_000;

/** How late the core's event loop is while a whole crew streams its words. */
export async function* measureStreaming(): AsyncGenerator<Figure> {
  const folder = mkdtempSync(join(tmpdir(), 'ambrovex-bench-'));
  const speaker = spawn(process.execPath, [join(import.meta.dirname, 'speaker.ts')], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  let home: CrewHome | undefined;
  try {
    const [port] = await once(speaker.stdout, 'data');
    const userData = join(folder, 'data');
    serveModels(userData, { url: `http://127.0.0.1:${String(port).trim()}` });
    home = await CrewHome.start(userData);
    const project = repository(join(folder, 'project'));
    for (let at = 0; at < CREWMATES; at += 1) await home.commission(`t${at}`, 'Speak.', project);
    const { core, events } = home;
    const running = () => core.services.tasks.listActive().every(({ activity }) => activity === 'running');
    await home.until(running);
    const before = events.length;
    const delay = monitorEventLoopDelay({ resolution: 1 });
    delay.enable();
    await new Promise((resolve) => setTimeout(resolve, FOR_MS));
    delay.disable();
    // Events per second over the window: 4,800 in 4 seconds give 1,200. Fewer than one per
    // crewmate fails the run, because a silent crew would make the loop look quick.
    const heard = Math.round((events.length - before) / (FOR_MS / 1_000));
    if (heard < CREWMATES) throw new Error(`Only ${heard} events a second were heard.`);
    // The histogram counts in nanoseconds, so 5,000,000 become 5 ms.
    const late = delay.percentile(99) / 1_000_000;
    yield atMost(`crew event loop's delay with ${CREWMATES} crewmates streaming`, late, 'ms', 100);
  } finally {
    await home?.stop();
    speaker.kill();
    rmSync(folder, { recursive: true, force: true });
  }
}
