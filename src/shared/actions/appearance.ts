/*
 * Turns choices about the look into requests and puts each choice into words. Most lines copy the
 * current appearance and replace a single field, while key-reminders and crew-grouping have small
 * requests of their own. Where an appearance field is missing, readValue mostly fills in the
 * default, so a reader sees the value in force. For a font or the language, null takes the stored
 * field out instead of storing null.
 */
import { z } from 'zod';
import { choosableLanguages } from '../i18n/language.ts';
import {
  CARD_SIZES,
  DEFAULT_APPEARANCE,
  DEFAULT_USAGE_UNIT,
  USAGE_UNITS,
  WINDOW_SIZES,
} from '../records/appearance.ts';
import { type ActionLine, actionLine } from './actionLine.ts';

/** Every line here writes the whole look and keeps the fields that aren't its own. */
const look = {
  area: 'appearance',
  tier: 'asked',
  change: 'amx:settings:appearance:set',
  current: 'amx:settings:appearance:get',
} as const;

/**
 * The order here is also the order in which settled lists changed fonts.
 */
const FONT_SLOTS = ['app', 'code', 'reading'] as const;
/**
 * Stands in for a slot without a stored font, both in words and when settled compares.
 */
const OWN_FONT = "Ambrovex's own";

/**
 * choosableLanguages runs once, while this object is built, so the accepted language tags are
 * fixed from then on.
 */
export const appearanceActions = {
  font: actionLine({
    ...look,
    line: "Chooses the font of the app, of code or of long texts, by its family name. A null font goes back to the app's own.",
    fields: ['fonts'],
    value: z.strictObject({ slot: z.enum(FONT_SLOTS), font: z.string().trim().min(1).max(200).nullable() }),
    // A null font removes its slot, and when no slot is left the whole fonts field goes, so no
    // empty object is stored. With A for app and B for code, null for code leaves only A for app;
    // null for app after that drops fonts. The other slots are carried over, because the request
    // replaces them all.
    toRequest({ slot, font }, current) {
      const { fonts, ...kept } = current;
      const { [slot]: _, ...others } = fonts ?? {};
      const chosen = font === null ? others : { ...others, [slot]: font };
      return [Object.keys(chosen).length === 0 ? kept : { ...kept, fonts: chosen }];
    },
    readValue: ({ fonts }) => fonts ?? {},
    done: ({ slot, font }) => `${slot} font ${font ?? OWN_FONT}`,
    // Each slot is compared after a missing font is replaced by OWN_FONT, so a slot that was unset
    // and stays unset is no change. Moving code from A to B gives "code font A → B".
    settled(from, to) {
      const changes = FONT_SLOTS.flatMap((slot) => {
        const [was, now] = [from.fonts?.[slot] ?? OWN_FONT, to.fonts?.[slot] ?? OWN_FONT];
        return was === now ? [] : [`${slot} font ${was} → ${now}`];
      });
      return changes.length === 0 ? 'kept the fonts' : changes.join(', ');
    },
  }),

  'window-size': actionLine({
    ...look,
    line: 'Sets the size of everything in the window, in percent.',
    fields: ['size'],
    value: z.strictObject({ size: z.literal(WINDOW_SIZES) }),
    toRequest: ({ size }, current) => [{ ...current, size }],
    readValue: ({ size }) => ({ size: size ?? DEFAULT_APPEARANCE.size }),
    done: ({ size }) => `window size ${size}%`,
  }),

  'window-wash': actionLine({
    ...look,
    line: "Sets how strongly the window's background is washed with colour, from 0 to 100 percent.",
    fields: ['washStrength'],
    value: z.strictObject({ strength: z.int().min(0).max(100) }),
    toRequest: ({ strength }, current) => [{ ...current, washStrength: strength }],
    // Only a missing strength takes the default; a stored 0 means no wash and is kept.
    readValue: ({ washStrength }) => ({ strength: washStrength ?? DEFAULT_APPEARANCE.washStrength }),
    done: ({ strength }) => `window wash ${strength}%`,
  }),

  'crew-model-names': actionLine({
    ...look,
    line: 'Shows or hides the names of the models that the crew works with.',
    fields: ['showCrewModelNames'],
    value: z.strictObject({ on: z.boolean() }),
    toRequest: ({ on }, current) => [{ ...current, showCrewModelNames: on }],
    readValue: ({ showCrewModelNames }) => ({
      on: showCrewModelNames ?? DEFAULT_APPEARANCE.showCrewModelNames,
    }),
    done: ({ on }) => `the crew's model names ${on ? 'shown' : 'hidden'}`,
  }),

  'card-size': actionLine({
    ...look,
    line: 'Sets the size that cards open at; "usual" leaves it to each card.',
    fields: ['cardSize'],
    value: z.strictObject({ size: z.enum(CARD_SIZES) }),
    toRequest: ({ size }, current) => [{ ...current, cardSize: size }],
    // A missing size and a stored "usual" read the same, so a reader can't tell whether one was
    // ever chosen.
    readValue: ({ cardSize }) => ({ size: cardSize ?? 'usual' }),
    done: ({ size }) => `card size ${size}`,
  }),

  'usage-unit': actionLine({
    ...look,
    line: 'Counts usage in tokens or in US dollars.',
    fields: ['usageUnit'],
    value: z.strictObject({ unit: z.enum(USAGE_UNITS) }),
    toRequest: ({ unit }, current) => [{ ...current, usageUnit: unit }],
    readValue: ({ usageUnit }) => ({ unit: usageUnit ?? DEFAULT_USAGE_UNIT }),
    done: ({ unit }) => `usage counted in ${unit === 'usd' ? 'US dollars' : 'tokens'}`,
  }),

  language: actionLine({
    ...look,
    line: "Sets the app's language by its tag. A null language follows the computer.",
    fields: ['language'],
    value: z.strictObject({ language: z.enum(choosableLanguages()).nullable() }),
    // The language field is taken out first and put back only for a real tag. With null it stays
    // out, and readValue then reports null again.
    toRequest({ language }, current) {
      const { language: _, ...kept } = current;
      return [language === null ? kept : { ...kept, language }];
    },
    readValue: ({ language }) => ({ language: language ?? null }),
    done: ({ language }) => `language ${language ?? 'default'}`,
  }),

  'key-reminders': actionLine({
    area: 'appearance',
    tier: 'asked',
    change: 'amx:settings:key-reminders:set',
    current: 'amx:settings:key-reminders:get',
    line: "Shows or hides the keys of commands that are pressed with the pointer, in this computer's window.",
    value: z.strictObject({ on: z.boolean() }),
    // This request takes the bare boolean and not the object around it, and it needs nothing of
    // the current state.
    toRequest: ({ on }) => [on],
    readValue: (current) => current,
    done: ({ on }) => `key reminders ${on ? 'on' : 'off'} on this computer`,
  }),

  'crew-grouping': actionLine({
    area: 'appearance',
    tier: 'asked',
    change: 'amx:settings:crew-grouping:set',
    current: 'amx:settings:crew-grouping:get',
    line: 'Groups the crew on the stage by project or by computer.',
    value: z.strictObject({ grouping: z.enum(['project', 'computer']) }),
    // The value already has the shape of the request and goes through whole. The appearance
    // request has a crewGrouping part too, which ACTION_FIELD_EXCEPTIONS excuses because this line
    // exists.
    toRequest: (value) => [value],
    readValue: (current) => current,
    done: ({ grouping }) => `Crew animation grouped by ${grouping}`,
  }),
} as const satisfies Readonly<Record<string, ActionLine>>;
