import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ModelSession } from '../../src/core/session/contract.ts';
import { NO_SHELL } from '../../test/standins/noShell.ts';
import { startPiWorld } from '../../test/standins/piWorld.ts';
import type { ContractWorld } from '../../test/suites/sessionContract.ts';
import { atMost, type Figure, median, medianMs } from '../figures.ts';

const TURNS = 10;
const SESSIONS = 20;

export default async function* (): AsyncGenerator<Figure> {
  yield atMost('sessions: a turn beyond its bare request', await inWorld(turnMs), 'ms', 5);
  yield atMost('sessions: memory of each open one', sessionMb(), 'MB', 1);
}

/**
 * Times ten prompts to one session, then ten bare requests to the same server, and spreads the
 * difference over the turns. With 120 ms and 80 ms, each turn costs 4 ms more.
 */
async function turnMs(world: ContractWorld, folder: string): Promise<number> {
  const session = await openCrewmate(world, folder, 'task-1');
  const turns = await medianMs(async () => {
    for (let turn = 0; turn < TURNS; turn += 1) await session.prompt('Mend the login page.');
  });
  // The last request that the session sent is repeated word for word, so the server has a true
  // turn's body to read.
  const body = JSON.stringify(world.server.requests.at(-1)?.body);
  const requests = await medianMs(async () => {
    for (let turn = 0; turn < TURNS; turn += 1) {
      const answer = await fetch(`${world.server.url}/v1/chat/completions`, { method: 'POST', body });
      // The answer is read to its end, as a turn too lasts until the whole answer has come.
      await answer.text();
    }
  });
  session.dispose();
  return (turns - requests) / TURNS;
}

/** What a process holds more with 20 further sessions, each after its first turn. */
function sessionMb(): number {
  // Run with `-e` there is no script path, so the first argument stands at `process.argv[1]`. The
  // module's address is quoted as JSON to make it a valid string in the source.
  const source = `const { printHeld } = await import(${JSON.stringify(import.meta.url)}); await printHeld(Number(process.argv[1]));`;
  // The whole output is read as one number, so the process must print nothing else.
  const heldBy = (sessions: number) =>
    Number(
      execFileSync(process.execPath, ['--expose-gc', '--input-type=module', '-e', source, String(sessions)], {
        encoding: 'utf8',
      }),
    );
  // A process with 21 sessions is set against one with a single session, so that what the first
  // session loads for good cancels out.
  const differences = [1, 2, 3].map(() => heldBy(1 + SESSIONS) - heldBy(1));
  // From bytes for 20 sessions to MB for one: a difference of 12,000,000 gives 0.6.
  return median(differences) / SESSIONS / 1_000_000;
}

/** For the processes that measure memory: opens sessions and prints what the process holds then. */
export async function printHeld(sessions: number): Promise<void> {
  await inWorld(async (world, folder) => {
    const open: ModelSession[] = [];
    for (let session = 1; session <= sessions; session += 1) {
      open.push(await openCrewmate(world, folder, `task-${session}`));
      await open.at(-1)?.prompt('Mend the login page.');
    }
    // Gives work left over from the last turns time to finish, so that the collection can free
    // what it held.
    await new Promise((resolve) => setTimeout(resolve, 1_000));
    globalThis.gc?.();
    // Read before the sessions are disposed of, as what they hold while open is the question.
    console.log(process.memoryUsage.rss());
    for (const session of open) session.dispose();
  });
  // Ends the process even if something still keeps its event loop alive; the parent waits for the
  // exit.
  process.exit();
}

async function inWorld<Result>(
  work: (world: ContractWorld, folder: string) => Promise<Result>,
): Promise<Result> {
  const folder = mkdtempSync(join(tmpdir(), 'ambrovex-bench-'));
  // New ends are put at the front, so they run last to first and the folder goes after all that
  // was started in it.
  const ends: (() => unknown)[] = [() => rmSync(folder, { recursive: true, force: true })];
  try {
    // The `await` matters: without it the `finally` would take the world down while the work was
    // still going on.
    return await work(await startPiWorld({ after: (end) => ends.unshift(end) }, folder), folder);
  } finally {
    for (const end of ends) await end();
  }
}

function openCrewmate({ factory, binding, model }: ContractWorld, folder: string, owner: string) {
  const cwd = join(folder, owner);
  // Throws if the folder exists, so an owner can be opened once in each world.
  mkdirSync(cwd);
  return factory.open({
    role: 'crewmate',
    owner,
    binding,
    model,
    cwd,
    sessionsDir: join(folder, 'sessions'),
    instructions: { base: 'You are crew.' },
    tools: [],
    commands: NO_SHELL,
  });
}
