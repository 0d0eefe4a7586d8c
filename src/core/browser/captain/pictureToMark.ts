import type { OpenBrowser } from '../openBrowser.ts';
import { eyesFor } from '../reading/crewEyes.ts';

/**
 * The selected page, without what its crewmate may not see: the captain's marks on it go there. Nothing where the page shows
 * a key, or what can't be covered.
 */
export async function pictureToMark(browser: OpenBrowser): Promise<Buffer | undefined> {
  const { selected: entry } = browser;
  const { book } = entry;
  const seen = eyesFor(browser).page(await entry.page.nodes(), book);
  const covered = seen.covered.filter((target) => target !== undefined);
  if (seen.showsKey || covered.length < seen.covered.length) return undefined;
  const picture = await entry.page.capture({ covered });
  // What was to be covered is known of the document that was read, and of no other.
  return picture && entry.book === book ? Buffer.from(picture.png) : undefined;
}
