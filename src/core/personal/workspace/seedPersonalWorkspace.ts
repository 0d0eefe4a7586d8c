import { mkdir, readFile, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { writeOwnerOnlyFile } from '../../common/ownerOnlyFile.ts';
import { unlessMissing } from '../../common/unlessMissing.ts';
import { gitAsApp } from '../../git/appGit.ts';
import { gitFields, isGitRepo } from '../../git/gitProcess.ts';
import { type NamingRule, namedSubject } from '../../git/naming.ts';
import { MANAGED_FILES, type ManagedFile, RETIRED_FILES } from './managedFiles.ts';
import { commitPaths } from './workspaceCommits.ts';

export interface SeededWorkspace {
  /** The repository was made now. */
  readonly created: boolean;
  /** The managed files that were written. */
  readonly healed: readonly string[];
}

/** Nothing that the app does in the workspace holds its index that long. */
const LOCK_MAX_MS = 60_000;

export interface SeedOptions {
  readonly dir: string;
  readonly namingRule: NamingRule | null;
  /** Takes the commit of refreshed files, to run it when it suits. That of a new workspace is made at once. */
  readonly commitLater?: (commit: () => Promise<void>) => void;
}

/** Makes the workspace of the captain's own panels, or brings the app's files in it to where this version has them. */
export async function seedPersonalWorkspace({
  dir,
  namingRule,
  commitLater,
}: SeedOptions): Promise<SeededWorkspace> {
  await mkdir(dir, { recursive: true, mode: 0o700 });
  const created = !(await isGitRepo(dir));
  if (created) await gitAsApp(dir, ['init', '--quiet', '--template=', '--initial-branch=main']);
  else await endStaleLock(dir);
  const healed = await writtenFiles(dir);
  const retired = await gitFields(dir, ['ls-files', '-z', '--', ...RETIRED_FILES]);
  if (retired.length > 0) await gitAsApp(dir, ['rm', '-q', '-f', '--', ...retired]);
  for (const path of RETIRED_FILES) await rm(join(dir, path), { force: true });

  const summary = created ? 'seed the personal workspace' : 'refresh managed files';
  const commit = async () => {
    const paths = MANAGED_FILES.map(({ path }) => path);
    // A person may have told git to ignore such files everywhere.
    await gitAsApp(dir, ['add', '--force', '--', ...paths]);
    await commitPaths(dir, namedSubject(summary, namingRule), [...paths, ...retired]);
  };
  if (created || commitLater === undefined) await commit();
  else commitLater(commit);
  return { created, healed };
}

/** The lock of a git that ended with the computer would stop every later commit. */
async function endStaleLock(dir: string): Promise<void> {
  const lock = join(dir, '.git', 'index.lock');
  const left = await stat(lock).catch(() => undefined);
  if (left && Date.now() - left.mtimeMs > LOCK_MAX_MS) await rm(lock, { force: true });
}

async function writtenFiles(dir: string): Promise<readonly string[]> {
  const differs = async ({ path, content }: ManagedFile) =>
    (await unlessMissing(readFile(join(dir, path), 'utf8'))) !== content;
  const healed: string[] = [];
  for (const file of MANAGED_FILES) {
    if (!(await differs(file))) continue;
    writeOwnerOnlyFile(join(dir, file.path), file.content);
    healed.push(file.path);
  }
  return healed;
}
