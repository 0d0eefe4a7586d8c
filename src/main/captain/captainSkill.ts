/*
 * Writes the skill file for the captain's command, or compares the one on disk with the current
 * text. The same constant is both what gets written and the measure of what is current, so
 * changing it makes copies written earlier stale until they are written again. Failures to write
 * or to match come back as printed errors with exit code 1.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { type Printed, printAnswer, printError } from '../../axi/commandLine.ts';
import { errorWords } from '../../shared/common/errorWords.ts';
import { CAPTAIN_COMMAND } from '../../shared/records/through.ts';

/** All that an agent of the captain's needs to be told: the command's own help says the rest, and is never out of date. */
export const SKILL_TEXT = `---
name: ${CAPTAIN_COMMAND}
description: Reads and moves the user's tasks in Ambrovex, speaks with its steerwright for them, and leaves notes there. Use it when the user mentions Ambrovex, its tasks, its crew or its steerwright.
---

The user runs Ambrovex, an app in which a crew of coding agents works for them. \`${CAPTAIN_COMMAND}\` reaches it from any terminal, in the user's name.

1. \`${CAPTAIN_COMMAND} --help\` lists what it can do.
2. \`${CAPTAIN_COMMAND} allowance\` says what the user lets it do now.

It prints TOON, and JSON with \`--json\`. It ends with 0 when it answered, 1 when it was refused or failed, and 2 when it was used in a way that can't work.

What it sends counts as the user's own words. Send only what they asked you to send.
`;

/**
 * A folder passed in replaces only the skills folder: `/x` gives `/x/<command>/SKILL.md`.
 */
export function skillFile(skills = join(homedir(), '.claude', 'skills')): string {
  return join(skills, CAPTAIN_COMMAND, 'SKILL.md');
}

export function writeSkill(path: string, json = false): Printed {
  try {
    mkdirSync(dirname(path), { recursive: true });
    // Replaces whatever stood at the path, edits by hand included.
    writeFileSync(path, SKILL_TEXT);
  } catch (error) {
    return printError(`The skill can't be written: ${errorWords(error)}`, 'FAILED', 1, json);
  }
  return printAnswer({ data: { skill: path, state: 'current' } }, json);
}

/** Reads the file alone. */
export function checkSkill(path: string, json = false): Printed {
  const saved = textOf(path);
  // The whole text must match, so a single changed character or line ending counts as stale.
  if (saved === SKILL_TEXT) return printAnswer({ data: { skill: path, state: 'current' } }, json);
  const matter = saved === undefined ? 'is missing' : 'is stale';
  return printError(`${path} ${matter}. \`${CAPTAIN_COMMAND} setup skill\` writes it.`, 'STALE', 1, json);
}

function textOf(path: string): string | undefined {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    // Whatever stops the read, a missing file or a refused permission, ends here, and checkSkill
    // then reports the file as missing.
    return undefined;
  }
}
