import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { errorWords } from '../../../shared/common/errorWords.ts';
import {
  PANEL_API,
  personalManifestSchema,
  type ReadManifest,
  withoutPanelCards,
} from '../../../shared/panels/manifest.ts';
import { PERSONAL_ENTRY_FILES, type PersonalModuleKind } from '../../../shared/panels/panelFiles.ts';
import { type PersonalExtensionView, personalExtensionViewSchema } from '../../../shared/panels/snapshot.ts';
import { unlessMissing } from '../../common/unlessMissing.ts';
import { exists } from '../../workspace/worktreeFolder.ts';
import { compilePersonalModule } from '../compiler/compilePersonalModule.ts';
import { PANEL_MANIFEST } from '../workspace/panelSources.ts';

/** Where a panel lies that isn't the app's own. */
export interface PanelPlace {
  readonly id: string;
  readonly dir: string;
  readonly source: PersonalExtensionView['source'];
  /** Its maker's name; null for the captain's own. */
  readonly by: string | null;
  /** The runbook that brings it. */
  readonly runbook?: string | undefined;
}

const compiledSchema = z.object({
  hash: z.string(),
  outputDir: z.string(),
  entryPath: z.string(),
  cardViews: z.array(z.string()),
});

/** A panel as it was made of its sources: whole, or with what is wrong with it. */
export const builtPanelSchema = z.object({
  ...personalExtensionViewSchema.pick({
    ...{ id: true, source: true, runbook: true, by: true, error: true },
  }).shape,
  manifest: personalManifestSchema,
  panel: compiledSchema.nullable(),
  server: compiledSchema.nullable(),
  /** The panel API that its server module is written for, where that isn't the one of now. */
  olderApi: z.int().optional(),
});
export type BuiltPanel = z.infer<typeof builtPanelSchema>;

export interface PanelBuilds {
  readonly cacheRoot: string;
  /** The version of the app. */
  readonly builtFor: string;
}

/** Why a panel of a runbook isn't shown that brings code to run in the app. */
const RUNBOOK_SERVER = `it ships server code (${PERSONAL_ENTRY_FILES.server}), and a panel inside a runbook may not run code of its own in the app.`;

type Stage = NonNullable<PersonalExtensionView['error']>['stage'];

/** Makes a panel of its sources. Whatever is wrong with them stands in what is answered. */
export async function buildPanel(place: PanelPlace, builds: PanelBuilds): Promise<BuiltPanel> {
  const { dir, ...about } = place;
  const { manifest, error } = await readManifest(place);
  if (manifest === undefined) {
    return { ...about, manifest: personalManifestSchema.parse({}), panel: null, server: null, error };
  }
  const has = (kind: PersonalModuleKind) => exists(join(dir, PERSONAL_ENTRY_FILES[kind]));
  const [hasPage, hasServer] = await Promise.all([has('panel'), has('server')]);
  if (hasServer && place.runbook !== undefined) {
    return { ...about, manifest, panel: null, server: null, error: failed('server', RUNBOOK_SERVER).error };
  }
  const isOlder = hasServer && manifest.api !== PANEL_API;
  const [page, server] = await Promise.all([
    hasPage
      ? compiled(place, 'panel', builds)
      : failed('panel', `${place.id}/ has no ${PERSONAL_ENTRY_FILES.panel}`),
    hasServer && !isOlder ? compiled(place, 'server', builds) : { module: null, error: null },
  ]);
  const older = isOlder ? failed('server', olderWords(place.id)) : undefined;
  return {
    ...about,
    manifest,
    panel: page.module,
    server: server.module,
    error: page.error ?? server.error ?? error ?? older?.error ?? null,
    ...(isOlder && { olderApi: manifest.api ?? 1 }),
  };
}

/** A mistake in its cards, header buttons or commands costs a panel these alone. */
async function readManifest({
  id,
  dir,
}: PanelPlace): Promise<Pick<BuiltPanel, 'error'> & { readonly manifest?: ReadManifest | undefined }> {
  const file = `${id}/${PANEL_MANIFEST}`;
  let text: string | undefined;
  try {
    text = await unlessMissing(readFile(join(dir, PANEL_MANIFEST), 'utf8'));
  } catch (error) {
    return { error: failed('manifest', `${file} can't be read: ${errorWords(error)}`).error };
  }
  let value: unknown = {};
  try {
    if (text !== undefined) value = JSON.parse(text);
  } catch (error) {
    return { error: failed('manifest', `${file} is not JSON: ${errorWords(error)}`).error };
  }
  const whole = personalManifestSchema.safeParse(value);
  if (whole.success) return { manifest: whole.data, error: null };
  const words = `${file} does not say what a manifest says:\n${z.prettifyError(whole.error)}`;
  const isObject = whole.error.issues.every(({ path }) => path.length > 0);
  const rest = isObject ? personalManifestSchema.safeParse(withoutPanelCards(Object(value))).data : undefined;
  return { manifest: rest, error: failed('manifest', words).error };
}

async function compiled(
  { id, dir }: PanelPlace,
  kind: PersonalModuleKind,
  builds: PanelBuilds,
): Promise<Pick<BuiltPanel, 'error'> & { readonly module: BuiltPanel['panel'] }> {
  try {
    const module = await compilePersonalModule({ extensionId: id, extensionDir: dir, kind, ...builds });
    return { module: { ...module, cardViews: [...module.cardViews] }, error: null };
  } catch (error) {
    return failed(kind, errorWords(error));
  }
}

function failed(stage: Stage, message: string) {
  return { module: null, error: { stage, message } };
}

function olderWords(id: string): string {
  const { server } = PERSONAL_ENTRY_FILES;
  return `${id}/${server} is not run: it is written for an earlier panel API. Once it follows this one, set "api": ${PANEL_API} in ${PANEL_MANIFEST}.`;
}
