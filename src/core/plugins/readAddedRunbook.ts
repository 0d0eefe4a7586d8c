import type { RunbookManifest } from '../../shared/records/runbook.ts';
import { readRunbook } from '../runbooks/readRunbook.ts';
import { type FetchedFile, PluginSourceError } from './pluginSource.ts';

/** A runbook that somebody else made, as its files say. */
export interface FetchedRunbook {
  readonly manifest: RunbookManifest;
  readonly files: readonly FetchedFile[];
}

export function holdsRunbook(files: readonly FetchedFile[]): boolean {
  return files.some(({ path }) => path === 'runbook.json');
}

/** Reads what was fetched into a folder as a runbook, or throws `PluginSourceError`. */
export function readAddedRunbook(folder: string, files: readonly FetchedFile[]): FetchedRunbook {
  const { manifest, error = 'It holds no runbook.' } = readRunbook(folder, '', 'installed');
  if (manifest === undefined) throw new PluginSourceError(error);
  return { manifest, files };
}
