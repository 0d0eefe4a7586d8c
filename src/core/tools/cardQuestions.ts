import { hasHook } from '../../shared/codeNames.ts';
import { attributeOf, childrenOf, type HtmlNode, isElement, parseHtml } from '../../shared/common/html.ts';

/** A question of a card's body that offers choices. */
export interface ChoiceQuestion {
  readonly name: string;
  /** What it offers, in its order. */
  readonly values: readonly string[];
}

/** The choices that a card's body asks the captain for. The controls of a preview ask nothing. */
export function cardChoiceQuestions({ body }: { readonly body: string }): readonly ChoiceQuestion[] {
  const questions = new Map<string, string[]>();
  for (const { name, value } of optionsIn(parseHtml(body), undefined)) {
    questions.set(name, [...(questions.get(name) ?? []), value]);
  }
  return [...questions].map(([name, values]) => ({ name, values }));
}

interface Option {
  readonly name: string;
  readonly value: string;
}

const PICKS = ['radio', 'checkbox'];

/** The options in these nodes; those of a list belong to the question that the list's control names. */
function optionsIn(nodes: readonly HtmlNode[], list: string | undefined): readonly Option[] {
  return nodes.flatMap((node) => {
    if (!isElement(node) || node.tagName === 'template' || hasHook(node.attrs, 'preview')) return [];
    const name = attributeOf(node, 'name') || undefined;
    if (node.tagName === 'select') return optionsIn(childrenOf(node), name);
    if (node.tagName === 'option' && list !== undefined) {
      return [{ name: list, value: attributeOf(node, 'value') ?? '' }];
    }
    const isPick = node.tagName === 'input' && PICKS.includes(attributeOf(node, 'type')?.toLowerCase() ?? '');
    if (isPick) return name === undefined ? [] : [{ name, value: attributeOf(node, 'value') ?? 'on' }];
    return optionsIn(childrenOf(node), list);
  });
}
