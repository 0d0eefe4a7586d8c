import { readFileSync } from 'node:fs';
import { join } from 'node:path';

/** Where a working copy keeps its skills; the first folder that holds a name wins. */
export const PROJECT_SKILL_ROOTS = ['.claude/skills', '.agents/skills'] as const;

/** The one file of a working copy that speaks to every agent. */
const PROJECT_INSTRUCTIONS = 'AGENTS.md';

export interface ProjectInstructions {
  readonly path: string;
  readonly content: string;
}

/** What a working copy tells every agent that works in it; nothing where there is no such file, and where it can't be read. */
export function projectInstructions(cwd: string): ProjectInstructions | undefined {
  const path = join(cwd, PROJECT_INSTRUCTIONS);
  try {
    return { path, content: readFileSync(path, 'utf8') };
  } catch {
    return undefined;
  }
}
