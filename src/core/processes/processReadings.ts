import { execFile } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { uptime } from 'node:os';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { promisify } from 'node:util';
import { AGENT_MARK } from './markedPrograms.ts';
import { readStat, variablesOf } from './processTable.ts';

/** Set for a heavy run and all below it: the place in the line that it was let in by. */
export const LOAD_MARK = 'AMBROVEX_LOAD';

/** What a process has used so far. */
export interface ProcessReading {
  readonly pid: number;
  /** 0 where it has none, or where that one has ended. */
  readonly parent: number;
  readonly group: number;
  readonly cpuMs: number;
  readonly residentBytes: number;
  /** The same text for as long as the process runs, and another for whatever gets its number later. */
  readonly started: string;
  /** When that was, by this computer's clock. */
  readonly bornAt: number;
  /** It has ended, and is listed until its parent asks after it. */
  readonly exited?: true;
  /** The mark of the agent's program that it belongs to, where it shows one. */
  readonly agent?: string;
  /** The heavy run that it belongs to. */
  readonly load?: string;
}

const TICK_MS = 10;
const KIB = 1_024;
/** The core answers others after each such piece of a look. */
const SLICE_MS = 2;
const PS_LIMIT_MS = 10_000;

/** Every process of this computer now; null where its list can't be read. */
export async function readProcesses(): Promise<readonly ProcessReading[] | null> {
  if (process.platform === 'linux') return readProcFolder();
  // Nobody has read the list of Windows yet.
  if (process.platform === 'win32') return null;
  try {
    const { stdout } = await promisify(execFile)(
      '/bin/ps',
      ['-A', '-E', '-ww', '-o', 'pid=,ppid=,pgid=,time=,rss=,lstart=,state=,command='],
      // A start is compared as text, and must read the same in another time zone.
      { env: { LC_ALL: 'C', TZ: 'UTC' }, maxBuffer: 256 * 1024 * 1024, timeout: PS_LIMIT_MS },
    );
    return processesFromPs(stdout);
  } catch {
    return null;
  }
}

async function readProcFolder(): Promise<readonly ProcessReading[] | null> {
  const readings: ProcessReading[] = [];
  const bootedAt = Date.now() - uptime() * 1_000;
  let begun = performance.now();
  for (const pid of pidsInProc()) {
    if (performance.now() - begun > SLICE_MS) {
      await nextTurn();
      begun = performance.now();
    }
    const stat = readStat(pid);
    if (stat === undefined) continue;
    const [agent, load] = stat.isExited ? [] : variablesOf(pid, [AGENT_MARK, LOAD_MARK]);
    readings.push({
      pid: Number(pid),
      ...{ parent: stat.parent, group: stat.group, started: stat.started },
      bornAt: bootedAt + stat.startTicks * TICK_MS,
      ...{ cpuMs: stat.cpuTicks * TICK_MS, residentBytes: stat.residentPages * pageBytes() },
      ...(stat.isExited && { exited: true }),
      ...(agent !== undefined && { agent }),
      ...(load !== undefined && { load }),
    });
  }
  return readings.length === 0 ? null : readings;
}

function pidsInProc(): readonly string[] {
  try {
    return readdirSync('/proc').filter((name) => /^\d+$/.test(name));
  } catch {
    return [];
  }
}

let knownPageBytes: number | undefined;
const PAGE_SIZE_ENTRY = 6n;

/** The system hands the size of its pages to every process that it starts. */
function pageBytes(): number {
  knownPageBytes ??= readPageBytes() ?? 4 * KIB;
  return knownPageBytes;
}

function readPageBytes(): number | undefined {
  try {
    const bytes = readFileSync('/proc/self/auxv');
    for (let at = 0; at + 16 <= bytes.length; at += 16) {
      if (bytes.readBigUInt64LE(at) === PAGE_SIZE_ENTRY) return Number(bytes.readBigUInt64LE(at + 8));
    }
  } catch {
    // The usual size serves.
  }
  return undefined;
}

/** Number, parent, group, processor time, KiB in memory, start, and maybe its state with what was run. */
const PS_ROW =
  /^\s*(\d+)\s+(\d+)\s+(\d+)\s+(?:(\d+)-)?(?:(\d+):)?(\d+):(\d+)(?:\.(\d{1,2}))?\s+(\d+)\s+([A-Z][a-z]{2}\s+[A-Z][a-z]{2}\s+\d+\s+[\d:]+\s+\d{4})(?:\s+([A-Za-z]\S*)(\s.*)?)?\s*$/;

/** The rows of `ps`; null when any of them was cut or reads otherwise. */
export function processesFromPs(table: string): readonly ProcessReading[] | null {
  const readings: ProcessReading[] = [];
  for (const line of table.split('\n')) {
    if (line.trim() === '') continue;
    const fields = PS_ROW.exec(line);
    if (fields === null) return null;
    const [pid, parent, group, days, hours, minutes, seconds, hundredths, kib] = fields
      .slice(1, 10)
      .map((field) => Number(field ?? 0)) as [number, ...number[]];
    const since = ((days ?? 0) * 24 + (hours ?? 0)) * 60 + (minutes ?? 0);
    const part = (hundredths ?? 0) * (fields[8]?.length === 1 ? 100 : TICK_MS);
    const [started = '', state = '', command = ''] = fields.slice(10);
    const markOf = (name: string) => new RegExp(`\\s${name}=(\\S+)`).exec(command)?.[1];
    const [agent, load] = [markOf(AGENT_MARK), markOf(LOAD_MARK)];
    readings.push({
      ...{ pid, parent: parent ?? 0, group: group ?? 0, started },
      bornAt: Date.parse(`${started} UTC`),
      ...{ cpuMs: (since * 60 + (seconds ?? 0)) * 1_000 + part, residentBytes: (kib ?? 0) * KIB },
      ...(state.startsWith('Z') && { exited: true }),
      ...(agent !== undefined && { agent }),
      ...(load !== undefined && { load }),
    });
  }
  return readings;
}
