import type { ChangePresentation } from '../records/changeStory.ts';

/** A line such as "Closes #12" or "Refs: SHOP-4", as hosts and trackers read them in commits. */
const FOOTER =
  /^(?:(?:BREAKING CHANGE|[A-Z][A-Za-z-]*): \S|(?:close[sd]?|fix(?:e[sd])?|resolve[sd]?|refs?|part of) \S*[#-]\d+)/i;

/**
 * What the commit of a squashed merge says under its title: what changed, then the footers of the project's words. Where
 * `kept` says how these begin, such as "Refs:", no others are.
 */
export function presentationCommitMessage(
  { whatChanged, projectText = '' }: Pick<ChangePresentation, 'whatChanged' | 'projectText'>,
  kept?: readonly string[],
): string {
  const footers = projectText
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => (kept ? kept.some((footer) => line.startsWith(footer)) : FOOTER.test(line)));
  return [...whatChanged.map((text) => text.trim()), footers.join('\n')].filter(Boolean).join('\n\n');
}
