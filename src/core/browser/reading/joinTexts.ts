import type { BrowserNode } from '../../../shared/browser/engine.ts';

/** They only set their words off. */
const INLINE = new Set([
  'code',
  'strong',
  'emphasis',
  'mark',
  'subscript',
  'superscript',
  'insertion',
  'deletion',
]);

/**
 * The nodes with the texts joined that stand side by side in one block. A page writes one sentence, or one key, in as many
 * pieces as it likes.
 */
export function joinTexts(nodes: readonly BrowserNode[]): readonly BrowserNode[] {
  const texts = new Map(nodes.flatMap((node) => (node.role === 'StaticText' ? [[node.id, node]] : [])));
  const inline = new Map(
    nodes.flatMap(({ id, role, childIds }) =>
      INLINE.has(role) && childIds.every((child) => texts.has(child)) ? [[id, childIds]] : [],
    ),
  );
  const joined = new Map<string, string>();
  const gone = new Set<string>();
  for (const { id: block, childIds } of nodes) {
    if (inline.has(block)) continue;
    let first: string | undefined;
    for (const id of childIds) {
      const pieces = texts.has(id) ? [id] : inline.get(id);
      if (!pieces) first = undefined;
      for (const piece of pieces ?? []) {
        const { name = '' } = texts.get(piece) ?? {};
        if (first === undefined) first = piece;
        else gone.add(piece);
        joined.set(first, `${joined.get(first) ?? ''}${name}`);
      }
    }
  }
  if (gone.size === 0) return nodes;
  return nodes.flatMap((node) =>
    gone.has(node.id) ? [] : [{ ...node, name: joined.get(node.id) ?? node.name }],
  );
}
