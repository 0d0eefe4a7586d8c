import { createHash } from 'node:crypto';
import { parseFragment } from 'parse5';
import { childrenOf, type HtmlNode, isElement, textOf } from '../../shared/common/html.ts';

/** The hash of each script that stands in the markup itself. */
export function inlineScriptHashes(html: string): readonly string[] {
  return inlineScripts(parseFragment(html)).map(scriptHash);
}

/**
 * A script's hash as policies and import maps name it. A document's parser makes every line ending a line feed before
 * it hashes a script in its markup.
 */
export function scriptHash(script: string | Uint8Array): string {
  const hashed = typeof script === 'string' ? script.replace(/\r\n?/g, '\n') : script;
  return `sha256-${createHash('sha256').update(hashed).digest('base64')}`;
}

function inlineScripts(node: HtmlNode): readonly string[] {
  if (!isElement(node) || node.tagName !== 'script') return childrenOf(node).flatMap(inlineScripts);
  return node.attrs.some(({ name }) => name === 'src') ? [] : [childrenOf(node).map(textOf).join('')];
}
