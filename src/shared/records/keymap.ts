import { z } from 'zod';
import { jsonIn } from '../common/jsonIn.ts';

export const PRESET_IDS = ['vim', 'emacs', 'legacy'] as const;
export type PresetId = (typeof PRESET_IDS)[number];

const held = z.boolean().optional();

export const keyChordSchema = z.object({
  /** A lower-case letter, one typed character, or a named key such as "F6" or "ArrowUp". */
  key: z.string().min(1).max(32),
  meta: held,
  ctrl: held,
  alt: held,
  shift: held,
});
export type KeyChord = z.infer<typeof keyChordSchema>;

export const keyBindingSchema = keyChordSchema.extend({
  /** The second key of a two-key shortcut. */
  second: keyChordSchema.optional(),
  /** Works only while the focus is in nothing that takes typed text. */
  when: z.literal('not-typing').optional(),
});
export type KeyBinding = z.infer<typeof keyBindingSchema>;

const keysByCommand = z.record(z.string(), z.array(keyBindingSchema));

/** The person's keys: a preset, and for each command they changed its keys; an empty list leaves it without. */
export const savedKeymapSchema = z.object({
  version: z.literal(2),
  preset: z.enum(PRESET_IDS),
  keys: keysByCommand,
  /** The first key of the preset's two-key shortcuts, where the person set it. */
  prefix: keyChordSchema.optional(),
});
export type SavedKeymap = z.infer<typeof savedKeymapSchema>;

/** A keymap from before there were presets. */
const firstKeymapSchema = z.object({ version: z.literal(1), keys: keysByCommand });

export const savedKeymapReadSchema = z.object({
  saved: savedKeymapSchema,
  /** The saved row is no keymap this build knows; it stays as it is until the person saves again. */
  unreadable: z.boolean(),
});
export type SavedKeymapRead = z.infer<typeof savedKeymapReadSchema>;

export function presetKeymap(preset: PresetId): SavedKeymap {
  return { version: 2, preset, keys: {} };
}

/** What is read where the person's keys cannot be. */
export const DEFAULT_SAVED_KEYMAP: SavedKeymap = presetKeymap('legacy');

/** The keymap in a saved row's text, whatever the row holds. */
export function readSavedKeymap(row: string): SavedKeymapRead {
  const value = jsonIn(row);
  const saved = savedKeymapSchema.safeParse(value);
  if (saved.success) return { saved: saved.data, unreadable: false };
  const first = firstKeymapSchema.safeParse(value);
  if (first.success) return { saved: { ...DEFAULT_SAVED_KEYMAP, keys: first.data.keys }, unreadable: false };
  return { saved: DEFAULT_SAVED_KEYMAP, unreadable: true };
}
