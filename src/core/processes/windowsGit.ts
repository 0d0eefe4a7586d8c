// Waits for the setup of Git on Windows.

import { win32 } from 'node:path';

export interface WindowsGit {
  /** The installation's folder. */
  readonly root: string;
  readonly git: string;
  readonly bash: string;
  readonly version: string;
}

export interface WindowsGitProbe {
  /** The git program that the search path finds. */
  readonly onPath?: string;
  exists(path: string): boolean;
  /** What a git program says of its version; nothing when it does not run. */
  version(git: string): Promise<string | undefined>;
}

/** The first installation of Git for Windows that is whole and runs. */
export async function findWindowsGit(
  env: Readonly<Record<string, string | undefined>>,
  probe: WindowsGitProbe,
): Promise<WindowsGit | undefined> {
  for (const root of installationFolders(env, probe.onPath)) {
    const git = win32.join(root, 'cmd', 'git.exe');
    const bash = win32.join(root, 'bin', 'bash.exe');
    if (!probe.exists(git) || !probe.exists(bash)) continue;
    const version = await probe.version(git);
    if (version !== undefined) return { root, git, bash, version };
  }
  return undefined;
}

/** The one that the person's own commands use comes first, then the one that this app may have installed. */
function installationFolders(
  env: Readonly<Record<string, string | undefined>>,
  onPath: string | undefined,
): readonly string[] {
  const folders = [
    onPath && rootOf(onPath),
    env.LOCALAPPDATA && win32.join(env.LOCALAPPDATA, 'Programs', 'Git'),
    env.ProgramFiles && win32.join(env.ProgramFiles, 'Git'),
    env['ProgramFiles(x86)'] && win32.join(env['ProgramFiles(x86)'], 'Git'),
  ];
  return [...new Set(folders)].flatMap((folder) => folder || []);
}

/** git.exe lies in "cmd" or "bin", or in "bin" of the system's own folder such as "mingw64". */
function rootOf(git: string): string {
  const above = win32.dirname(win32.dirname(git));
  return /^mingw/i.test(win32.basename(above)) ? win32.dirname(above) : above;
}
