import type { TaskBrowserCommandResult } from '../../../shared/browser/crewmateBrowser.ts';
import { settledWithin } from '../../common/settledWithin.ts';
import { type OpenBrowser, type OpenPage, siteOf } from '../openBrowser.ts';
import type { RequestRow } from '../pageLog.ts';
import { type CrewEyes, eyesFor } from '../reading/crewEyes.ts';
import { controlOf } from './elementOf.ts';
import { type ActionHost, type PageAction, PageActions, WAIT_POLL_MS } from './pageActions.ts';
import { type PageReading, pageNamed, readPage, showPage } from './pageReading.ts';

/** How long a page that an action opened is waited for. */
const PAGE_ARRIVES_MS = 5_000;

/** Does one thing on the selected page, and answers with what came of it. */
export async function actOnPage(
  browser: OpenBrowser,
  action: PageAction,
  host: Pick<ActionHost, 'signal' | 'pause' | 'files' | 'done'>,
): Promise<TaskBrowserCommandResult> {
  const { selected: entry } = browser;
  const { book, answered } = entry;
  let did = '';
  const actions = new PageActions(entry, {
    ...host,
    size: () => browser.size,
    element: (ref) => controlOf(browser, ref),
    options: (options) => options.map(eyesFor(browser).words),
    done: (words) => {
      did = words;
      host.done(words);
    },
  });
  const { url } = entry;
  const asked = new Set(entry.log.requests);
  // Where the page goes until it is read is the action's doing, and no news.
  entry.loading = true;
  try {
    await actions.act(action);
    if (browser.arrival) await settledWithin(browser.arrival, PAGE_ARRIVES_MS);
    browser.arrival = undefined;
    if (browser.selected !== entry) await arrived(browser.selected, host);
    const reading = await readPage(browser, host.signal);
    const isMoved = entry.page.url() !== '' && (entry.book !== book || entry.url !== url);
    const sent = entry.log.awaited.filter((row) => row.method !== 'GET' && !asked.has(row));
    const where = isMoved ? movedWords(reading, entry) : notMovedWords(sent, eyesFor(browser));
    const isScroll = action.action === 'scroll';
    const isSame = reading.entry === entry && entry.book === book && answered !== undefined;
    const ask = isScroll ? 'screen' : isSame ? undefined : 'top';
    return showPage(reading, ask && { kind: ask }, {
      did: isScroll ? `${did}.` : `${did}. ${where}`,
      isAction: true,
    });
  } finally {
    entry.loading = false;
  }
}

/** Waits until a page that a site opened shows the document that it was opened for. */
async function arrived(page: OpenPage, { pause }: Pick<ActionHost, 'pause'>): Promise<void> {
  const isOnItsWay = () => page.isArriving && siteOf(page.lastUrl) !== '';
  for (let waited = 0; isOnItsWay() && waited < PAGE_ARRIVES_MS; waited += WAIT_POLL_MS)
    await pause(WAIT_POLL_MS);
  await page.page.settle().catch(() => {});
}

function movedWords({ browser, entry, page }: PageReading, acted: OpenPage): string {
  const { title, url } = entry === acted ? page : pageNamed(browser, acted);
  return `The page moved to ${url}: "${title}".`;
}

/** What a page has sent without leaving is named, so that nobody sends it again. */
function notMovedWords(sent: readonly Readonly<RequestRow>[], eyes: CrewEyes): string {
  const [row] = sent;
  if (!row) return 'The page did not move.';
  const request = `${row.method} ${eyes.address(row.url)}`;
  return `The page did not move, and still waits for the answer to ${request}: wait for that before you do it again.`;
}
