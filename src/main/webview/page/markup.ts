import { servedJson, servedPolicy, servedText } from './addresses.ts';

const LOADING_ATTRIBUTES: ReadonlySet<string> = new Set([
  'action',
  'background',
  'data',
  'formaction',
  'href',
  'imagesrcset',
  'poster',
  'src',
  'srcset',
  'style',
  'xlink:href',
]);

const MARKUP = /<!--.*?(?:-->|$)|<[a-z][^\s/>]*/gis;
const ATTRIBUTE = /([\s/]*)([^\s/>=]+)(?:(\s*=\s*)("[^"]*"|'[^']*'|[^\s>"'][^\s>]*))?/y;
/** Elements whose content is text, never markup. */
const TEXT_ELEMENTS: ReadonlySet<string> = new Set(['script', 'style', 'textarea', 'title']);

interface Attribute {
  /** The white space in front of it. */
  readonly before: string;
  readonly name: string;
  readonly equals: string;
  /** With its quotes. */
  readonly value: string;
}

/**
 * A document's markup with every own address that it loads from translated: in attributes, style sheets,
 * policies, import maps and blocks of JSON. Words and scripts stay to the letter, so positions must be
 * reckoned before this, and a script keeps the hash that its policy names. Only an import map is a script
 * that changes: `onImportMap` hears its text before and after.
 */
export function servedMarkup(markup: string, onImportMap?: (before: string, after: string) => void): string {
  let served = '';
  let at = 0;
  const keepTo = (end: number) => {
    served += markup.slice(at, end);
    at = end;
  };
  MARKUP.lastIndex = 0;
  for (let match = MARKUP.exec(markup); match; match = MARKUP.exec(markup)) {
    keepTo(MARKUP.lastIndex);
    if (match[0].startsWith('<!--')) continue;
    const element = match[0].slice(1).toLowerCase();
    const attributes: Attribute[] = [];
    ATTRIBUTE.lastIndex = at;
    for (let part = ATTRIBUTE.exec(markup); part; part = ATTRIBUTE.exec(markup)) {
      const [, before = '', name = '', equals = '', value = ''] = part;
      attributes.push({ before, name, equals, value });
      at = ATTRIBUTE.lastIndex;
    }
    for (const attribute of attributes) {
      served += attribute.before + attribute.name + attribute.equals + servedValue(attribute, attributes);
    }
    if (TEXT_ELEMENTS.has(element)) {
      const open = markup.indexOf('>', at) + 1;
      const close = open === 0 ? -1 : markup.slice(open).search(new RegExp(`</${element}[\\s/>]`, 'i'));
      keepTo(open === 0 ? markup.length : open);
      const text = markup.slice(at, close < 0 ? undefined : at + close);
      served += servedElementText(element, attributeOf(attributes, 'type'), text, onImportMap);
      at += text.length;
    }
    MARKUP.lastIndex = at;
  }
  keepTo(markup.length);
  return served;
}

function servedValue({ name, value }: Attribute, beside: readonly Attribute[]): string {
  if (LOADING_ATTRIBUTES.has(name.toLowerCase())) return servedText(value);
  const pragma = attributeOf(beside, 'http-equiv');
  if (name.toLowerCase() !== 'content' || pragma === undefined) return value;
  if (pragma !== 'content-security-policy') return servedText(value);
  const quote = /^["']/.exec(value)?.[0] ?? '';
  return quote + servedPolicy(value.slice(quote.length, value.length - quote.length)) + quote;
}

function attributeOf(attributes: readonly Attribute[], name: string): string | undefined {
  const found = attributes.find((attribute) => attribute.name.toLowerCase() === name);
  return found?.value.replace(/^["']|["']$/g, '').toLowerCase();
}

function servedElementText(
  element: string,
  type: string | undefined,
  text: string,
  onImportMap: ((before: string, after: string) => void) | undefined,
): string {
  if (element === 'style') return servedText(text);
  if (element !== 'script') return text;
  if (type === 'application/json') return servedJson(text);
  if (type !== 'importmap') return text;
  const served = servedJson(text);
  if (served !== text) onImportMap?.(text, served);
  return served;
}
