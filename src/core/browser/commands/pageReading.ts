import type { TaskBrowserCommandResult } from '../../../shared/browser/crewmateBrowser.ts';
import { oneLine } from '../../../shared/common/oneLine.ts';
import type { OpenBrowser, OpenPage } from '../openBrowser.ts';
import { changesOf } from '../reading/changes.ts';
import { type CrewEyes, eyesFor } from '../reading/crewEyes.ts';
import { type OutlineLine, outlinePage } from '../reading/outline.ts';
import { type WindowAsk, windowOf } from '../reading/outlineWindow.ts';
import type { SeenPage } from '../reading/seenPage.ts';
import { type AnswerParts, answerOf } from './answers.ts';
import { newsOf } from './newsWords.ts';

/** A browser's selected page, as its crewmate may read it. */
export interface PageReading {
  readonly browser: OpenBrowser;
  readonly entry: OpenPage;
  readonly eyes: CrewEyes;
  readonly seen: SeenPage;
  readonly lines: readonly OutlineLine[];
  readonly page: NonNullable<TaskBrowserCommandResult['page']>;
}

export async function readPage(browser: OpenBrowser, signal: AbortSignal): Promise<PageReading> {
  for (;;) {
    const entry = browser.selected;
    const { book } = entry;
    const nodes = await entry.page.nodes();
    signal.throwIfAborted();
    // What was read as the page moved is of no document that it shows.
    if (browser.selected !== entry || entry.book !== book) continue;
    const eyes = eyesFor(browser);
    const seen = eyes.page(nodes, book);
    const url = eyes.address(entry.url);
    const { lines, controls } = outlinePage(seen.nodes, book, url);
    // The document names itself before its browser has heard of it.
    const title =
      seen.nodes.find(({ role }) => role === 'RootWebArea')?.name || eyes.words(entry.page.title());
    const page = {
      ...{ title: oneLine(title), url, controls, errors: entry.log.errors },
      ...(book.number !== undefined && { refs: `g${book.number}` }),
    };
    return { browser, entry, eyes, seen, lines, page };
  }
}

/** A page by its title and address, for lists of pages. */
export function pageNamed(
  browser: OpenBrowser,
  { page, url }: OpenPage,
): { readonly title: string; readonly url: string } {
  const eyes = eyesFor(browser);
  return { title: oneLine(eyes.words(page.title())), url: eyes.address(url) };
}

/** An answer that shows a part of the page, or, without an ask, what changed in it since the last one. */
export function showPage(
  reading: PageReading,
  ask: WindowAsk | undefined,
  { shown = [], ...parts }: Omit<AnswerParts, 'page'> = {},
): TaskBrowserCommandResult {
  const { browser, entry, eyes, lines, page } = reading;
  const before = entry.answered;
  const now = lines.map(({ text }) => text);
  entry.answered = now;
  const news = [...(parts.news ?? []), ...newsOf(browser, eyes)];
  if (!ask && before) return answerOf({ ...parts, news, page, shown: [...shown, ...changesOf(before, now)] });
  const window = windowOf(lines, ask ?? { kind: 'top' });
  return answerOf({ ...parts, news, page, shown: [...shown, ...window.lines], next: window.next });
}
