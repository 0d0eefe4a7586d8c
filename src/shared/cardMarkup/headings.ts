import { childrenOf, contentOf, type HtmlNode, isElement } from '../common/html.ts';
import { currentLanguage, inLanguage, isPseudoLanguage, SOURCE_LANGUAGE } from '../i18n/language.ts';
import { cardStoryAfter, cardStoryBefore, cardStoryChanged, cardStoryWhy } from '../i18n/messages.ts';
import { NON_COPY } from './partKey.ts';

/** What a card that offers finished work for its merge is written under, in this order. */
export const COMPLETION_CARD_HEADINGS = ['Why', 'What changed', 'Before', 'After'] as const;
/** The same for a saved story that the app has checked. */
export const TIERED_STORY_HEADINGS = ['Why', 'What changed', 'Before and after', 'Checked'] as const;

const HEADING_TAGS = /^h[1-6]$/;

/** The headings of `COMPLETION_CARD_HEADINGS` in the language of the moment, or in English while that lacks them. */
export function languageCompletionHeadings(): readonly string[] {
  const language = isPseudoLanguage(currentLanguage()) ? SOURCE_LANGUAGE : currentLanguage();
  return inLanguage(language, () => [
    cardStoryWhy(),
    cardStoryChanged(),
    cardStoryBefore(),
    cardStoryAfter(),
  ]);
}

/** The words of a body's headings in their order, without those that nobody reads. */
export function bodyHeadings(nodes: readonly HtmlNode[]): readonly string[] {
  return nodes.flatMap((node) => {
    if (!isElement(node) || NON_COPY.has(node.tagName)) return [];
    if (!HEADING_TAGS.test(node.tagName)) return bodyHeadings(childrenOf(node));
    return [contentOf(node).replace(/\s+/g, ' ').trim()];
  });
}
