import { z } from 'zod';
import {
  panelButtonSchema,
  panelCommandSchema,
  panelSizeSchema,
} from '../../../../shared/panels/manifest.ts';
import { panelStatusSchema } from '../../../../shared/panels/snapshot.ts';
import { panelPlacementSchema } from '../../../../shared/records/layout.ts';
import type { PanelSource, PanelSummary } from './panelSource.ts';

/** How a card of one kind is dressed. */
const cardKindSchema = z.object({
  kind: z.string().min(1),
  chrome: z.string(),
  body: z.object({ streaming: z.enum(['plain', 'html']) }),
});

const sourceSchema = z.custom<PanelSource>(isSource);

function isSource(value: unknown): boolean {
  return typeof value === 'object' && value !== null && 'subscribe' in value && 'get' in value;
}

/** A panel as the rails draw it. */
const sidePanelSchema = z.object({
  id: z.string().min(1),
  title: z.string(),
  /** Where it asks to stand, and how far down in that slot. */
  placement: panelPlacementSchema,
  order: z.number(),
  size: panelSizeSchema.default('content'),
  /** It is drawn only while this holds something. */
  source: sourceSchema,
  /** What its folded header says; without one, what its page said last. */
  summary: z.custom<PanelSource<PanelSummary>>(isSource).optional(),
  /** Its own code says when it stands on its rail. */
  decides: z.boolean().default(false),
  /** It may move and pin tasks. */
  moves: z.boolean().default(false),
  /** A server module runs for it. */
  hasServer: z.boolean().default(false),
  /** The app's settings that it may ask to change. */
  changes: z.array(z.string()).default([]),
  /** Who made it; null for the app's own and the captain's. */
  attribution: z.string().nullable().default(null),
  /** Somebody works on it while this holds something. */
  running: sourceSchema.optional(),
  /** What its frame mounts, and what its documents are granted. */
  frame: z.object({
    /** "app" for one of the app's own. */
    source: z.string(),
    version: z.string(),
    draft: z.boolean().optional(),
    reads: z.array(z.string()),
    sql: z.array(z.string()).default([]),
  }),
  /** Why it has no page to draw. */
  fault: z.string().nullable().default(null),
  cardViews: z.array(z.string()).default([]),
  header: z.array(panelButtonSchema).default([]),
  commands: z.array(panelCommandSchema).default([]),
  /** What the window itself does for a header button or a command, by its name. The panel's page hears of all others. */
  acts: z.custom<Readonly<Record<string, () => void>>>((value) => typeof value === 'object').optional(),
  status: panelStatusSchema.default({}),
});

/** A section of Settings: a panel's frame under a tab of its own. */
const settingsSectionSchema = z.object({
  id: z.string().min(1),
  label: z.string(),
  frame: sidePanelSchema.shape.frame.optional(),
  /** Says, at once or later, whether the section is offered. */
  enabled: z.custom<() => boolean | Promise<boolean>>((value) => typeof value === 'function').optional(),
});

const pluginManifestSchema = z.object({
  id: z.string().min(1),
  name: z.string(),
  version: z.string(),
  contributes: z.object({
    cardKinds: z.array(cardKindSchema).default([]),
    settingsSections: z.array(settingsSectionSchema).default([]),
    sidePanels: z.array(sidePanelSchema).default([]),
  }),
  /** The named reads that the plugin's frames may hold. */
  capabilities: z.object({ reads: z.array(z.string()).default([]) }),
});

/** What the window registers of a plugin. The file in a panel's folder is `PersonalManifest`. */
export type PluginManifest = z.output<typeof pluginManifestSchema>;
export type SidePanel = z.output<typeof sidePanelSchema>;
export type SettingsSection = z.output<typeof settingsSectionSchema>;
export type CardKind = z.output<typeof cardKindSchema>;

/** Refuses a manifest whole when anything in it doesn't fit. */
export function parsePluginManifest(manifest: z.input<typeof pluginManifestSchema>): PluginManifest {
  return pluginManifestSchema.parse(manifest);
}
