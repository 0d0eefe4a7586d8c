import type { SeenNode } from './seenPage.ts';

/**
 * The names of the elements that hear clicks without being controls, such as a page's own buttons made of plain boxes. Of several within
 * one another only the innermost, since the outer ones are often the whole page.
 */
export function clickableParts(
  nodes: readonly SeenNode[],
  isControl: (node: SeenNode) => boolean,
): ReadonlyMap<string, string> {
  const parents = new Map(nodes.flatMap(({ id, childIds }) => childIds.map((child) => [child, id] as const)));
  const clickable = nodes.filter(({ properties: { clickable: hears } }) => hears === true);
  const holdsMore = new Set<string>();
  for (const { id } of [...clickable, ...nodes.filter(isControl)]) {
    for (
      let above = parents.get(id);
      above !== undefined && !holdsMore.has(above);
      above = parents.get(above)
    ) {
      holdsMore.add(above);
    }
  }
  const texts = new Map(nodes.flatMap(({ id, role, name }) => (role === 'StaticText' ? [[id, name]] : [])));
  const named = ({ name, childIds }: SeenNode) => name || childIds.map((id) => texts.get(id) ?? '').join(' ');
  return new Map(clickable.flatMap((node) => (holdsMore.has(node.id) ? [] : [[node.id, named(node)]])));
}
