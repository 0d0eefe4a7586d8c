import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import type { DataName } from '../../core/common/dataFolder.ts';
import { processAlive } from '../../core/common/liveProcess.ts';
import { writeOwnerOnlyFile } from '../../core/common/ownerOnlyFile.ts';
import { lockHolder } from '../launch/folderLock.ts';

/** In the data folder exactly while a command run holds it. */
export const RUN_MARKER = 'run.json' satisfies DataName;
/** How the last command run on the folder ended. */
export const RUN_LAST_STOP = 'run-last-stop.json' satisfies DataName;

export const RUN_STOP_REASONS = ['signal', 'quit', 'updated', 'restart', 'start-failed'] as const;

/** The installed program was replaced, or a restart was asked: the start entry is to start the command again. */
export const RUN_UPDATED_EXIT = 75;

/** What a run saw of its surroundings. */
const environmentSchema = z.object({
  display: z.enum(['session', 'own', 'none', 'unknown']),
  keychain: z.enum(['locked', 'unlocked', 'absent', 'not-applicable']),
});
export type RunEnvironment = z.infer<typeof environmentSchema>;

const ownedRunSchema = z.object({ pid: z.int().positive(), startedAt: z.iso.datetime() });
/** One command run: numbers are used again, so its start belongs to its name. */
export type OwnedRun = z.infer<typeof ownedRunSchema>;

export const RunMarkerSchema = ownedRunSchema.extend({
  environment: environmentSchema.optional(),
  /** A force stop of this run can end it. */
  recovers: z.literal(true).optional(),
});
export type RunMarker = z.infer<typeof RunMarkerSchema>;

export interface RunEnd {
  readonly reason: (typeof RUN_STOP_REASONS)[number];
  readonly exitCode: number;
  /** The words that the run printed as it ended. */
  readonly lines: readonly string[];
}

const lastStopSchema = ownedRunSchema.extend({
  stoppedAt: z.iso.datetime(),
  reason: z.enum(RUN_STOP_REASONS),
  exitCode: z.int(),
  lines: z.array(z.string()),
});

export interface LastStop extends OwnedRun {
  readonly stoppedAt: string | null;
  /** Unrecorded: the run was killed, and wrote nothing down. */
  readonly reason: RunEnd['reason'] | 'unrecorded';
  readonly exitCode: number | null;
  readonly lines: readonly string[];
}

export interface RunStatus {
  /** Null when it can't be told. */
  readonly running: boolean | null;
  readonly run?: RunMarker;
  readonly lastStop: LastStop | null;
  readonly environment: RunEnvironment | null;
  readonly problems: readonly ('unreadable' | 'otherProcess')[];
}

type IsAlive = (pid: number) => boolean;

/**
 * Notes a run in its data folder, and answers what notes its end. An end is noted once. Where it can't be, as on a full
 * disk, the run's own note stays and reads as a run that wrote nothing down.
 */
export function markRunning(
  folder: string,
  run: OwnedRun,
  environment: RunEnvironment | Promise<RunEnvironment>,
  recovers = false,
): (end?: RunEnd) => void {
  let ended = false;
  const write = (seen?: RunEnvironment) => {
    if (ended) return;
    const marker: RunMarker = {
      ...run,
      ...(seen ? { environment: seen } : {}),
      ...(recovers ? { recovers } : {}),
    };
    writeOwnerOnlyFile(join(folder, RUN_MARKER), `${JSON.stringify(marker)}\n`);
  };
  if (environment instanceof Promise) {
    write();
    // A reading that fails leaves the run as it is.
    environment.then(write).catch((error) => console.error('[ambrovex] could not note the run:', error));
  } else {
    write(environment);
  }
  return (end = { reason: 'quit', exitCode: 0, lines: [] }) => {
    if (ended) return;
    ended = true;
    const stop = { ...run, stoppedAt: new Date().toISOString(), ...end };
    try {
      writeOwnerOnlyFile(join(folder, RUN_LAST_STOP), `${JSON.stringify(stop)}\n`);
      rmSync(join(folder, RUN_MARKER), { force: true });
    } catch (error) {
      console.error('[ambrovex] could not note the end of the run:', error);
    }
  };
}

/** Whether a command run holds the folder now. */
export function runningByCommand(folder: string, isAlive: IsAlive = processAlive): boolean {
  return ownedRun(folder, isAlive) !== null;
}

/** The command run that holds the folder, or null. */
export function ownedRun(folder: string, isAlive: IsAlive = processAlive): OwnedRun | null {
  const marker = readRecord(join(folder, RUN_MARKER), RunMarkerSchema);
  return marker && marker !== 'unreadable' && holdsFolder(marker.pid, folder, isAlive)
    ? { pid: marker.pid, startedAt: marker.startedAt }
    : null;
}

/** Reads the folder's records and changes nothing, not even a folder that isn't there. */
export function readRunStatus(folder: string, isAlive: IsAlive = processAlive): RunStatus {
  const marker = readRecord(join(folder, RUN_MARKER), RunMarkerSchema);
  const saved = readRecord(join(folder, RUN_LAST_STOP), lastStopSchema);
  if (marker === 'unreadable' || saved === 'unreadable') {
    return { running: null, lastStop: null, environment: null, problems: ['unreadable'] };
  }
  if (marker === undefined) {
    const held = lockHolder(folder) !== null;
    return {
      running: held ? null : false,
      lastStop: saved ?? null,
      environment: null,
      problems: held ? ['otherProcess'] : [],
    };
  }
  if (holdsFolder(marker.pid, folder, isAlive)) {
    const environment = marker.environment ?? null;
    return { running: true, run: marker, lastStop: saved ?? null, environment, problems: [] };
  }
  const isItsOwn = saved?.pid === marker.pid && saved.startedAt === marker.startedAt;
  return {
    running: false,
    lastStop: isItsOwn ? saved : unrecorded(marker),
    environment: null,
    problems: [],
  };
}

function unrecorded({ pid, startedAt }: OwnedRun): LastStop {
  return { pid, startedAt, stoppedAt: null, reason: 'unrecorded', exitCode: null, lines: [] };
}

function holdsFolder(pid: number, folder: string, isAlive: IsAlive): boolean {
  const holder = lockHolder(folder);
  return isAlive(pid) && holder !== null && (holder.pid === undefined || holder.pid === pid);
}

function readRecord<T>(path: string, schema: z.ZodType<T>): T | undefined | 'unreadable' {
  try {
    return schema.parse(JSON.parse(readFileSync(path, 'utf8')));
  } catch (error) {
    const missing = error instanceof Error && 'code' in error && error.code === 'ENOENT';
    return missing ? undefined : 'unreadable';
  }
}
