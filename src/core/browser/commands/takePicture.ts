import type {
  CrewmateBrowserInput,
  TaskBrowserCommandResult,
} from '../../../shared/browser/crewmateBrowser.ts';
import type { OpenBrowser } from '../openBrowser.ts';
import { answerOf } from './answers.ts';
import { controlOf } from './elementOf.ts';
import { writePicture } from './evidenceFiles.ts';
import { newsOf } from './newsWords.ts';
import { readPage } from './pageReading.ts';
import { RefusedCommand } from './refusedCommand.ts';

/** Photographs the selected page into the task's evidence folder, without what its crewmate may not read. */
export async function takePicture(
  browser: OpenBrowser,
  { name, fullPage = false, ref }: CrewmateBrowserInput<'capture'>,
  { signal, folder }: { readonly signal: AbortSignal; readonly folder: string },
): Promise<TaskBrowserCommandResult> {
  const { entry, seen, eyes, page } = await readPage(browser, signal);
  if (seen.showsKey) {
    throw new RefusedCommand(
      "Did not photograph the page: it shows a key, which is the captain's. Say in words what you see.",
    );
  }
  const element = ref === undefined ? undefined : controlOf(browser, ref);
  const covered = seen.covered.filter((target) => target !== undefined);
  if (covered.length < seen.covered.length) {
    throw new RefusedCommand(
      'Did not photograph the page: it shows what the captain typed in a place that could not be covered.',
    );
  }
  const { book } = entry;
  const picture = await entry.page.capture({
    fullPage,
    ...(element && { target: element.target }),
    ...(covered.length > 0 && { covered }),
  });
  signal.throwIfAborted();
  // What was to be covered is known of the document that was read, and of no other.
  if (entry.book !== book && eyes.isCareful) {
    throw new RefusedCommand('Did not photograph the page: it moved meanwhile. Take the picture again.');
  }
  const what = element ? element.label : fullPage ? 'the whole page' : 'the visible page';
  if (!picture) throw new RefusedCommand(`${what} is not on the page now, so there is no picture of it.`);
  const { png, width, height } = picture;
  const path = writePicture(folder, name, png);
  return answerOf({
    page,
    news: newsOf(browser, eyes),
    did: `Saved ${what} as ${path} (${width}×${height}).`,
    more: {
      picture: { path, width, height, what },
      image: { data: Buffer.from(png).toString('base64'), mimeType: 'image/png' },
    },
  });
}
