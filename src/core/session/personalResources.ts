import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { excerpt } from '../../shared/common/cutText.ts';
import { INSTRUCTIONS_LIMIT } from './workingCopy.ts';

/** What the person keeps in their home folder for every agent that they work with. */
export interface PersonalResources {
  readonly instructions: readonly { readonly path: string; readonly text: string }[];
  /** Each with its own folder. Of one name the first counts. */
  readonly skills: readonly { readonly name: string; readonly dir: string }[];
}

const INSTRUCTION_FILES = ['AGENTS.md', 'CLAUDE.md', '.agents/AGENTS.md', '.claude/CLAUDE.md'] as const;
const SKILL_ROOTS = ['.agents/skills', '.claude/skills'] as const;
/** The setup of the app's own command-line tool writes it, for agents that aren't the app's. */
const TOOLS_OWN_SKILL = 'ambrovex-axi';

/** Says how much the person's own resources count. */
export const PERSONAL_RESOURCE_RULES =
  "The user lets you use what they keep for all their agents. It tells you their habits: what they ask of this task, what the project says and these instructions all count for more. What it says of other agents' tools and of other places to work is not for you.";

export function personalResources(home: string): PersonalResources {
  const texts = new Set<string>();
  const instructions = INSTRUCTION_FILES.flatMap((name) => {
    const path = join(home, name);
    const text = readText(path);
    // The one file is often a link to the other.
    if (text === '' || texts.has(text)) return [];
    texts.add(text);
    return { path, text };
  });
  const skills = SKILL_ROOTS.flatMap((root) => skillsIn(join(home, root)));
  return {
    instructions,
    skills: skills.filter(({ name }, at) => skills.findIndex((first) => first.name === name) === at),
  };
}

/** The person's instructions as a crewmate reads them; empty when there are none. */
export function personalInstructionsText({ instructions }: PersonalResources): string {
  return instructions
    .map(({ path, text }) => `From ${path}:\n${excerpt(text, INSTRUCTIONS_LIMIT)}`)
    .join('\n\n');
}

/** What a runtime that can't run the person's plugins tells of them. */
export function personalPluginsText(
  plugins: readonly { readonly name: string; readonly dir: string }[],
): string {
  if (plugins.length === 0) return '';
  return [
    'They also use these plugins of another agent. None of them runs here, but you can read what one knows:',
    ...plugins.map(({ name, dir }) => `- ${name}: ${dir}`),
  ].join('\n');
}

function skillsIn(root: string): PersonalResources['skills'] {
  try {
    return readdirSync(root)
      .toSorted()
      .map((name) => ({ name, dir: join(root, name) }))
      .filter(({ name, dir }) => name !== TOOLS_OWN_SKILL && existsSync(join(dir, 'SKILL.md')));
  } catch {
    return [];
  }
}

/** Nothing where there is no such file, and where it can't be read. */
function readText(path: string): string {
  try {
    return readFileSync(path, 'utf8').trim();
  } catch {
    return '';
  }
}
