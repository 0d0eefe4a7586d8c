import { join } from 'node:path';
import { excerpt } from '../../shared/common/cutText.ts';
import { readNamedFile } from '../common/namedFile.ts';

/** The one file of a working copy that speaks to every agent. */
const PROJECT_INSTRUCTIONS = 'AGENTS.md';
/** The most characters that agents are given of one file of instructions. */
export const INSTRUCTIONS_LIMIT = 40_000;
const BYTES_A_CHARACTER = 3;

export interface ProjectInstructions {
  readonly path: string;
  readonly content: string;
}

/** What a working copy tells every agent that works in it; nothing where it holds no such file that can be read. */
export function projectInstructions(cwd: string): ProjectInstructions | undefined {
  const path = join(cwd, PROJECT_INSTRUCTIONS);
  try {
    const limitBytes = (INSTRUCTIONS_LIMIT + 1) * BYTES_A_CHARACTER;
    const { data } = readNamedFile(path, { limitBytes, within: cwd });
    return { path, content: excerpt(data.toString('utf8'), INSTRUCTIONS_LIMIT) };
  } catch {
    return undefined;
  }
}
