import { existsSync, statSync } from 'node:fs';
import { cp, mkdir, readdir, rm, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { PROJECT_SKILL_ROOTS } from '../session/workingCopy.ts';

/**
 * Copies the working copy's skills, and then the added ones that have names of their own, into a plugin named "project",
 * since the client reads no settings folder of a working copy. One that can't be read is left out. Answers the plugin's
 * folder, or nothing when there are no skills.
 */
export async function stageProjectSkills(
  cwd: string,
  into: string,
  added: readonly string[] = [],
): Promise<string | undefined> {
  const roots = PROJECT_SKILL_ROOTS.map((root) => join(cwd, root)).filter(isFolder);
  await rm(into, { recursive: true, force: true });
  const folders = [...(await Promise.all(roots.map(foldersIn))).flat(), ...added.filter(isFolder)];
  if (folders.length === 0) return undefined;
  const manifest = join(into, '.claude-plugin');
  await mkdir(manifest, { recursive: true, mode: 0o700 });
  await writeFile(join(manifest, 'plugin.json'), JSON.stringify({ name: 'project', version: '1.0.0' }));
  for (const folder of folders) {
    const skill = join(into, 'skills', basename(folder));
    if (existsSync(skill)) continue;
    try {
      // A link out of the project often leads nowhere from a working copy.
      await cp(folder, skill, { recursive: true, dereference: true, filter: existsSync });
    } catch (error) {
      console.warn(`[claude] The skill in ${folder} is left out: ${String(error)}`);
      await rm(skill, { recursive: true, force: true });
    }
  }
  return into;
}

async function foldersIn(root: string): Promise<readonly string[]> {
  return (await readdir(root)).map((name) => join(root, name));
}

/** A link that git could not make is checked out as a file. */
function isFolder(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
}
