import { spawnSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { basename } from 'node:path';

/** A running process. Its number is given anew in time, so only together with its start does it name this very one. */
export interface ListedProcess {
  readonly pid: number;
  readonly parent: number;
  /** What its system calls it, such as "node". */
  readonly name: string;
  /** The same text for as long as the process runs, and another for whatever gets its number later. */
  readonly started: string;
  /** What it found in the variable that was asked for; nothing where that is unset or can't be read. */
  readonly value?: string;
}

/** Every process that runs now, with one variable of its environment. Windows lists none. */
export function listProcesses(variable: string): readonly ListedProcess[] {
  if (process.platform === 'win32') return [];
  if (process.platform !== 'linux') return listFromPs(variable);
  return readdirSync('/proc').flatMap((name) => (/^\d+$/.test(name) ? (readProc(name, variable) ?? []) : []));
}

/** The one process of that number, if it runs. */
export function findProcess(pid: number, variable: string): ListedProcess | undefined {
  if (process.platform === 'linux') return readProc(String(pid), variable);
  return listProcesses(variable).find((one) => one.pid === pid);
}

/** The process of that number, the one that started it, and so on up. */
export function lineageOf(pid: number, variable: string): readonly ListedProcess[] {
  const others = process.platform === 'linux' ? undefined : listProcesses(variable);
  const find = (one: number) =>
    others ? others.find((listed) => listed.pid === one) : findProcess(one, variable);
  const lineage: ListedProcess[] = [];
  // A number that is given anew meanwhile could lead round in a circle.
  const isNew = (one: ListedProcess) => lineage.every((met) => met.pid !== one.pid);
  for (let one = find(pid); one && isNew(one); one = find(one.parent)) lineage.push(one);
  return lineage;
}

function readProc(pid: string, variable: string): ListedProcess | undefined {
  const stat = readStat(pid);
  if (stat === undefined || stat.isExited) return undefined;
  const { name, parent, started } = stat;
  const value = variableOf(pid, variable);
  return { pid: Number(pid), parent, name, started, ...(value === undefined ? {} : { value }) };
}

/** What Linux tells of a process by itself. */
export interface ProcessStat {
  readonly name: string;
  readonly parent: number;
  readonly group: number;
  readonly started: string;
  readonly startTicks: number;
  readonly isExited: boolean;
  readonly cpuTicks: number;
  readonly residentPages: number;
}

let bootId: string | undefined;

export function readStat(pid: string): ProcessStat | undefined {
  bootId ??= readText('/proc/sys/kernel/random/boot_id').trim();
  const stat = readText(`/proc/${pid}/stat`);
  // Its name stands in brackets and may hold anything.
  const end = stat.lastIndexOf(')');
  const fields = stat.slice(end + 2).split(' ');
  const startTicks = fields[19];
  if (startTicks === undefined) return undefined;
  return {
    name: stat.slice(stat.indexOf('(') + 1, end),
    parent: Number(fields[1]),
    group: Number(fields[2]),
    started: `${bootId} ${startTicks}`,
    startTicks: Number(startTicks),
    isExited: fields[0] === 'Z' || fields[0] === 'X',
    cpuTicks: Number(fields[11]) + Number(fields[12]),
    residentPages: Number(fields[21]),
  };
}

/** Of a variable that a process was started with; nothing where that is unset or belongs to somebody else. */
function variableOf(pid: string, variable: string): string | undefined {
  return variablesOf(pid, [variable])[0];
}

export function variablesOf(pid: string, variables: readonly string[]): readonly (string | undefined)[] {
  const lines = readText(`/proc/${pid}/environ`).split('\0');
  return variables.map((name) => lines.find((line) => line.startsWith(`${name}=`))?.slice(name.length + 1));
}

/** Empty for a process that has gone, or that belongs to somebody else. */
function readText(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}

/** macOS tells the environment behind the command line, though not that of its own programs. */
function listFromPs(variable: string): readonly ListedProcess[] {
  const { stdout } = spawnSync('/bin/ps', ['-A', '-E', '-ww', '-o', 'pid=,ppid=,state=,lstart=,command='], {
    encoding: 'utf8',
    // A start is compared as text, and must read the same in another time zone.
    env: { LC_ALL: 'C', TZ: 'UTC' },
    maxBuffer: 256 * 1024 * 1024,
  });
  const inCommand = new RegExp(`\\s${variable}=(\\S+)`);
  return (stdout ?? '').split('\n').flatMap((line): ListedProcess[] => {
    const [, pid, parent, state, started = '', command = ''] =
      /^\s*(\d+)\s+(\d+)\s+(\S+)\s+(\w+\s+\w+\s+\d+\s+[\d:]+\s+\d+)(.*)$/.exec(line) ?? [];
    if (pid === undefined || state?.startsWith('Z')) return [];
    const [, value] = inCommand.exec(command) ?? [];
    const name = basename(command.trim().split(/\s/, 1)[0] ?? '');
    return [
      { pid: Number(pid), parent: Number(parent), name, started, ...(value === undefined ? {} : { value }) },
    ];
  });
}
