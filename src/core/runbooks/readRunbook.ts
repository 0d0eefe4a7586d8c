import { readdirSync, readFileSync } from 'node:fs';
import { basename, join, relative, sep } from 'node:path';
import { errorWords } from '../../shared/common/errorWords.ts';
import {
  type RunbookManifest,
  type RunbookView,
  runbookManifestSchema,
} from '../../shared/records/runbook.ts';
import { nameMatches } from '../git/nameMatch.ts';
import type { NamingRule } from '../git/naming.ts';
import { isGuidance, readGuidance, runbookPath } from './runbookPath.ts';

const MANIFEST = 'runbook.json';

/** A folder of guidance as it was found, also one that can't be used. */
export interface FoundRunbook {
  readonly folder: string;
  readonly source: RunbookView['source'];
  /** The id that its folder stands for while its manifest can't be read. */
  readonly id: string;
  readonly manifest?: RunbookManifest;
  readonly error?: string;
}

export function readRunbook(folder: string, name: string, source: RunbookView['source']): FoundRunbook {
  const found = { folder, source, id: name };
  try {
    const read = runbookManifestSchema.safeParse(JSON.parse(readFileSync(join(folder, MANIFEST), 'utf8')));
    if (!read.success) {
      const [{ path = [], message = '' } = {}] = read.error.issues;
      return { ...found, error: `${MANIFEST}, ${path.join('.')}: ${message}` };
    }
    const manifest = read.data;
    const files = [manifest.steerwright, ...manifest.crew.map(({ file }) => file)];
    for (const file of files) if (file !== undefined) readGuidance(folder, file);
    for (const { folder: skill } of manifest.skills) readGuidance(folder, `${skill}/SKILL.md`);
    for (const panel of manifest.panels) runbookPath(folder, panel);
    const fault = manifest.naming && namingFault(manifest.naming);
    if (fault !== undefined) return { ...found, id: manifest.id, error: fault };
    return { ...found, id: manifest.id, manifest };
  } catch (error) {
    return {
      ...found,
      error: `${MANIFEST} can't be used: ${errorWords(error)}`,
    };
  }
}

/** What the app names itself would be refused under a rule that it doesn't follow. */
function namingFault({ pattern, compose }: Pick<NamingRule, 'compose' | 'pattern'>): string | undefined {
  const name = compose.replaceAll('{summary}', 'merge 2 approved changes');
  const key = JSON.stringify([pattern, name]);
  // A pattern that takes long takes it once.
  if (!matches.has(key)) matches.set(key, nameMatches(pattern, name));
  const follows = matches.get(key);
  if (follows === true) return undefined;
  return follows === false
    ? `${MANIFEST}, naming: "${name}", as compose names a change, does not match the pattern.`
    : `${MANIFEST}, naming: the pattern can't be used. It is no regular expression, or takes too long.`;
}

const matches = new Map<string, boolean | undefined>();

/** Every folder in a place that holds runbooks, in the order of their names. */
export function runbookFolders(place: string): readonly string[] {
  try {
    return readdirSync(place, { withFileTypes: true })
      .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
      .map(({ name }) => name)
      .toSorted();
  } catch {
    return [];
  }
}

export interface RunbookSkill {
  readonly name: string;
  /** By their paths in the skill's folder. */
  readonly files: Readonly<Record<string, Buffer>>;
}

/** A skill with its files of guidance. Whatever else lies in its folder is left out. */
export function readSkill(folder: string, named: string): RunbookSkill {
  const place = runbookPath(folder, named);
  const files: Record<string, Buffer> = {};
  for (const entry of readdirSync(place, { recursive: true, withFileTypes: true })) {
    const file = join(entry.parentPath, entry.name);
    if (entry.isFile() && isGuidance(file)) {
      files[relative(place, file).split(sep).join('/')] = readFileSync(file);
    }
  }
  return { name: basename(place), files };
}
