import { type CatalogLanguage, languageFormatTag, SOURCE_LANGUAGE } from '../../src/shared/i18n/language.ts';
import { accented, rightToLeft } from './pseudoLanguages.ts';
import type { Message } from './sources.ts';
import { mapWording, type Template, type Wording } from './wording.ts';

export const CATALOG_FILES = ['catalog.js', 'catalog.d.ts', 'fills.js', 'fills.d.ts'] as const;

/**
 * The catalog's files by name. They are JavaScript with their types beside them: taking the types out of so large a
 * module at every start would cost more than running it.
 */
export function catalogFiles(
  messages: readonly Message[],
): Readonly<Record<(typeof CATALOG_FILES)[number], string>> {
  const counted = messages.filter((message) => message.counted);
  return {
    'catalog.js': `import { currentLanguage } from '../currentLanguage.ts';
import { formatNumber, pluralCategory } from '../formats.ts';
${messages.map(messageFunction).join('')}`,
    'catalog.d.ts': `${messages.map(messageDeclaration).join('')}export {};\n`,
    'fills.js': `export const MESSAGE_FILLS = {
${messages.map(({ name, fills }) => `  ${name}: ${JSON.stringify(fills)},\n`).join('')}};
export const COUNTED_MESSAGES = new Set(${JSON.stringify(counted.map(({ name }) => name))});
`,
    'fills.d.ts': `import type * as catalog from './catalog.js';
/** The names of each message's fills. */
export declare const MESSAGE_FILLS: { readonly [Name in keyof typeof catalog]: readonly string[] };
/** The messages whose words depend on a number, their fill \`count\`. */
export declare const COUNTED_MESSAGES: ReadonlySet<string>;
`,
  };
}

function messageFunction(message: Message): string {
  const cases = new Map<CatalogLanguage, Wording>([
    ...message.translations,
    ['en-XA', mapWording(message.english, accented)],
    ['ar-XB', mapWording(message.english, rightToLeft)],
  ]);
  const words = [...cases].map(
    ([language, wording]) => `    case '${language}':\n${answer(message, wording, language, '      ')}`,
  );
  return `export function ${message.name}(${message.fills.length > 0 ? 'fills' : ''}) {
  switch (currentLanguage()) {
${words.join('')}  }
${answer(message, message.english, SOURCE_LANGUAGE, '  ')}}
`;
}

function answer(message: Message, wording: Wording, language: CatalogLanguage, indent: string): string {
  const forms = [...wording.byCategory].filter(([category]) => category !== 'other');
  const other = `return ${literal(message, wording.other)};\n`;
  if (forms.length === 0) return `${indent}${other}`;
  const cases = forms.map(
    ([category, template]) => `${indent}  case '${category}': return ${literal(message, template)};\n`,
  );
  const category = `pluralCategory(fills.count, '${languageFormatTag(language)}')`;
  return `${indent}switch (${category}) {\n${cases.join('')}${indent}  default: ${other}${indent}}\n`;
}

function literal(message: Message, template: Template): string {
  const runs = template.map((run) => {
    if (typeof run === 'string') return escaped(run);
    return message.counted && run.fill === 'count'
      ? `\${formatNumber(fills.count)}`
      : `\${fills.${run.fill}}`;
  });
  return `\`${runs.join('')}\``;
}

/** Text as it stands in a template literal; marks of direction are spelled out, so that the file reads as it runs. */
function escaped(text: string): string {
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
