/*
 * Rewrites a change's description on its code host and answers with a sentence for the crewmate,
 * also when the write fails. Edits around a story first rebuild the whole body with the story kept
 * as it stands, then go through the same single write and read-back as a full replacement.
 */
import { errorWords } from '../../../shared/common/errorWords.ts';
import { sameDescription, wordsAroundStory } from '../../../shared/story/storyRegion.ts';
import { certainlyFailed } from '../../forge/failures.ts';
import type { Forge, ForgeChange } from '../../forge/forge.ts';

const READ_FIRST = 'Read it with github_read before calling open_change again.';

/** Puts the crewmate's own words in place of a change's description, once, and says what came of it. */
export async function replaceDescription(forge: Forge, change: ForgeChange, body: string): Promise<string> {
  try {
    await forge.updateChangeBody(change, body);
  } catch (error) {
    const why = errorWords(error);
    return certainlyFailed(error)
      ? `Its description was not replaced: ${why}`
      : `Its description may or may not have been replaced: ${why} ${READ_FIRST}`;
  }
  // A failed read becomes null, so that it is told apart from a description that was read and
  // differs.
  const shown = await forge.changeFor(change.branch).catch(() => null);
  if (shown && sameDescription(shown.body, body)) return 'Replaced its description.';
  return shown === null
    ? `Sent the new description, but it could not be read back. ${READ_FIRST}`
    : `Sent the new description, but ${forge.place} shows different words. ${READ_FIRST}`;
}

/** Changes words that stand outside the story of a description. */
export async function changeAround(
  forge: Forge,
  change: ForgeChange,
  storyId: string,
  { from, to }: { readonly from: string; readonly to: string },
): Promise<string> {
  const around = wordsAroundStory(change.body, storyId);
  if (around === undefined) {
    return `${forge.label(change)} does not carry a saved story, so there are no words around one. Nothing was written.`;
  }
  const { before, after } = around;
  // An empty after needs undefined, because slice(n, -0) ends at 0 and would drop the story.
  const story = change.body
    .replaceAll('\r\n', '\n')
    .slice(before.length, after === '' ? undefined : -after.length);
  if (to.includes('<!-- ambrovex-story:')) return 'Words around the story can not hold the marks of a story.';
  if (from === '') return replaceDescription(forge, change, `${before}${story}${after.trimEnd()}\n\n${to}`);
  // Each split gives one piece more than it has matches: one match in before and none in after is
  // 2 + 1 - 2 = 1.
  const places = before.split(from).length + after.split(from).length - 2;
  if (places !== 1) {
    const found = places === 0 ? 'do not stand' : `stand ${places} times`;
    return `The words in around.from ${found} outside the story of ${forge.label(change)}. Nothing was written: name words that stand there once.`;
  }
  // The replacement is a function so that "$&" or "$1" in the new words is kept literally. The
  // side without a match comes back unchanged.
  const words = (text: string) => text.replace(from, () => to);
  return replaceDescription(forge, change, words(before) + story + words(after));
}
