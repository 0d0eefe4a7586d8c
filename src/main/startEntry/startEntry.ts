import { createHash } from 'node:crypto';
import { lstatSync, mkdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs';
import { userInfo } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { writeOwnerOnlyFile } from '../../core/common/ownerOnlyFile.ts';
import { OWN_IDENTITY } from '../../shared/codeNames.ts';
import { settingFrom } from '../../shared/common/environment.ts';
import { dataFolderSwitch } from '../launch/dataFolder.ts';
import { dataFolderOf, type Program } from '../program.ts';
import { bootUnit, RUN_AGENT_ENV, type RunUnit, settingsIn } from './runUnit.ts';
import { type ServiceManager, systemctl } from './serviceManager.ts';

/** By what systemd starts the command run on one data folder. */
export interface EntryContext {
  /** How systemd knows it. */
  readonly service: string;
  readonly unitsDir: string;
  readonly unit: Omit<RunUnit, 'settings'>;
  readonly systemctl: ServiceManager;
}

const DIGEST_CHARS = 16;
const CLONE_STARTER = join(import.meta.dirname, '../../../scripts/ambrovex.mjs');

/** A trial run on another data folder has an entry of its own, and leaves the person's alone. */
export function entryContextOf(program: Program, env: NodeJS.ProcessEnv = process.env): EntryContext {
  const { args, path, packaged } = program;
  const { kind, dir } = dataFolderOf(program);
  const digest = createHash('sha256').update(dir).digest('hex').slice(0, DIGEST_CHARS);
  const flavor = program.flavor === 'dev' ? '.dev' : '';
  const label = `${OWN_IDENTITY.bundleId}${flavor}.run${kind === 'own' ? '' : `.${digest}`}`;
  const named = packaged ? undefined : settingFrom(env, 'USER_DATA_DIR')?.trim();
  return {
    service: `${label}.service`,
    unitsDir: join(env.XDG_CONFIG_HOME || join(userInfo().homedir, '.config'), 'systemd/user'),
    unit: {
      words: packaged ? [path] : [path, CLONE_STARTER],
      switches: dataFolderSwitch(args) ? [`--user-data-dir=${dir}`] : [],
      env: { ...(named && { AMBROVEX_USER_DATA_DIR: resolve(named) }), [RUN_AGENT_ENV]: label },
    },
    systemctl,
  };
}

export function unitFile({ unitsDir, service }: EntryContext): string {
  return join(unitsDir, service);
}

/** Where systemd looks for what starts with the person's session, for a unit file. */
export function wantedBy(file: string): string {
  return join(dirname(file), 'default.target.wants', file.slice(dirname(file).length + 1));
}

export function entryInPlace(context: EntryContext): boolean {
  return isThere(unitFile(context));
}

export function entryAtLogin(context: EntryContext): boolean {
  return isThere(wantedBy(unitFile(context)));
}

/** Writes the entry anew, for this program and this environment. */
export function writeEntry(context: EntryContext, settings: string | undefined): void {
  const file = unitFile(context);
  mkdirSync(dirname(file), { recursive: true });
  writeOwnerOnlyFile(file, bootUnit({ ...context.unit, settings }));
}

/** Has the run start with the person's next session, or no more. It starts or ends nothing now. */
export async function setEntryAtLogin(context: EntryContext, on: boolean): Promise<boolean> {
  const link = wantedBy(unitFile(context));
  rmSync(link, { force: true });
  if (on) {
    writeEntry(context, keptSettings(context));
    mkdirSync(dirname(link), { recursive: true });
    symlinkSync(unitFile(context), link);
  }
  // Where the service manager can't be reached, it reads the folder anew when it starts.
  await context.systemctl('--user', 'daemon-reload');
  return entryAtLogin(context);
}

/** Whether the run starts with the person's next session, after changing it where `set` says so. */
export async function startsAtLogin(context: EntryContext, set?: boolean): Promise<boolean> {
  return set === undefined ? entryAtLogin(context) : setEntryAtLogin(context, set);
}

/** Starts the run through its entry. Without a session of the person's the entry waits for the next one. */
// Waits for a window that starts the run.
export async function startByEntry(context: EntryContext): Promise<'running' | 'at-login'> {
  const { systemctl, service } = context;
  if (!(await systemctl('--user', 'show-environment')).ok) return 'at-login';
  writeEntry(context, keptSettings(context));
  await systemctl('--user', 'daemon-reload');
  const started = await systemctl('--user', 'start', service);
  if (!started.ok) throw new Error(started.output);
  return 'running';
}

/** Stops what the entry started; with `forget`, nothing starts it again. */
export async function stopByEntry(context: EntryContext, forget: boolean): Promise<void> {
  const { systemctl, service } = context;
  if (forget) {
    removeEntry(context);
    await systemctl('--user', 'daemon-reload');
  }
  await systemctl('--user', 'stop', service);
}

/** Whether the entry started that process: whatever somebody started by hand is theirs. */
export async function isStartedByEntry({ systemctl, service }: EntryContext, pid: number): Promise<boolean> {
  const shown = await systemctl('--user', 'show', '--property=MainPID', '--value', service);
  return shown.ok && shown.output === String(pid);
}

export function removeEntry(context: EntryContext): void {
  const file = unitFile(context);
  rmSync(wantedBy(file), { force: true });
  rmSync(file, { force: true });
}

/** The settings file of the entry that is there: it was named in a terminal, which no window asks for. */
function keptSettings(context: EntryContext): string | undefined {
  try {
    return settingsIn(readFileSync(unitFile(context), 'utf8'));
  } catch {
    return undefined;
  }
}

function isThere(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
}
