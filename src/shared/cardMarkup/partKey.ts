import { type Hook, hasHook, hookAttributes } from '../codeNames.ts';
import { childrenOf, type HtmlElement, type HtmlNode, isElement, textOf } from '../common/html.ts';
import { CARD_MEDIA_HOST, CARD_PICTURE_HOST, servedNameIn } from './servedFiles.ts';

/** Elements whose content nobody reads. */
export const NON_COPY: ReadonlySet<string> = new Set(['script', 'style', 'template']);

/** What the home itself writes into a body carries one of these, and no author answers for it. */
const HOST_FRAGMENTS: readonly Hook[] = ['provenance'];

const DEMO_ATTRIBUTES: ReadonlySet<string> = new Set(hookAttributes('demo'));

/**
 * An attribute's value as a key holds it. Copies of pictures and recordings get a new name each time a body is
 * written, so a key holds only that one is there.
 */
export function attributeValue(name: string, value: string): string {
  if (name === 'src' && servedNameIn(value, CARD_PICTURE_HOST) !== undefined) return 'picture';
  if (DEMO_ATTRIBUTES.has(name) && servedNameIn(value, CARD_MEDIA_HOST) !== undefined) return 'recording';
  return collapsed(value);
}

/** What a part of a body is known by across revisions: two parts are the same exactly when their keys are. */
export function keyOf(node: HtmlNode, scriptsCount = false): string {
  const text = textOf(node);
  if (text !== undefined) return collapsed(text);
  if (!isElement(node)) return '';
  if (HOST_FRAGMENTS.some((hook) => hasHook(node.attrs, hook))) return '';
  if (!scriptsCount && NON_COPY.has(node.tagName)) return '';
  return [openingTag(node), ...childKeys(node, scriptsCount), `</${node.tagName}>`].join(' ');
}

function childKeys(element: HtmlElement, scriptsCount: boolean): readonly string[] {
  // The app's own words differ with the reader's language; the attribute beside them says which they are.
  if (hasHook(element.attrs, 'said')) return [];
  const children = childrenOf(element);
  const keys = children.map((child) => keyOf(child, scriptsCount)).filter((key) => key !== '');
  const hasWords = children.some((child) => collapsed(textOf(child) ?? '') !== '');
  return scriptsCount && !hasWords ? keys.sort() : keys;
}

function openingTag(element: HtmlElement): string {
  const attributes = element.attrs
    .map(({ name, value }) => ({ name, value: attributeValue(name, value) }))
    .sort((a, b) => (a.name < b.name ? -1 : 1))
    .map(({ name, value }) => `${name}="${value}"`);
  return `<${[element.tagName, ...attributes].join(' ')}>`;
}

function collapsed(text: string): string {
  return text.replace(/\s+/g, ' ').trim();
}
