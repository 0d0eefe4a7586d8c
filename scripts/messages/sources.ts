/*
 * Reads the message sources, checks them, and joins each English message with its translations.
 * `readMessages` drives it: `readSourceFiles` parses the files, `readEnglish` sets the names,
 * areas and fills, and `readTranslation` then holds each translation against them. `readWording`
 * turns an entry of either kind into a `Wording`. Faults don't stop the reading; they pass through
 * nested `Report` callbacks, which put the path and the message name in front, into one list that
 * is thrown at the end.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { errorWords } from '../../src/shared/common/errorWords.ts';
import { isRecord } from '../../src/shared/common/isRecord.ts';
import {
  CATALOG_LANGUAGES,
  type CatalogLanguage,
  isCatalogLanguage,
  isPseudoLanguage,
  languageFormatTag,
  SOURCE_LANGUAGE,
} from '../../src/shared/i18n/catalogLanguages.ts';
import { repeatedKeys } from './repeatedKeys.ts';
import { fillsOf, parseTemplate, type Template, type Wording } from './wording.ts';

export interface Message {
  readonly name: string;
  readonly area: string;
  /**
   * Each name once, with `count` first in a counted message. `here` and `hereFirst` are left out,
   * as no caller hands them over.
   */
  readonly fills: readonly string[];
  /** Whether the words depend on a number, the fill `count`. */
  readonly counted: boolean;
  readonly english: Wording;
  /**
   * Empty when no language words the message. Pseudo-languages never appear here, because a source
   * file for one is refused.
   */
  readonly translations: ReadonlyMap<CatalogLanguage, Wording>;
}

/** Each fault on a line of its own, with the file it is in. */
export class CatalogFaults extends Error {
  constructor(faults: readonly string[]) {
    super(faults.join('\n'));
    this.name = 'CatalogFaults';
  }
}

export const TRANSLATIONS: readonly CatalogLanguage[] = CATALOG_LANGUAGES.filter(
  (tag) => tag !== SOURCE_LANGUAGE && !isPseudoLanguage(tag),
);

const COUNT = 'count';
/**
 * The forms that a language may use come from `Intl`: `one` and `other` for English, so `few` in
 * an English file is a fault.
 */
const PLURAL_CATEGORIES: ReadonlyMap<CatalogLanguage, readonly string[]> = new Map(
  CATALOG_LANGUAGES.map((language) => [
    language,
    new Intl.PluralRules(languageFormatTag(language)).resolvedOptions().pluralCategories,
  ]),
);
// The second word keeps names clear of JavaScript's own.
const MESSAGE_NAME = /^[a-z][a-z0-9]*[A-Z][A-Za-z0-9]*$/;

interface SourceFile {
  readonly path: string;
  readonly area: string;
  readonly language: CatalogLanguage;
  readonly entries: Readonly<Record<string, unknown>>;
}

type Report = (fault: string) => void;

/** Reads every `<area>/<language>.json` of the folder, or throws all the faults it finds. */
export function readMessages(folder: string): readonly Message[] {
  const faults: string[] = [];
  const report: Report = (fault) => faults.push(fault);
  const files = readSourceFiles(folder, report);
  const english = new Map<string, Omit<Message, 'translations'>>();
  // English needs a pass of its own, since a folder may well list `de.json` before `en.json` and a
  // translation is checked against the finished English.
  for (const file of files) {
    if (file.language === SOURCE_LANGUAGE) readEnglish(file, english, report);
  }
  const translations = new Map(
    [...english.keys()].map((name) => [name, new Map<CatalogLanguage, Wording>()]),
  );
  for (const file of files) {
    if (file.language !== SOURCE_LANGUAGE) readTranslation(file, english, translations, report);
  }
  // Thrown before a result is built, so a caller gets either messages without faults or none.
  if (faults.length > 0) throw new CatalogFaults(faults);
  // Sorting by name keeps the output independent of the order in which folders are listed. The
  // names are keys of a map, so no two are equal.
  return [...english.values()]
    .map((message) => ({ ...message, translations: translations.get(message.name) ?? new Map() }))
    .sort((a, b) => (a.name < b.name ? -1 : 1));
}

function readSourceFiles(folder: string, report: Report): readonly SourceFile[] {
  const areas = readdirSync(folder, { withFileTypes: true }).filter((entry) => entry.isDirectory());
  return areas.flatMap(({ name: area }) =>
    readdirSync(join(folder, area))
      .filter((name) => name.endsWith('.json'))
      .flatMap((name) => {
        const path = `${area}/${name}`;
        const language = name.slice(0, -'.json'.length);
        if (!isCatalogLanguage(language) || isPseudoLanguage(language)) {
          report(`${path}: "${language}" is no language that messages are written in`);
          return [];
        }
        const entries = readEntries(join(folder, path), (fault) => report(`${path}: ${fault}`));
        return [{ path, area, language, entries }];
      }),
  );
}

function readEntries(path: string, report: Report): Readonly<Record<string, unknown>> {
  // Outside the `try`: a file that can't be read is no fault of its author and ends the run as an
  // ordinary error.
  const json = readFileSync(path, 'utf8');
  try {
    const entries: unknown = JSON.parse(json);
    // Comes after the parse because `repeatedKeys` relies on valid JSON; the parsed object has
    // already lost the earlier value.
    for (const name of repeatedKeys(json)) report(`"${name}" stands there twice`);
    if (isRecord(entries)) return entries;
    report('is not an object of messages by name');
  } catch (error) {
    report(errorWords(error));
  }
  // An unusable file counts as empty. If it is an `en.json`, the translations of its area are
  // reported too, as having no English.
  return {};
}

function readEnglish(file: SourceFile, messages: Map<string, Omit<Message, 'translations'>>, report: Report) {
  for (const [name, entry] of Object.entries(file.entries)) {
    const fault: Report = (words) => report(`${file.path}: "${name}" ${words}`);
    const namesake = messages.get(name);
    // Read before the name is checked, so that a bad name and a bad text are both reported in one
    // run.
    const english = readWording(entry, file.language, fault);
    if (namesake) fault(`is already a message of ${namesake.area}/${file.language}.json`);
    else if (!MESSAGE_NAME.test(name)) fault('is not a name of two or more words in lower camel case');
    else if (!name.startsWith(file.area)) fault(`doesn't begin with its area, "${file.area}"`);
    else if (english) {
      // Plural forms make a message counted, even `other` alone. `count` is then a fill whether or
      // not a form shows it, because choosing the form needs it: `shopItems` gets `count` and
      // `place`.
      const counted = english.byCategory.size > 0;
      const fills = [...new Set([...(counted ? [COUNT] : []), ...fillsOf(english)])];
      messages.set(name, { name, area: file.area, fills, counted, english });
    }
  }
}

function readTranslation(
  file: SourceFile,
  english: ReadonlyMap<string, Omit<Message, 'translations'>>,
  translations: ReadonlyMap<string, Map<CatalogLanguage, Wording>>,
  report: Report,
) {
  for (const [name, entry] of Object.entries(file.entries)) {
    const fault: Report = (words) => report(`${file.path}: "${name}" ${words}`);
    const message = english.get(name);
    const wording = readWording(entry, file.language, fault);
    // Catches both a name without English and one whose English belongs to another area.
    if (message?.area !== file.area) fault(`has no English in ${file.area}/${SOURCE_LANGUAGE}.json`);
    else if (wording && wording.byCategory.size > 0 && !message.counted) fault('is no plural in English');
    else if (wording && !hasFillsOf(message, wording)) {
      fault(`must have the fills of the English: ${message.fills.join(', ') || 'none'}`);
    } else if (wording) translations.get(name)?.set(file.language, wording);
  }
}

/** An entry is a text, `{ text, note }`, or `{ one, other, note }` with the plural forms that the language has. */
function readWording(entry: unknown, language: CatalogLanguage, fault: Report): Wording | undefined {
  // The note is for translators and is dropped. Anything that isn't an object is treated as a lone
  // text, so a number such as 5 is then refused as no text.
  const { note: _, ...given } = isRecord(entry) ? entry : { text: entry };
  const counted = !('text' in given);
  const allowed = counted ? (PLURAL_CATEGORIES.get(language) ?? []) : ['text'];
  const forms = new Map<string, Template>();
  for (const [form, text] of Object.entries(given)) {
    const template = typeof text === 'string' ? parseTemplate(text) : undefined;
    if (!allowed.includes(form)) fault(`has "${form}" where ${allowed.join(', ')} can stand`);
    else if (!template) fault('is not a text in which each pair of braces holds the name of a fill');
    else forms.set(form, template);
  }
  const other = forms.get(counted ? 'other' : 'text');
  // Reported just when each given form was sound, so that one mistake isn't named twice: `{ one:
  // 'One' }` lacks `other`, while a broken `other` has had its fault already.
  if (!other && forms.size === Object.keys(given).length) fault('lacks its plural form "other"');
  return other && { other, byCategory: counted ? forms : new Map() };
}

/** The count may be left out: some languages say it in the form itself. */
function hasFillsOf(message: Omit<Message, 'translations'>, wording: Wording): boolean {
  const fills = fillsOf(wording);
  // The fills of the forms are taken together, so `place` in a single form is enough. `{zwei}` for
  // the English `{two}` fails on both sides: one is missing, the other unknown.
  const needed = message.fills.filter((fill) => !(message.counted && fill === COUNT));
  return needed.every((fill) => fills.has(fill)) && [...fills].every((fill) => message.fills.includes(fill));
}
