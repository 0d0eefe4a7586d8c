/*
 * Turns checked messages into the text of the catalog's JavaScript and declaration files, without
 * touching the disk. `catalogFiles` gathers the pieces: `catalog.js` gets one function per message
 * with its English built in, and each other language gets a module of the messages it words. Both
 * go through `words`, which chooses among plural forms, and `literal`, which writes one template
 * as a template literal. At run time a message function asks for a translation first and falls
 * back to its English.
 */
import {
  CATALOG_LANGUAGES,
  type CatalogLanguage,
  languageFormatTag,
  SOURCE_LANGUAGE,
} from '../../src/shared/i18n/catalogLanguages.ts';
import { accented, rightToLeft } from './pseudoLanguages.ts';
import type { Message } from './sources.ts';
import { HERE_FILLS, mapWording, type Template, type Wording } from './wording.ts';

/**
 * Pseudo-languages stay in: they get modules like the others, though their words are made from the
 * English and not read from sources.
 */
const OTHER_LANGUAGES = CATALOG_LANGUAGES.filter((language) => language !== SOURCE_LANGUAGE);

/**
 * The catalog's files by name: the English words, and a module for each other language. They are JavaScript with their
 * types beside them: taking the types out of so large a module at every start would cost more than running it.
 */
export function catalogFiles(messages: readonly Message[]): Readonly<Record<string, string>> {
  const filled = messages.filter(({ fills }) => fills.length > 0);
  const counted = messages.filter((message) => message.counted);
  const translations = OTHER_LANGUAGES.map((language) => [`${language}.js`, translation(messages, language)]);
  // A pseudo-language words each message by construction, so just the real translations can fall
  // short here.
  const isComplete = (language: CatalogLanguage) =>
    language === SOURCE_LANGUAGE || messages.every((message) => wordingIn(language, message));
  // The file names must not depend on the messages: `makeCatalog` learns them from a call with an
  // empty list and checks those files for being up to date.
  return {
    ...Object.fromEntries(translations),
    'translations.js': `export const TRANSLATIONS = {
${OTHER_LANGUAGES.map((language) => `  '${language}': () => import('./${language}.js'),\n`).join('')}};
export const COMPLETE_LANGUAGES = ${JSON.stringify(CATALOG_LANGUAGES.filter(isComplete))};
`,
    'translations.d.ts': `/** What a language words, by the names of the messages. */
export type Translation = Readonly<Record<string, (fills: object | undefined) => string>>;
/** Brings a language's words. */
export declare const TRANSLATIONS: Readonly<Record<string, () => Promise<{ readonly WORDS: Translation }>>>;
/** The languages that word every message. */
export declare const COMPLETE_LANGUAGES: readonly string[];
`,
    'catalog.js': `import { formatNumber, pluralCategory } from '../formats.ts';
import { here, hereFirst, setHereWords } from '../here.ts';
import { translated, untranslated } from '../translated.ts';
${messages.map(messageFunction).join('')}${hereWords(messages)}`,
    'catalog.d.ts': `${messages.map(messageDeclaration).join('')}export {};\n`,
    'fills.js': `export const MESSAGE_FILLS = {
${filled.map(({ name, fills }) => `  ${name}: ${JSON.stringify(fills)},\n`).join('')}};
export const COUNTED_MESSAGES = new Set(${JSON.stringify(counted.map(({ name }) => name))});
`,
    'fills.d.ts': `/** The names of each message's fills; a message without any isn't there. */
export declare const MESSAGE_FILLS: Readonly<Record<string, readonly string[]>>;
/** The messages whose words depend on a number, their fill \`count\`. */
export declare const COUNTED_MESSAGES: ReadonlySet<string>;
`,
  };
}

/** Two messages say it to whoever sits at that computer. */
function hereWords(messages: readonly Message[]): string {
  // A catalog without both messages, such as a small one in a test, must not get the call, which
  // would name functions that don't exist.
  const has = (name: string) => messages.some((message) => message.name === name);
  return has('deviceWordsHere') && has('deviceWordsHereFirst')
    ? 'setHereWords({ here: deviceWordsHere, hereFirst: deviceWordsHereFirst });\n'
    : '';
}

function messageFunction(message: Message): string {
  const fills = message.fills.length > 0 ? 'fills' : '';
  // For `shopOpen` with the fill `name` this gives `translated('shopOpen', fills)`; without fills,
  // both the parameter and the argument vanish.
  const translation = `translated('${message.name}'${fills && ', fills'})`;
  return `export function ${message.name}(${fills}) {
  return ${translation} ?? untranslated(${words(message, message.english, SOURCE_LANGUAGE)});
}
`;
}

/** A module of the messages that a language words. */
function translation(messages: readonly Message[], language: CatalogLanguage): string {
  const worded = messages.flatMap((message) => {
    const wording = wordingIn(language, message);
    // A message without wording is left out of the module, which is what lets its function fall
    // back to English.
    if (!wording) return [];
    const fills = message.fills.length > 0 ? 'fills' : '';
    return [`  ${message.name}: (${fills}) => ${words(message, wording, language)},\n`];
  });
  return `import { formatNumber, pluralCategory } from '../formats.ts';
import { here, hereFirst } from '../here.ts';
export const WORDS = {
${worded.join('')}};
`;
}

/**
 * The pseudo-languages keep the plural categories of the English, since `mapWording` changes just
 * the templates.
 */
function wordingIn(language: CatalogLanguage, { english, translations }: Message): Wording | undefined {
  if (language === 'en-XA') return mapWording(english, accented);
  return language === 'ar-XB' ? mapWording(english, rightToLeft) : translations.get(language);
}

/** The words as an expression, which chooses among the plural forms where there are some. */
function words(message: Message, wording: Wording, language: CatalogLanguage): string {
  const other = literal(message, wording.other);
  // `other` ends the chain as its fallback, so a language may leave forms out: Arabic with `two`,
  // `few` and `other` says 1, whose category is `one`, with `other`.
  const forms = [...wording.byCategory].filter(([category]) => category !== 'other');
  if (forms.length === 0) return other;
  const choices = forms.map(([form, template]) => `form === '${form}' ? ${literal(message, template)} : `);
  // The category is worked out once and passed in as `form`. With `two` and `few` the result reads
  // `((form) => form === 'two' ? … : form === 'few' ? … : …)(pluralCategory(…))`.
  return `((form) => ${choices.join('')}${other})(pluralCategory(fills.count, '${languageFormatTag(language)}'))`;
}

function literal(message: Message, template: Template): string {
  // A here fill becomes a call such as `${here()}`, as no caller hands it over. The count of a
  // counted message is a number and gets formatted, 1200 as `1,200` in English; other fills are
  // strings and go in as they are.
  const runs = template.map((run) => {
    if (typeof run === 'string') return escaped(run);
    if (HERE_FILLS.includes(run.fill)) return `\${${run.fill}()}`;
    return message.counted && run.fill === 'count'
      ? `\${formatNumber(fills.count)}`
      : `\${fills.${run.fill}}`;
  });
  return `\`${runs.join('')}\``;
}

/** Text as it stands in a template literal; marks of direction are spelled out, so that the file reads as it runs. */
function escaped(text: string): string {
  // `JSON.stringify` must come first: it doubles the backslashes in the text, and would double
  // those that the later steps add too. The quotes it escapes read the same inside a template
  // literal.
  return JSON.stringify(text)
    .slice(1, -1)
    .replaceAll('`', '\\`')
    .replaceAll('${', '\\${')
    .replace(/[\u202a-\u202e\u2066-\u2069]/g, (mark) => `\\u${mark.charCodeAt(0).toString(16)}`);
}

function messageDeclaration(message: Message): string {
  const fills = message.fills.map(
    (fill) => `readonly ${fill}: ${message.counted && fill === 'count' ? 'number' : 'string'}`,
  );
  const words = message.english.other
    .map((run) => (typeof run === 'string' ? run : `{${run.fill}}`))
    .join('');
  return `/** ${words.replaceAll('*/', '*\\/').replace(/\s+/g, ' ')} */
export declare function ${message.name}(${fills.length > 0 ? `fills: { ${fills.join('; ')} }` : ''}): string;
`;
}
