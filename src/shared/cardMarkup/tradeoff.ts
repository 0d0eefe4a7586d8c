import { hasHook, hookAttribute } from '../codeNames.ts';
import { elementsIn, type HtmlNode } from '../common/html.ts';

/** What is wrong with a question that weighs several ways against one another, in words for its author. */
export function tradeoffProblem(nodes: readonly HtmlNode[]): string | undefined {
  const marksLabel = elementsIn(nodes).some(
    ({ tagName, attrs }) => tagName === 'label' && hasHook(attrs, 'current'),
  );
  if (!marksLabel) return undefined;
  return `put ${hookAttribute('current')} on the <input> of what the code does now, never on its label`;
}
