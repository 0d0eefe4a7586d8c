import { ANYTHING_ELSE_ANSWER, type CardAnswer } from '../../shared/cards/answers.ts';
import {
  childrenOf,
  type HtmlElement,
  type HtmlNode,
  isElement,
  parseHtml,
  textOf,
} from '../../shared/common/html.ts';

/**
 * The captain's answers as an agent's model reads them, a line each: the question's name, what was picked by its label
 * and value, and whether that differs from what the card recommended. `marked` puts marks around the words of an author who
 * reads what strangers write; the captain's own stand beside them.
 */
export function answerLines(
  body: string,
  answers: readonly CardAnswer[],
  marked?: (words: string) => string,
): readonly string[] {
  if (answers.length === 0) return [];
  const labels = optionLabels(parseHtml(body));
  return answers.map(({ name, values, changed, written }) => {
    const picked = values.map((value) => {
      const label = labels.get(`${name} ${value}`);
      return label === undefined || label === value ? `"${value}"` : `"${label}" (${value})`;
    });
    const own = written === undefined ? [] : [`"${written}"`];
    const mark = changed && name !== ANYTHING_ELSE_ANSWER ? ', changed' : '';
    if (marked) return [`- an answer${mark}:`, marked([`${name}:`, ...picked].join(' ')), ...own].join('\n');
    const said = [...picked, ...own].join(', ') || 'nothing';
    return `- ${name}: ${said}${mark}`;
  });
}

/** The words beside each option of the body's questions, by the question's name and the option's value. */
function optionLabels(nodes: readonly HtmlNode[], around = '', question = ''): Map<string, string> {
  const labels = new Map<string, string>();
  for (const node of nodes) {
    if (!isElement(node)) continue;
    const words = node.tagName === 'label' || node.tagName === 'option' ? wordsOf(node) : around;
    const name = attribute(node, 'name') ?? question;
    const value = attribute(node, 'value');
    const isOption = node.tagName === 'input' || node.tagName === 'option';
    if (isOption && value !== undefined && words !== '') labels.set(`${name} ${value}`, words);
    for (const [option, label] of optionLabels(childrenOf(node), words, name)) labels.set(option, label);
  }
  return labels;
}

function attribute(element: HtmlElement, name: string): string | undefined {
  return element.attrs.find((each) => each.name === name)?.value;
}

function wordsOf(node: HtmlNode): string {
  return (textOf(node) ?? childrenOf(node).map(wordsOf).join(' ')).replace(/\s+/g, ' ').trim();
}
