import { existsSync, statSync } from 'node:fs';
import { cp, mkdir, rm, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { stageSkills } from '../session/projectSkills.ts';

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
  await rm(into, { recursive: true, force: true });
  const skills = join(into, 'skills');
  const staged = await stageSkills(cwd, skills);
  const folders = added.filter(isFolder);
  if (staged.length === 0 && folders.length === 0) return undefined;
  const manifest = join(into, '.claude-plugin');
  await mkdir(manifest, { recursive: true, mode: 0o700 });
  await writeFile(join(manifest, 'plugin.json'), JSON.stringify({ name: 'project', version: '1.0.0' }));
  for (const folder of folders) {
    const skill = join(skills, basename(folder));
    if (existsSync(skill)) continue;
    try {
      await cp(folder, skill, { recursive: true, dereference: true, filter: existsSync });
    } catch (error) {
      console.warn(`[claude] The skill in ${folder} is left out: ${String(error)}`);
      await rm(skill, { recursive: true, force: true });
    }
  }
  return into;
}

function isFolder(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
}
