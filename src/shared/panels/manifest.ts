import { z } from 'zod';
import { oneLine } from '../common/oneLine.ts';
import { panelPlacementSchema } from '../records/layout.ts';
import { panelNameSchema } from './panelId.ts';
import { PERSONAL_STORE_MAX_BYTES } from './panelStore.ts';

/** The version of what panels are written against. The server module of a panel written for another one isn't run. */
export const PANEL_API = 2;

export const PANEL_TITLE_MAX_CHARS = 80;
export const PANEL_CARD_VIEWS_MAX = 16;
const PANEL_BUTTONS_MAX = 4;
const PANEL_COMMANDS_MAX = 24;

const title = z.string().overwrite(oneLine).min(1).max(PANEL_TITLE_MAX_CHARS);
const names = z.array(z.string());

/** Whether a panel stands on its rail as long as it isn't hidden, or only while its own code says so. */
export const personalPresenceSchema = z.enum(['always', 'own']);
export type PersonalPresence = z.infer<typeof personalPresenceSchema>;

export const panelSizeSchema = z.enum(['content', 'fill']);
export type PanelSize = z.infer<typeof panelSizeSchema>;

/** The captain types or moves in the panel next: the keyboard goes there, which its page can't do by itself. */
const takesKeyboard = z.boolean().optional();

/** A button in a panel's header. Its page hears a press as an ask of that name. */
export const panelButtonSchema = z.object({
  name: panelNameSchema,
  title,
  /** The path of its icon on a square of 24 units, drawn as a line. */
  icon: z
    .string()
    .max(1_000)
    .regex(/^[MLHVCSQTAZmlhvcsqtaz0-9 ,.-]+$/),
  takesKeyboard,
});
export type PanelButton = z.infer<typeof panelButtonSchema>;

/** Something that the captain runs by its name in command search. The panel's page hears it as an ask of that name. */
export const panelCommandSchema = z.object({
  name: panelNameSchema,
  title,
  /** Other words that find it. */
  words: z.string().max(200).optional(),
  /** The key that it has while nothing else does, as a Mac writes it: "⌘⇧F". */
  suggestedKey: z.string().max(20).optional(),
  takesKeyboard,
});
export type PanelCommand = z.infer<typeof panelCommandSchema>;

/** What a panel uses of one integration, and why, in its maker's words. */
export const panelIntegrationSchema = z.object({
  actions: names.default([]),
  events: names.default([]),
  why: z.string().max(500).optional(),
});

/**
 * The `manifest.json` in the folder of a panel, the captain's own or one that somebody else made. Everything may be left
 * out; what it doesn't name, the panel doesn't get.
 */
export const personalManifestSchema = z.object({
  title: title.optional(),
  placement: panelPlacementSchema.default({ x: 'right', y: 'top' }),
  /** Its place in its slot: the lowest stands at the top. */
  order: z.number().default(100),
  size: panelSizeSchema.default('content'),
  presence: personalPresenceSchema.default('always'),
  /** The named reads that its page may hold. */
  reads: names.default([]),
  /** The views that its queries may reach. */
  sql: names.default([]),
  /** The app's settings that it may ask to change, by the names of their actions. */
  changes: names.default([]),
  /** It may move and pin tasks, each on the captain's press. */
  moves: z.boolean().default(false),
  /** The views of its own cards; each is a module of that name in the folder `cards`. */
  cards: z.array(panelNameSchema).max(PANEL_CARD_VIEWS_MAX).optional(),
  header: z.array(panelButtonSchema).max(PANEL_BUTTONS_MAX).optional(),
  commands: z.array(panelCommandSchema).max(PANEL_COMMANDS_MAX).optional(),
  integrations: z.record(z.string(), panelIntegrationSchema).default({}),
  /** The most that its store may hold. */
  storage: z.object({ kv: z.object({ maxBytes: z.int().min(0).max(PERSONAL_STORE_MAX_BYTES) }) }).optional(),
  /** The version of the panel API that its server module is written for. */
  api: z.int().optional(),
  /** For a panel that is given to others: its id, its own version and its maker. */
  id: z.string().optional(),
  version: z.string().max(40).optional(),
  by: title.optional(),
  /** The task that builds it. */
  origin: z.object({ taskId: z.string().optional() }).optional(),
});
/** As its author writes it. */
export type PersonalManifest = z.input<typeof personalManifestSchema>;
export type ReadManifest = z.output<typeof personalManifestSchema>;

/** What is left of a manifest when its cards, header buttons and commands are refused. */
export function withoutPanelCards({
  cards: _cards,
  header: _header,
  commands: _commands,
  ...others
}: ReadManifest): Omit<ReadManifest, 'cards' | 'header' | 'commands'> {
  return others;
}
