import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { type BuildFlavor, USER_DATA_FOLDERS } from '../../shared/codeNames.ts';
import { settingFrom } from '../../shared/common/environment.ts';

type Environment = Readonly<Record<string, string | undefined>>;

export interface DataFolderFacts {
  readonly args: readonly string[];
  readonly packaged: boolean;
  readonly flavor: BuildFlavor;
  readonly env: Environment;
  /** The system's folder for what applications keep for this person. */
  readonly appData: string;
}

export interface DataFolderChoice {
  /** What named it: the command line, the environment, or nobody. */
  readonly kind: 'switch' | 'environment' | 'own';
  readonly dir: string;
}

const SWITCH = '--user-data-dir=';

export function isDataFolderSwitch(word: string): boolean {
  return word.startsWith(SWITCH);
}

/** The folder that the command line names. */
export function dataFolderSwitch(args: readonly string[]): string | undefined {
  return args.findLast(isDataFolderSwitch)?.slice(SWITCH.length) || undefined;
}

/**
 * The folder that keeps everything. Only a run from source lets the environment name it, since an installed app
 * would otherwise open the data of whichever terminal it was started from.
 */
export function chooseUserDataDir({
  args,
  packaged,
  flavor,
  env,
  appData,
}: DataFolderFacts): DataFolderChoice {
  const switched = dataFolderSwitch(args);
  if (switched) return { kind: 'switch', dir: resolve(switched) };
  const named = packaged ? undefined : settingFrom(env, 'USER_DATA_DIR')?.trim();
  if (named) return { kind: 'environment', dir: resolve(named) };
  return { kind: 'own', dir: join(appData, USER_DATA_FOLDERS.amx[flavor]) };
}

/** Whether a run from source keeps away from the person's own saved work. */
export function sourceRunIsolated(
  env: Environment,
  hasUserDataDirSwitch: boolean,
  isolatedUserData?: string,
): boolean {
  const named = ['USER_DATA_DIR', 'HELPER_DATA_DIR'].some((name) => settingFrom(env, name)?.trim());
  return named || hasUserDataDirSwitch || isolatedUserData !== undefined;
}

export function appDataFolder(platform: NodeJS.Platform, env: Environment, home = homedir()): string {
  if (platform === 'darwin') return join(home, 'Library', 'Application Support');
  if (platform === 'win32') return env.APPDATA || join(home, 'AppData', 'Roaming');
  return env.XDG_CONFIG_HOME || join(home, '.config');
}
