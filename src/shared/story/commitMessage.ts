import type { ChangePresentation } from '../records/changeStory.ts';

/** A line such as "Closes #12" or "Refs: SHOP-4", as hosts and trackers read them in commits. */
const FOOTER = /^(?:[A-Z][A-Za-z-]*: \S|(?:close[sd]?|fix(?:e[sd])?|resolve[sd]?|refs?|part of) \S*[#-]\d+)/i;

/** What the commit of a squashed merge says under its title: what changed, then the footers of the project's words. */
export function presentationCommitMessage({
  whatChanged,
  projectText = '',
}: Pick<ChangePresentation, 'whatChanged' | 'projectText'>): string {
  const footers = projectText
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => FOOTER.test(line));
  return [...whatChanged.map((text) => text.trim()), footers.join('\n')].filter(Boolean).join('\n\n');
}
