/*
 * Turns the files of a fetched folder into a panel's id, title, maker and manifest, or refuses
 * them with a `PluginSourceError` whose message the installer passes on. `readPanel` looks for the
 * entry file, reads the manifest, settles the id and lints last. Reading the manifest and linting
 * are exported too, since the panels a runbook brings go through both without needing an id.
 */
import { basename } from 'node:path';
import { z } from 'zod';
import { personalManifestSchema, type ReadManifest } from '../../shared/panels/manifest.ts';
import { PERSONAL_ENTRY_FILES } from '../../shared/panels/panelFiles.ts';
import { PERSONAL_ID_PATTERN } from '../../shared/panels/panelId.ts';
import { formatPanelLint, lintPanelSources } from '../personal/lint/lintPanelSources.ts';
import { type FetchedFile, type PluginPlace, PluginSourceError } from './pluginSource.ts';

/** A panel that somebody else made, as its files say. */
export interface FetchedPanel {
  readonly id: string;
  readonly title: string;
  /** Its maker's name. */
  readonly name: string;
  readonly manifest: ReadManifest;
  readonly files: readonly FetchedFile[];
}

/**
 * Picks TypeScript and CSS files at any depth, but `manifest.json` only at the top.
 */
const LINTED = /\.(?:tsx?|css)$|^manifest\.json$/;

/** Reads what was fetched as a panel, or throws `PluginSourceError`. Only an id that can name a folder passes. */
export function readPanel(files: readonly FetchedFile[], { source, spec }: PluginPlace): FetchedPanel {
  if (!files.some(({ path }) => path === PERSONAL_ENTRY_FILES.panel)) {
    throw new PluginSourceError(
      `It holds neither a panel nor a runbook: a panel's folder has a ${PERSONAL_ENTRY_FILES.panel}, a runbook's a runbook.json.`,
    );
  }
  const manifest = readManifest(files);
  const place = basename(spec).replace(/\.git$/, '');
  // Without an id in the manifest, `~/My Clock.git` becomes `My Clock` and then `my-clock`.
  const id = manifest.id ?? place.toLowerCase().replaceAll(/[^a-z0-9]+/g, '-');
  // Tested wherever the id came from, as the installer joins it into folder paths that it deletes
  // and renames.
  if (!PERSONAL_ID_PATTERN.test(id)) {
    throw new PluginSourceError(
      `Its id "${id}" can't be used: an id has small letters, digits and dashes, and is none of the app's own.`,
    );
  }
  refuseBrokenRules(files);
  return {
    id,
    title: manifest.title ?? id,
    name: manifest.by ?? (source === 'npm' ? spec : place),
    manifest,
    files,
  };
}

/** What a panel asks for. */
export function readManifest(files: readonly FetchedFile[]): ReadManifest {
  const file = files.find(({ path }) => path === 'manifest.json');
  try {
    // A missing manifest is read as an empty one, so the schema still decides what that gives.
    const text = file === undefined ? '{}' : Buffer.from(file.bytes).toString('utf8');
    return personalManifestSchema.parse(JSON.parse(text));
  } catch (error) {
    const words = error instanceof z.ZodError ? z.prettifyError(error) : String(error);
    throw new PluginSourceError(`Its manifest.json can't be read: ${words}`);
  }
}

export function refuseBrokenRules(files: readonly FetchedFile[]): void {
  const sources = files
    .filter(({ path }) => LINTED.test(path))
    .map(({ path, bytes }) => ({ path, text: Buffer.from(bytes).toString('utf8') }));
  // Findings of another severity are dropped here and stop nothing.
  const refused = lintPanelSources(sources).filter(({ severity }) => severity === 'refuse');
  if (refused.length === 0) return;
  throw new PluginSourceError(
    `It does what no panel may:\n${formatPanelLint(refused.slice(0, REFUSALS_TOLD))}`,
  );
}

/**
 * Of 14 refusals, the first 10 are told.
 */
const REFUSALS_TOLD = 10;
