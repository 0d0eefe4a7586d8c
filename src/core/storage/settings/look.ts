import { isDeepStrictEqual } from 'node:util';
import { z } from 'zod';
import { type Appearance, appearanceSchema, DEFAULT_APPEARANCE } from '../../../shared/records/appearance.ts';
import type { AppDatabase } from '../appDatabase.ts';
import { parseJson } from '../columns.ts';
import { readRow, removeRow, writeRow } from './setting.ts';

const CORE_ROW = 'appearance';
const coreSchema = appearanceSchema.pick({
  theme: true,
  colorTheme: true,
  washStrength: true,
  size: true,
  showCrewModelNames: true,
});
type CoreLook = z.infer<typeof coreSchema>;

/** Set once the saved wash is an opacity, and once the opacity that was the default before became none. */
const WASH_IS_OPACITY = 'wash-opacity-v2';
const WASH_STARTS_AT_ZERO = 'wash-default-zero-v1';
const FORMER_DEFAULT_OPACITY = 20;

type LookField = Exclude<keyof Appearance, keyof CoreLook>;

interface FieldRow {
  readonly key: string;
  /** The field that the row's value is, or several, each by its name in the row's object. */
  readonly fields: readonly (readonly [field: LookField, member?: string])[];
  /** The value that needs no row. */
  readonly unsaid?: unknown;
  /** A look written without the field takes the saved value away; otherwise it stays. */
  readonly goesWhenAbsent?: true;
}

/**
 * The fields of the look that came after its first row, in rows of their own, so that an older app and a
 * newer one can share the data and neither writes over what the other added.
 */
const FIELD_ROWS: readonly FieldRow[] = [
  {
    key: 'ambient-music',
    fields: [
      ['ambientMusic', 'on'],
      ['ambientVolume', 'volume'],
    ],
  },
  { key: 'ambient-style', fields: [['ambientStyle']] },
  { key: 'ambient-away-plays', fields: [['ambientPlaysWhenAway']], unsaid: false },
  { key: 'ambient-paused', fields: [['ambientPaused']], unsaid: false },
  { key: 'ambient-own-styles', fields: [['ambientOwnStyles', 'styles']] },
  { key: 'own-color-themes', fields: [['ownColorThemes', 'themes']] },
  { key: 'crew-grouping', fields: [['crewGrouping']], unsaid: 'computer' },
  { key: 'card-size', fields: [['cardSize']] },
  { key: 'usage-unit', fields: [['usageUnit']] },
  { key: 'fonts', fields: [['fonts']], goesWhenAbsent: true },
  { key: 'language', fields: [['language']], goesWhenAbsent: true },
];

export function readLook(db: AppDatabase): Appearance {
  const fields = FIELD_ROWS.flatMap((row) => {
    const saved = savedIn(db, row);
    return saved === undefined ? [] : row.fields.map((place) => [place[0], valueAt(saved, place)] as const);
  });
  const readable = fields.filter(([field, value]) => appearanceSchema.shape[field].safeParse(value).success);
  return appearanceSchema.parse({ ...readCore(db), ...Object.fromEntries(readable) });
}

/** A field that the look leaves out keeps what was saved, but for the colour theme, the fonts and the language. */
export function writeLook(db: AppDatabase, look: Appearance): void {
  db.transaction(() => {
    const { colorTheme: _, ...kept } = readCore(db);
    writeRow(db, CORE_ROW, JSON.stringify({ ...kept, ...coreSchema.parse(look) }));
    writeRow(db, WASH_IS_OPACITY, 'true');
    writeRow(db, WASH_STARTS_AT_ZERO, 'true');
    for (const row of FIELD_ROWS) writeFields(db, row, look);
  });
}

/** A row whose fields stay as they are keeps its exact text. */
function writeFields(db: AppDatabase, row: FieldRow, look: Appearance): void {
  const given = row.fields.filter(([field]) => look[field] !== undefined);
  if (given.length === 0) {
    if (row.goesWhenAbsent) removeRow(db, row.key);
    return;
  }
  const saved = savedIn(db, row);
  if (given.every((place) => isDeepStrictEqual(valueAt(saved, place), look[place[0]]))) return;
  const [field, member] = given[0] ?? [];
  if (member !== undefined) {
    const members = given.map(([own, name]) => [name, look[own]]);
    writeRow(db, row.key, JSON.stringify({ ...membersOf(saved), ...Object.fromEntries(members) }));
  } else if (field !== undefined && look[field] !== row.unsaid) {
    writeRow(db, row.key, JSON.stringify(look[field]));
  } else removeRow(db, row.key);
}

function savedIn(db: AppDatabase, row: FieldRow): unknown {
  return parseJson(readRow(db, row.key) ?? '', z.unknown());
}

function valueAt(saved: unknown, [, member]: FieldRow['fields'][number]): unknown {
  return member === undefined ? saved : membersOf(saved)[member];
}

function membersOf(saved: unknown): Record<string, unknown> {
  return z.record(z.string(), z.unknown()).safeParse(saved).data ?? {};
}

/** The look's first row, its wash brought to today's meaning at the first read. */
function readCore(db: AppDatabase): CoreLook {
  const text = readRow(db, CORE_ROW);
  const saved = text === undefined ? undefined : parseJson(text, coreSchema);
  const core = { ...DEFAULT_APPEARANCE, ...saved };
  if ((text !== undefined && !saved) || readRow(db, WASH_STARTS_AT_ZERO)) return core;
  return db.transaction(() => {
    const opacity = readRow(db, WASH_IS_OPACITY) ? core.washStrength : shownOpacity(saved?.washStrength);
    const washStrength = opacity === FORMER_DEFAULT_OPACITY ? 0 : opacity;
    if (saved) writeRow(db, CORE_ROW, JSON.stringify({ ...saved, washStrength }));
    writeRow(db, WASH_IS_OPACITY, 'true');
    writeRow(db, WASH_STARTS_AT_ZERO, 'true');
    return { ...core, washStrength };
  });
}

/** The opacity that a strength of the former scale showed: 39% at 50, 20% at 100. */
function shownOpacity(strength: number | undefined): number {
  return strength === undefined ? 0 : Math.round(58 - 0.38 * strength);
}
