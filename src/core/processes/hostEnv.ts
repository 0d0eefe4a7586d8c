import { delimiter, join } from 'node:path';
import { gitSignInEnv } from './gitSignIn.ts';
import { configuredSettingsPath, loginPathCapture } from './loginPath.ts';
import { AGENT_MARK } from './markedPrograms.ts';

export type ChildEnvironment = Readonly<Record<string, string>>;

/** Laid over the host's environment for every command that a session runs. */
export interface TaskShell {
  readonly env: Readonly<Record<string, string>>;
  /** Folders put first on the search path, once. */
  readonly path: readonly string[];
}

/**
 * They tell a run from source apart, and would make a child of it take itself for one. An app that an agent started has
 * that agent's mark, which isn't its children's.
 */
const NEVER_FOR_CHILDREN: ReadonlySet<string> = new Set([
  'AMBROVEX_DEV_STARTER',
  'ZW3000_DEV_STARTER',
  AGENT_MARK,
]);

/**
 * The environment of every program that the app starts: the process's own, with the search path that the
 * person's login shell has. It never waits for the shell, and uses what is known of it by now.
 */
export function hostEnv(extra: ChildEnvironment = {}): ChildEnvironment {
  const env: Record<string, string> = {};
  for (const [name, value] of [...Object.entries(process.env), ...Object.entries(extra)]) {
    if (value !== undefined && !NEVER_FOR_CHILDREN.has(name) && !namesSearchPath(name)) env[name] = value;
  }
  Object.assign(env, gitSignInEnv(env));
  env.PATH = childSearchPath();
  return env;
}

/** The folders of all three, each once at its first place, as one search path. */
export function mergeSearchPath(
  first: readonly string[],
  processPath: string,
  installers: readonly string[],
): string {
  const folders = [...first, ...processPath.split(delimiter), ...installers];
  return [...new Set(folders)].filter((folder) => folder !== '').join(delimiter);
}

/** Where installers put command-line programs, for a person whose shell could not be asked. */
export function installerDirs(env: Readonly<Record<string, string | undefined>>): readonly string[] {
  if (process.platform === 'win32') {
    return [
      env.USERPROFILE && join(env.USERPROFILE, '.local', 'bin'),
      env.APPDATA && join(env.APPDATA, 'npm'),
      env.LOCALAPPDATA && join(env.LOCALAPPDATA, 'Microsoft', 'WinGet', 'Links'),
    ].flatMap((folder) => folder || []);
  }
  const own = ['.local/bin', '.claude/local', '.npm-global/bin', '.volta/bin', '.bun/bin', '.cargo/bin'];
  const { HOME: home } = env;
  return [
    ...(home ? own.map((folder) => join(home, folder)) : []),
    '/opt/homebrew/bin',
    '/usr/local/bin',
    '/usr/bin',
    '/bin',
  ];
}

/** What several owners give a task's shell. Of one variable the last counts, and the first one's folders come first. */
export function joinedShell(shells: readonly TaskShell[]): TaskShell {
  return {
    env: Object.assign({}, ...shells.map(({ env }) => env)),
    path: shells.flatMap(({ path }) => path),
  };
}

/** A task's own shell laid over an environment: its variables added, its folders first on the search path. */
export function withTaskShell(base: ChildEnvironment, shell?: TaskShell): ChildEnvironment {
  if (shell === undefined) return base;
  const env = { ...base, ...shell.env };
  return { ...env, PATH: mergeSearchPath(shell.path, env.PATH ?? '', []) };
}

function childSearchPath(): string {
  const settings = configuredSettingsPath();
  if (settings !== undefined) return settings.join(delimiter);
  const own = Object.entries(process.env).find(([name]) => namesSearchPath(name))?.[1] ?? '';
  return mergeSearchPath(loginPathCapture()?.entries ?? [], own, installerDirs(process.env));
}

/** Windows spells it "Path", and takes every spelling for the same variable. */
function namesSearchPath(name: string): boolean {
  return (process.platform === 'win32' ? name.toUpperCase() : name) === 'PATH';
}
