import { copyFile, mkdir, stat } from 'node:fs/promises';
import { basename, dirname, join, sep } from 'node:path';
import { pathWithin, wayInto } from '../common/pathWithin.ts';
import { unlessMissing } from '../common/unlessMissing.ts';

/** In the evidence folder, beside what the crewmate itself puts there. */
const CALLED = 'called';

export interface FilesPlace {
  /** The working copy, in which a call names its files. */
  readonly work: string;
  /** What the home copies before it carries a call out. */
  readonly evidence: string;
}

/**
 * Puts the files that a call names where the home can copy them, and answers the names that they have there by the names that the call
 * gives them. One that is missing, or no plain file of the task's, is left out: the home says so as it would to a crewmate
 * there.
 */
export async function filesForHome(
  callId: string,
  named: readonly string[],
  { work, evidence }: FilesPlace,
): Promise<Readonly<Record<string, string>> | undefined> {
  const copied: Record<string, string> = {};
  for (const [place, file] of [...new Set(named)].entries()) {
    const known = await inside(evidence, file);
    const source = known ?? (await inside(work, file));
    if (source === undefined || !(await stat(source)).isFile()) continue;
    if (known) {
      copied[file] = (wayInto(evidence, known) ?? basename(known)).replaceAll(sep, '/');
      continue;
    }
    const name = `${CALLED}/${callId}/${place}/${basename(source)}`;
    const target = join(evidence, name);
    await mkdir(dirname(target), { recursive: true, mode: 0o700 });
    await copyFile(source, target);
    copied[file] = name;
  }
  return Object.keys(copied).length > 0 ? copied : undefined;
}

function inside(folder: string, file: string): Promise<string | undefined> {
  return unlessMissing(pathWithin(folder, file));
}
