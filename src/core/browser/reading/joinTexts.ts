import type { BrowserNode } from '../../../shared/browser/engine.ts';

/**
 * The nodes with the texts joined that stand side by side in one element. A page writes one sentence, or one key, in as many
 * pieces as it likes.
 */
export function joinTexts(nodes: readonly BrowserNode[]): readonly BrowserNode[] {
  const texts = new Map(nodes.flatMap((node) => (node.role === 'StaticText' ? [[node.id, node]] : [])));
  const joined = new Map<string, string>();
  const gone = new Set<string>();
  for (const { childIds } of nodes) {
    let first: string | undefined;
    for (const id of childIds) {
      const text = texts.get(id);
      if (!text) first = undefined;
      else if (first === undefined) {
        first = id;
        joined.set(id, text.name);
      } else {
        joined.set(first, `${joined.get(first)}${text.name}`);
        gone.add(id);
      }
    }
  }
  if (gone.size === 0) return nodes;
  return nodes.flatMap((node) =>
    gone.has(node.id) ? [] : [{ ...node, name: joined.get(node.id) ?? node.name }],
  );
}
