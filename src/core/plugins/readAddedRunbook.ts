import { posix } from 'node:path';
import type { ReadManifest } from '../../shared/panels/manifest.ts';
import { PERSONAL_ENTRY_FILES } from '../../shared/panels/panelFiles.ts';
import type { RunbookManifest } from '../../shared/records/runbook.ts';
import { readRunbook } from '../runbooks/readRunbook.ts';
import { type FetchedFile, PluginSourceError } from './pluginSource.ts';
import { readManifest, refuseBrokenRules } from './readPanel.ts';

/** A runbook that somebody else made, as its files say. */
export interface FetchedRunbook {
  readonly manifest: RunbookManifest;
  readonly files: readonly FetchedFile[];
  /** The panels that it brings, but for those that are never shown. */
  readonly panels: readonly BroughtPanel[];
}

export interface BroughtPanel {
  readonly title: string;
  readonly manifest: ReadManifest;
}

export function holdsRunbook(files: readonly FetchedFile[]): boolean {
  return files.some(({ path }) => path === 'runbook.json');
}

/** Reads what was fetched into a folder as a runbook, or throws `PluginSourceError`. */
export function readAddedRunbook(folder: string, files: readonly FetchedFile[]): FetchedRunbook {
  const { manifest, error = 'It holds no runbook.' } = readRunbook(folder, '', 'installed');
  if (manifest === undefined) throw new PluginSourceError(error);
  return { manifest, files, panels: manifest.panels.flatMap((panel) => broughtPanel(panel, files)) };
}

/** It asks for as much as a panel that comes alone, and is held to the same rules. */
function broughtPanel(named: string, all: readonly FetchedFile[]): readonly BroughtPanel[] {
  const place = `${posix.join(named, '.')}/`;
  const files = all.flatMap(({ path, bytes }) =>
    path.startsWith(place) ? [{ path: path.slice(place.length), bytes }] : [],
  );
  // Code that would run in the app keeps a runbook's panel from being shown.
  if (files.some(({ path }) => path === PERSONAL_ENTRY_FILES.server)) return [];
  refuseBrokenRules(files);
  const manifest = readManifest(files);
  return [{ title: manifest.title ?? posix.basename(place), manifest }];
}
