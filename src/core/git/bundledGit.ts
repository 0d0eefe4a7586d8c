// Waits for a build that carries git.

import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { HostPlatform } from '../host.ts';
import type { ChildEnvironment } from '../processes/hostEnv.ts';

/** A git of the app's own. */
export interface BundledGit {
  readonly program: string;
  /** What points it at its own parts; a caller's values for the same names don't count. */
  readonly env: ChildEnvironment;
}

export interface GitOfBuild {
  readonly platform: HostPlatform;
  /** The folder of the files that are shipped beside the program. */
  readonly resourcesDir: string;
}

/** The git that a build carries in its resources, or nothing. */
export function resolveBundledGit(
  { platform, resourcesDir }: GitOfBuild,
  env: Readonly<Record<string, string | undefined>>,
): BundledGit | undefined {
  const root = join(resourcesDir, 'git');
  const program = platform === 'win32' ? join(root, 'cmd', 'git.exe') : join(root, 'bin', 'git');
  if (!existsSync(program)) return undefined;
  const certificates = join(root, 'ssl', 'cacert.pem');
  return {
    program,
    env: {
      GIT_EXEC_PATH: join(root, 'libexec', 'git-core'),
      GIT_TEMPLATE_DIR: join(root, 'share', 'git-core', 'templates'),
      // It was built elsewhere, and doesn't know where this system keeps its own. The person's choice goes first.
      ...(!env.GIT_SSL_CAINFO && existsSync(certificates) ? { GIT_SSL_CAINFO: certificates } : {}),
    },
  };
}
