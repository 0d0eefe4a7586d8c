/*
 * Turns a person's own style into one that the composer can play, or tells in sentences why it
 * can't. The schema checks the shape; ownStyleFaults goes on to what depends on the starting
 * style, such as steps past the bar's end or too many notes a second, and builds the style with
 * styleFromOwn to judge it. styleOf leads from a chosen id to a style: it repeats both checks on
 * what was saved, and falls back to the default when either fails.
 */
import { z } from 'zod';
import { fieldNames } from '../common/fieldNames.ts';
import { AMBIENT_STYLES, isAmbientStyle } from '../looks/ambientStyles.ts';
import { DEFAULT_AMBIENT_STYLE, type SavedOwnAmbientStyle } from '../records/appearance.ts';
import { OWN_INSTRUMENTS } from './palette.ts';
import { type Part, partSchema } from './part.ts';
import { layersOf, PAD, type Style } from './style.ts';
import { layers } from './styleKit.ts';
import { SHIPPED_STYLE_FACTS, STYLES } from './styles.ts';

/**
 * limitedRecord reads this while ownStyleSchema is being built, as the module loads, so it must
 * stay above the schema.
 */
const MOST_VOICES = 8;
/** More would be noise, and more than a small computer can play. */
const MOST_NOTES_PER_SECOND = 20;
/** What an own voice has that says nothing of its loudness. */
const USUAL_LEVELS: readonly [number, number, number] = [0.5, 0.5, 0.5];

const share = z.number().min(0).max(1);
/**
 * One to 30 characters. "pad" fits too, so ownStyleFaults has to refuse it as a voice.
 */
const layerName = z.string().regex(/^[a-z][a-z0-9-]{0,29}$/, 'Use small letters, digits and hyphens.');

/**
 * The instrument picks the list that the preset is checked against, so "gong" under "mallet" is
 * refused.
 */
const soundSchema = z.discriminatedUnion('instrument', [
  z.strictObject({ instrument: z.literal('fm'), preset: z.enum(OWN_INSTRUMENTS.fm) }),
  z.strictObject({ instrument: z.literal('mallet'), preset: z.enum(OWN_INSTRUMENTS.mallet) }),
  z.strictObject({ instrument: z.literal('glass'), preset: z.enum(OWN_INSTRUMENTS.glass) }),
  z.strictObject({ instrument: z.literal('bass'), preset: z.enum(OWN_INSTRUMENTS.bass) }),
  z.strictObject({ instrument: z.literal('wood'), preset: z.enum(OWN_INSTRUMENTS.wood) }),
  z.strictObject({ instrument: z.literal('tick'), preset: z.enum(OWN_INSTRUMENTS.tick) }),
]);

const voiceSchema = z.strictObject({
  sound: soundSchema,
  part: partSchema,
  pan: z.number().min(-1).max(1).optional(),
  room: share.optional().describe('How much of it echoes.'),
});

/** A style of the person's own, as the steerwright writes it from their words. */
export const ownStyleSchema = z.strictObject({
  name: z.string().trim().min(1).max(60),
  from: z
    .enum(fieldNames(AMBIENT_STYLES))
    .describe(`What it starts from, and keeps wherever it says nothing else: ${startsInWords()}.`),
  bpm: z.number().min(30).max(140).optional(),
  voices: limitedRecord(voiceSchema)
    .optional()
    .describe('Further voices. One with the name of a voice that it starts from takes its place.'),
  levels: limitedRecord(z.tuple([share, share, share]))
    .optional()
    .describe(
      `How loud a voice or "${PAD}" is beside the others with an idle, a working and a busy crew; 0 is silent.`,
    ),
  pad: z
    .strictObject({
      preset: z.enum(OWN_INSTRUMENTS.fm),
      anchors: z
        .array(z.int().min(36).max(84))
        .min(1)
        .max(4)
        .describe('The MIDI notes that its notes stay near.'),
    })
    .optional()
    .describe('The long chords underneath.'),
  rain: share.optional(),
  wind: share.optional(),
});
export type OwnStyle = z.infer<typeof ownStyleSchema>;
export type SavedOwnStyle = OwnStyle & { readonly id: string };

/** What keeps a style from being played, in sentences; none where it is sound. Nothing that passes can hang a window. */
export function ownStyleFaults(style: unknown): readonly string[] {
  const { data: own, error } = ownStyleSchema.safeParse(withoutId(style));
  // The further checks need parsed data, so faults of shape are told alone.
  if (!own) {
    return error.issues.map(({ path, message }) => (path.length ? `${path.join('.')}: ${message}` : message));
  }
  const { beats, grid } = SHIPPED_STYLE_FACTS[own.from];
  const made = styleFromOwn(own);
  const known = layersOf(made);
  const seconds = (beats * 60) / made.bpm;
  // Counts the voices kept from the starting style as well, and those whose levels are silent. At
  // 140 bpm a bar of 4 beats lasts 240 / 140 = 1.71 seconds, so 40 notes make 23.3 a second, told
  // as 24.
  const notes = Object.values(made.voices).reduce((sum, { part }) => sum + mostNotes(part, beats), 0);
  return [
    ...Object.keys(own.levels ?? {})
      .filter((name) => !known.includes(name))
      .map((name) => `levels.${name}: There is no such voice. There are: ${known.join(', ')}.`),
    ...Object.entries(own.voices ?? {}).flatMap(([name, { part }]) => [
      ...(name === PAD ? [`voices.${PAD}: The pad stands by itself, under "pad".`] : []),
      ...('high' in part && part.high < part.low + 7
        ? [`voices.${name}: Its highest note is too close to its lowest.`]
        : []),
      ...(lastStep(part) >= beats * grid
        ? [`voices.${name}: A bar of ${own.from} has ${beats * grid} steps, counted from 0.`]
        : []),
    ]),
    ...(notes / seconds > MOST_NOTES_PER_SECOND
      ? [`It plays up to ${Math.ceil(notes / seconds)} notes a second; ${MOST_NOTES_PER_SECOND} is the most.`]
      : []),
  ];
}

/** The style that a person's own one plays. */
export function styleFromOwn(own: OwnStyle): Style {
  const start = STYLES[own.from];
  const { voices = {}, levels = {}, pad, bpm = start.bpm, rain = start.rain, wind = start.wind } = own;
  const all = { ...start.voices, ...voices };
  const rows = layersOf({ voices: all }).map((layer) => {
    const [idle, working, busy] = start.levels.map((level) => level.layers[layer] ?? 0);
    // A voice that takes another's place gets the usual levels, not those of the one it replaces.
    // A name in levels that matches no layer is passed over here; ownStyleFaults reports it.
    const usual = layer in voices ? USUAL_LEVELS : ([idle ?? 0, working ?? 0, busy ?? 0] as const);
    return [layer, levels[layer] ?? usual] as const;
  });
  // The reading belongs to the starting pad's number of notes. Going from four anchors to two adds
  // 10 * log10(2 / 4), about -3 dB, so -17.5 would become -20.5. Readings of replaced voices are
  // dropped below, as they were taken of another sound.
  const padLoudness = start.loudness[PAD];
  return {
    ...start,
    bpm,
    voices: all,
    levels: layers(Object.fromEntries(rows)),
    pad: pad ?? start.pad,
    loudness: {
      ...Object.fromEntries(Object.entries(start.loudness).filter(([layer]) => !(layer in voices))),
      ...(padLoudness !== undefined && {
        [PAD]: padLoudness + 10 * Math.log10((pad ?? start.pad).anchors.length / start.pad.anchors.length),
      }),
    },
    rain,
    wind,
  };
}

/** Whether a style brings voices whose loudness nobody has measured yet. */
export function ownNeedsBalance({ voices = {} }: Pick<OwnStyle, 'voices'>): boolean {
  return Object.keys(voices).length > 0;
}

/** A style as it is to be played. */
export interface ChosenStyle {
  /** Names all that the style is made of: an own style that was changed has another name. */
  readonly name: string;
  /**
   * For a shipped style this is the very object in STYLES, so it must not be changed in place.
   */
  readonly style: Style;
  /** Whether it has layers that nobody measured. */
  readonly needsBalance: boolean;
}

/**
 * The style that a choice plays. One that this build doesn't know, or that is at fault, stays chosen and gives way to the
 * usual one meanwhile.
 */
export function styleOf(
  id: string = DEFAULT_AMBIENT_STYLE,
  ownStyles: readonly SavedOwnAmbientStyle[] = [],
): ChosenStyle {
  if (isAmbientStyle(id)) return { name: id, style: STYLES[id], needsBalance: false };
  const saved = ownStyles.find((style) => style.id === id);
  const { data: own } = ownStyleSchema.safeParse(withoutId(saved));
  // An id that no record has ends here too, because undefined fails the schema. styleOf() takes
  // the default id, a shipped one, so it goes no deeper.
  if (!own || ownStyleFaults(own).length > 0) return styleOf();
  return { name: JSON.stringify(saved), style: styleFromOwn(own), needsBalance: ownNeedsBalance(own) };
}

/**
 * A strict object would refuse the id as an unknown key. What isn't an object is handed on as it
 * came, for the schema to refuse.
 */
function withoutId(style: unknown): unknown {
  if (typeof style !== 'object' || style === null) return style;
  const { id: _, ...own } = style as Readonly<Record<string, unknown>>;
  return own;
}

/**
 * Each record holds up to 16 entries; a seventeenth is refused.
 */
function limitedRecord<Value extends z.ZodType>(value: Value) {
  return z
    .record(layerName, value)
    .refine((record) => Object.keys(record).length <= 2 * MOST_VOICES, `At most ${2 * MOST_VOICES}.`);
}

/**
 * Steps named twice in a melody count once: [0, 2, 2, 4] gives 3. A kind without a list of its own
 * counts as one note a beat.
 */
function mostNotes(part: Part, beats: number): number {
  if (part.kind === 'figure') return part.notes.length;
  if (part.kind === 'melody') return new Set(part.steps).size;
  return part.kind === 'beat' ? part.hits.length : beats;
}

/**
 * A kind without listed steps gives 0, which lies within the bar. An empty list would give
 * -Infinity, which passes the check as well.
 */
function lastStep(part: Part): number {
  if (part.kind === 'figure') return Math.max(...part.notes.map(({ at }) => at));
  if (part.kind === 'melody') return Math.max(...part.steps);
  return part.kind === 'beat' ? Math.max(...part.hits.map(({ at }) => at)) : 0;
}

function startsInWords(): string {
  return fieldNames(SHIPPED_STYLE_FACTS)
    .map((id) => {
      const { beats, grid, voices } = SHIPPED_STYLE_FACTS[id];
      return `${id} (${beats} beats of ${grid} steps; ${voices.join(', ')})`;
    })
    .join('; ');
}
