import { isCatalogLanguage, languageFormatTag, SOURCE_LANGUAGE } from './catalogLanguages.ts';
import { currentLanguage } from './currentLanguage.ts';

/** The parts of a time or date to show; times are always those of this computer's time zone. */
export type TimeParts = Omit<Intl.DateTimeFormatOptions, 'timeZone' | 'timeZoneName' | 'timeStyle'> & {
  readonly timeStyle?: 'short' | 'medium';
};

const TIME_OF_DAY: TimeParts = { hour: 'numeric', minute: '2-digit' };
const DATE_AND_TIME: TimeParts = { dateStyle: 'medium', timeStyle: 'short' };
const MINUTE_MS = 60_000;

let ownLocale: string | undefined;

// Making a formatter costs a hundred times what using it does.
const numberFormats = new Map<string, Intl.NumberFormat>();
const pluralRules = new Map<string, Intl.PluralRules>();
const listFormats = new Map<string, Intl.ListFormat>();
const timeFormats = new Map<string, Intl.DateTimeFormat>();

/** The computer's own locale, whose forms dates and times in English take; one that can't be read counts as none. */
export function setComputerLocale(locale: string | null): void {
  ownLocale = locale !== null && isLocale(locale) ? locale : undefined;
}

export function computerLocale(): string | undefined {
  return ownLocale;
}

export function formatNumber(value: number): string {
  const locale = languageFormatTag(currentLanguage());
  return kept(numberFormats, locale, () => new Intl.NumberFormat(locale)).format(value);
}

/** An amount of US dollars, such as "$15.41"; a short one leaves out cents that are none. */
export function formatDollars(value: number, form: 'exact' | 'short' = 'exact'): string {
  const locale = languageFormatTag(currentLanguage());
  const trailingZeroDisplay = form === 'short' ? 'stripIfInteger' : 'auto';
  const dollars = () =>
    new Intl.NumberFormat(locale, { style: 'currency', currency: 'USD', trailingZeroDisplay });
  return kept(numberFormats, `${locale} USD ${form}`, dollars).format(value);
}

export function pluralCategory(
  count: number,
  locale: string = languageFormatTag(currentLanguage()),
): Intl.LDMLPluralRule {
  return kept(pluralRules, locale, () => new Intl.PluralRules(locale)).select(count);
}

/** The items as one phrase. English takes no comma before the joining word. */
export function formatList(items: readonly string[], joiner: 'and' | 'or' = 'and'): string {
  if (speaksEnglish()) {
    const last = items.at(-1) ?? '';
    return items.length < 2 ? last : `${items.slice(0, -1).join(', ')} ${joiner} ${last}`;
  }
  const locale = languageFormatTag(currentLanguage());
  const type = joiner === 'and' ? 'conjunction' : 'disjunction';
  return kept(listFormats, `${locale} ${type}`, () => new Intl.ListFormat(locale, { type })).format(items);
}

/** The time of day, the hour and minute unless other parts are asked for. */
export function formatTime(time: number, parts: TimeParts = TIME_OF_DAY): string {
  return formatParts(time, parts);
}

export function formatDate(time: number, parts: TimeParts): string {
  return formatParts(time, parts);
}

export function formatDateTime(time: number, parts: TimeParts = DATE_AND_TIME): string {
  return formatParts(time, parts);
}

/**
 * A kept formatter would go on in the time zone it was made in when a travelling computer changes its own. So the
 * formatters run in UTC, and the time is moved by the offset that the zone has now.
 */
function formatParts(time: number, parts: TimeParts): string {
  const locale = timeLocale();
  const format = kept(
    timeFormats,
    `${locale} ${JSON.stringify(parts)}`,
    () => new Intl.DateTimeFormat(locale, { ...parts, timeZone: 'UTC' }),
  );
  return format.format(time - new Date(time).getTimezoneOffset() * MINUTE_MS);
}

/** A date and time by the clock of another zone, which it names. */
export function formatDateTimeIn(timeZone: string, time: number, parts: TimeParts): string {
  const locale = timeLocale();
  return kept(
    timeFormats,
    `${locale} ${timeZone} ${JSON.stringify(parts)}`,
    () => new Intl.DateTimeFormat(locale, { ...parts, timeZone, timeZoneName: 'short' }),
  ).format(time);
}

function timeLocale(): string {
  return speaksEnglish() && ownLocale ? ownLocale : languageFormatTag(currentLanguage());
}

function speaksEnglish(): boolean {
  const language = currentLanguage();
  return language === SOURCE_LANGUAGE || !isCatalogLanguage(language);
}

function isLocale(tag: string): boolean {
  try {
    return Intl.getCanonicalLocales(tag).length > 0;
  } catch {
    return false;
  }
}

function kept<Value>(values: Map<string, Value>, key: string, make: () => Value): Value {
  const known = values.get(key);
  if (known !== undefined) return known;
  const made = make();
  values.set(key, made);
  return made;
}
