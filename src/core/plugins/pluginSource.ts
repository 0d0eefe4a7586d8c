import { homedir } from 'node:os';
import { resolve } from 'node:path';
import { withoutSignIns } from '../git/gitProcess.ts';

/** Where something to add comes from: a folder, a git repository or a package of the npm registry. */
export const PLUGIN_SOURCES = ['path', 'git', 'npm'] as const;
export type PluginSource = (typeof PLUGIN_SOURCES)[number];

export interface PluginPlace {
  readonly source: PluginSource;
  /** The place in the captain's words. */
  readonly spec: string;
}

/** One file of what was fetched, by its path with "/" between its parts. */
export interface FetchedFile {
  readonly path: string;
  readonly bytes: Uint8Array;
}

export const PLUGIN_FILE_CAP = 200;
export const PLUGIN_BYTES_CAP = 2 * 1024 * 1024;

/** Why nothing was added, in a sentence for the captain. */
export class PluginSourceError extends Error {
  override readonly name = 'PluginSourceError';
}

export function tooBig(): PluginSourceError {
  return new PluginSourceError(
    `It is too big for a panel: at most ${PLUGIN_FILE_CAP} files and ${PLUGIN_BYTES_CAP / 1024 / 1024} MB.`,
  );
}

/** Whether two places are the same one, so that what comes from either may take the place of the other's. */
export function isSamePlace(one: PluginPlace, other: PluginPlace): boolean {
  return one.source === other.source && SAME[one.source](one.spec) === SAME[other.source](other.spec);
}

/** What stays the same over the versions of what a place has. */
const SAME: Readonly<Record<PluginSource, (spec: string) => string>> = {
  path: (spec) => resolve(fromHome(spec)),
  git: (spec) => withoutSignIns(spec).replace(/(?:\.git)?\/*$/, ''),
  npm: (spec) => spec.replace(/(?<=.)@.*$/, ''),
};

/** A path as the captain writes it, with their home folder in place of "~". */
export function fromHome(path: string): string {
  return path.replace(/^~(?=$|[/\\])/, homedir());
}
