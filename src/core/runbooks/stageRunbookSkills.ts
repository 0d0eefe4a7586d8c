import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { pathSegment } from '../common/pathSegment.ts';
import type { RunbookSkill } from './readRunbook.ts';

/**
 * Has exactly these skills in a folder, each in one of its own, and answers those. What is there already stays as it is,
 * since its reader may have it open.
 */
export function stageRunbookSkills(skills: readonly RunbookSkill[], into: string): readonly string[] {
  const folders = skills.map(({ name }) => join(into, pathSegment(name)));
  const wanted = new Map(
    skills.flatMap(({ files }, index) =>
      Object.entries(files).map(([path, content]) => [join(folders[index] ?? into, path), content] as const),
    ),
  );
  for (const file of filesIn(into)) if (!wanted.has(file)) rmSync(file);
  for (const [file, content] of wanted) {
    if (contentOf(file)?.equals(content)) continue;
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
    writeFileSync(file, content, { mode: 0o600 });
  }
  return folders;
}

function filesIn(folder: string): readonly string[] {
  try {
    return readdirSync(folder, { recursive: true, withFileTypes: true })
      .filter((entry) => !entry.isDirectory())
      .map((entry) => join(entry.parentPath, entry.name));
  } catch {
    return [];
  }
}

function contentOf(file: string): Buffer | undefined {
  try {
    return readFileSync(file);
  } catch {
    return undefined;
  }
}
