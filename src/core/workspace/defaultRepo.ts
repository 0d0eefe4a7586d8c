import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { gitAsApp } from '../git/appGit.ts';
import { commitAt } from '../git/gitProcess.ts';
import { type NamingRule, namedSubject } from '../git/naming.ts';
import { exists } from './worktreeFolder.ts';

/** Makes the repository of tasks without a project, or finishes one that a stopped launch began. */
export async function makeDefaultRepo(dir: string, rule: NamingRule | null): Promise<string> {
  // Above the folder there can be a repository of the person's, and git would take that one.
  const begun = await exists(join(dir, '.git'));
  if (begun && (await commitAt(dir, 'HEAD')) !== null) return dir;
  await mkdir(dir, { recursive: true, mode: 0o700 });
  if (!begun) await gitAsApp(dir, ['init', '--quiet', '--template=', '--initial-branch=main']);
  await writeFile(join(dir, 'README.md'), '# Ambrovex workspace\n');
  await gitAsApp(dir, ['add', '--', 'README.md']);
  await gitAsApp(dir, ['commit', '--quiet', '-m', namedSubject('initialize default workspace', rule)]);
  return dir;
}
