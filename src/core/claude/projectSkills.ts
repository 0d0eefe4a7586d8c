import { existsSync, statSync } from 'node:fs';
import { cp, mkdir, readdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { PROJECT_SKILL_ROOTS } from '../session/workingCopy.ts';

/**
 * Copies the working copy's skills into a plugin named "project", since the client reads no settings folder of a
 * working copy. Answers the plugin's folder, or nothing when there are no skills.
 */
export async function stageProjectSkills(cwd: string, into: string): Promise<string | undefined> {
  const roots = PROJECT_SKILL_ROOTS.map((root) => join(cwd, root)).filter(isFolder);
  await rm(into, { recursive: true, force: true });
  if (roots.length === 0) return undefined;
  const manifest = join(into, '.claude-plugin');
  await mkdir(manifest, { recursive: true, mode: 0o700 });
  await writeFile(join(manifest, 'plugin.json'), JSON.stringify({ name: 'project', version: '1.0.0' }));
  for (const root of roots) {
    for (const name of await readdir(root)) {
      const skill = join(into, 'skills', name);
      if (existsSync(skill)) continue;
      // A link out of the project often leads nowhere from a working copy.
      await cp(join(root, name), skill, { recursive: true, dereference: true, filter: existsSync });
    }
  }
  return into;
}

/** A link that git could not make is checked out as a file. */
function isFolder(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
}
