import type { BrowserNode } from '../../../shared/browser/engine.ts';

/**
 * Goes through a page in its own order, parents first. What `visit` answers of a node is known to its children; without an
 * answer they are left out. A page may nest deeper than calls can.
 */
export function walkPage<Node extends BrowserNode, Known>(
  nodes: readonly Node[],
  first: Known,
  visit: (node: Node, known: Known) => Known | undefined,
): void {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  const inside = new Set(nodes.flatMap(({ childIds }) => childIds));
  const roots = nodes.filter(({ id }) => !inside.has(id));
  const ahead = roots.map((node) => ({ node, known: first })).reverse();
  for (let next = ahead.pop(); next; next = ahead.pop()) {
    const known = visit(next.node, next.known);
    // Each is visited once, whatever a page says of its own parts.
    byId.delete(next.node.id);
    if (known === undefined) continue;
    for (const id of next.node.childIds.toReversed()) {
      const node = byId.get(id);
      if (node) ahead.push({ node, known });
    }
  }
}
