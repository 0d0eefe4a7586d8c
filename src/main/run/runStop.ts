import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import type { DataName } from '../../core/common/dataFolder.ts';
import { processAlive } from '../../core/common/liveProcess.ts';
import { writeOwnerOnlyFile } from '../../core/common/ownerOnlyFile.ts';
import { type OwnedRun, ownedRun } from './runRecords.ts';

/** In the data folder: asks whichever run works there to stop, where the system has no signal for it. */
export const RUN_STOP_FILE = 'run-stop.json' satisfies DataName;
/** Asks one named run. Another file, since a run of an earlier version would take any request for its own. */
export const RUN_STOP_FOR_FILE = 'run-stop-for.json' satisfies DataName;

const requestSchema = z.object({
  at: z.number(),
  pid: z.int().optional(),
  startedAt: z.string().optional(),
});

export interface RunStopWatch {
  readonly folder: string;
  readonly run: OwnedRun;
  readonly periodMs: number;
  /** Whether a request that names no run counts as well. */
  readonly readsAnyStop: boolean;
  /** Called once at most. */
  stop(): void;
}

/** Writes a stop request into the data folder of a run, for that run alone when it is named. */
export function requestRunStop(folder: string, at = Date.now(), run?: OwnedRun): true {
  const file = run ? RUN_STOP_FOR_FILE : RUN_STOP_FILE;
  writeOwnerOnlyFile(join(folder, file), `${JSON.stringify({ at, ...run })}\n`);
  return true;
}

/** Follows the requests for one run, and answers what ends the watch. What isn't for this run is taken away. */
export function watchRunStop({ folder, run, periodMs, readsAnyStop, stop }: RunStopWatch): () => void {
  const look = () => {
    const named = takeRequest(join(folder, RUN_STOP_FOR_FILE));
    const forAny = readsAnyStop ? takeRequest(join(folder, RUN_STOP_FILE)) : undefined;
    const isNamed = named?.pid === run.pid && named.startedAt === run.startedAt;
    if (!isNamed && !(forAny && forAny.at >= Date.parse(run.startedAt))) return;
    clearInterval(timer);
    stop();
  };
  const timer = setInterval(look, periodMs);
  return () => clearInterval(timer);
}

/**
 * Asks the command run that holds the folder to stop; false when none does. A run that is named is asked through the
 * folder, since a signal could reach whatever took its number.
 */
export function stopRunningCommand(
  folder: string,
  isAlive: (pid: number) => boolean = processAlive,
  send: (pid: number) => void = (pid) => process.kill(pid, 'SIGTERM'),
  owned?: OwnedRun,
): boolean {
  const running = ownedRun(folder, isAlive);
  if (running === null) return false;
  if (owned || process.platform === 'win32') return requestRunStop(folder, Date.now(), owned);
  send(running.pid);
  return true;
}

/** A file that holds no request is taken away as well. */
function takeRequest(path: string): z.infer<typeof requestSchema> | undefined {
  let text: string;
  try {
    text = readFileSync(path, 'utf8');
  } catch {
    return undefined;
  }
  rmSync(path, { force: true });
  try {
    return requestSchema.safeParse(JSON.parse(text)).data;
  } catch {
    return undefined;
  }
}
