import { readFileSync, readlinkSync } from 'node:fs';
import { basename, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { z } from 'zod';
import { linkedProcess } from '../common/holderLink.ts';
import { lockHolder } from '../helper/runLock.ts';
import { workFolder } from '../helper/workFolder.ts';

/** An agent of the system's service manager that starts the earlier edition's work run again whenever it ends. */
export interface Service {
  readonly label: string;
  /** Its start entry. */
  readonly file: string;
}

export interface TakeOverDeps {
  readonly hostName: string;
  /** What the earlier edition's programs are called. */
  readonly programs: readonly string[];
  /** Whether this very process runs under an agent of that label. */
  readonly runsUnder: (label: string) => boolean;
  /** Absent where a clean stop is enough, as under systemd: a run that ended well isn't started again there. */
  readonly unloadAgent?: (agent: Service) => Promise<void>;
  /** Has the service manager leave a run alone that is about to be ended by force. */
  readonly forgetRun?: (pid: number) => Promise<void>;
  /** Called once a run is about to be asked to stop. */
  readonly stopping?: () => void;
  /** How long the older copy has to let go. */
  readonly waitMs: number;
  readonly signal?: AbortSignal | undefined;
}

export type TakeOver =
  | { readonly kind: 'free' }
  | { readonly kind: 'stopped'; readonly copy: OlderRun; readonly unloaded?: Service }
  | { readonly kind: 'left'; readonly why: 'window' | 'not-ours' }
  | {
      readonly kind: 'still-running';
      readonly pid: number;
      readonly copy: OlderRun;
      readonly unloaded?: Service;
    };

/** A run that a command started, of the whole app or of work for another computer. */
export type OlderRun = 'run' | 'work';

const LOOK_MS = 50;
/** Nothing but a disk that hangs keeps a killed program longer. */
const FORCED_WAIT_MS = 60_000;

/** The process of the earlier edition that holds its data folder, as the locks that it keeps there name it. */
export function holderOf(from: string, hostName?: string): number | undefined {
  return linkedProcess(from, false, hostName) ?? lockHolder(workFolder(join(from, 'work')).lock);
}

/** Asks the earlier edition's run that holds its folder to save and end. Windows and other programs are left alone. */
export async function takeOverOlderCopy(from: string, deps: TakeOverDeps): Promise<TakeOver> {
  const pid = holderOf(from, deps.hostName);
  if (pid === undefined) return { kind: 'free' };
  const program = programOf(pid);
  if (!program?.names.some((name) => deps.programs.includes(name))) return { kind: 'left', why: 'not-ours' };
  const { copy } = program;
  if (copy === undefined) return { kind: 'left', why: 'window' };
  deps.stopping?.();
  const unloaded = copy === 'work' ? await letAgentGo(installedAgent(from), deps) : undefined;
  end(pid, 'SIGTERM');
  const told = { copy, ...(unloaded && { unloaded }) };
  return (await letGo(from, pid, deps, deps.waitMs))
    ? { kind: 'stopped', ...told }
    : { kind: 'still-running', pid, ...told };
}

/** Ends the copy that didn't stop; only the person's own word leads here. */
export async function stopOlderCopyNow(
  from: string,
  pid: number,
  deps: TakeOverDeps,
): Promise<{ readonly free: boolean }> {
  // It may have ended by now, and its number can be another's.
  if (holderOf(from, deps.hostName) === pid) {
    await deps.forgetRun?.(pid).catch(() => {});
    end(pid, 'SIGKILL');
  }
  return { free: await letGo(from, pid, deps, FORCED_WAIT_MS) };
}

/** Whether a process has let go of the folder in time. */
export async function letGo(
  from: string,
  pid: number,
  { hostName, signal }: Pick<TakeOverDeps, 'hostName' | 'signal'>,
  waitMs: number,
): Promise<boolean> {
  const until = performance.now() + waitMs;
  while (holderOf(from, hostName) === pid) {
    if (signal?.aborted || performance.now() >= until) return false;
    await delay(LOOK_MS);
  }
  return true;
}

/** Answers the agent that was let go. Where that fails, the run is still asked to stop by itself. */
export async function letAgentGo(
  agent: Service | undefined,
  { unloadAgent, runsUnder }: Pick<TakeOverDeps, 'unloadAgent' | 'runsUnder'>,
): Promise<Service | undefined> {
  if (!agent || !unloadAgent || runsUnder(agent.label)) return undefined;
  try {
    await unloadAgent(agent);
    return agent;
  } catch {
    return undefined;
  }
}

/** Whether the process with these control groups runs under an agent of the person's service manager. */
export function runsUnderAgent(label: string, groups = ownGroups()): boolean {
  const unit = userUnitOf(groups);
  return unit !== undefined && unit === (label.endsWith('.service') ? label : `${label}.service`);
}

/** The unit of the person's own service manager that control groups belong to. */
export function userUnitOf(groups: string): string | undefined {
  return /\/user@\d+\.service\/app\.slice\/([^/\n]+\.service)$/m.exec(groups)?.[1];
}

function ownGroups(): string {
  try {
    return readFileSync('/proc/self/cgroup', 'utf8');
  } catch {
    return '';
  }
}

const installedSchema = z.object({ service: z.object({ label: z.string(), file: z.string() }).nullable() });

function installedAgent(from: string): Service | undefined {
  try {
    const record = readFileSync(join(from, 'work', 'installed.json'), 'utf8');
    return installedSchema.parse(JSON.parse(record)).service ?? undefined;
  } catch {
    return undefined;
  }
}

interface OlderProgram {
  readonly names: readonly string[];
  /** Nothing for a window. */
  readonly copy?: OlderRun | undefined;
}

function programOf(pid: number): OlderProgram | undefined {
  try {
    const [started = '', ...args] = readFileSync(`/proc/${pid}/cmdline`, 'utf8').split('\0');
    const [first, second] = args.slice(args.findIndex((arg) => !arg.startsWith('-')));
    const names = [basename(started), basename(readlinkSync(`/proc/${pid}/exe`))];
    if (first === 'work' && second === 'run') return { names, copy: 'work' };
    return { names, copy: first === 'run' ? 'run' : undefined };
  } catch {
    return undefined;
  }
}

function end(pid: number, signal: NodeJS.Signals): void {
  try {
    process.kill(pid, signal);
  } catch {
    // It has ended by itself.
  }
}
