import { browserCommand } from '../../../shared/browser/browserCommand.ts';
import type { LoadOutcome } from '../../../shared/browser/engine.ts';
import { FORM_RESEND, NO_HISTORY, REFUSED_BY_CORE } from '../../../shared/browser/engine.ts';
import { isLoopbackHost } from '../destinations.ts';
import type { OpenBrowser } from '../openBrowser.ts';
import { eyesFor } from '../reading/crewEyes.ts';
import { refusalsOf } from './newsWords.ts';
import { RefusedCommand } from './refusedCommand.ts';

/** Has a page go somewhere for the crewmate, so that its move is no news. Throws why it didn't come to anything. */
export async function loaded(
  browser: OpenBrowser,
  url: string,
  go: () => Promise<LoadOutcome>,
): Promise<Extract<LoadOutcome, { ok: true }>> {
  const { selected: entry } = browser;
  entry.loading = true;
  try {
    const outcome = await go();
    if (!outcome.ok) {
      throw new RefusedCommand(
        [failureWords(url, outcome.code), ...refusalsOf(browser, eyesFor(browser))].join('\n'),
      );
    }
    // A document that goes on to another one at once isn't there yet.
    await entry.page.settle();
    return outcome;
  } finally {
    entry.loading = false;
  }
}

/** Codes of a connection that found nobody, from either engine and the guard between. */
const NOBODY = /REFUSED$|EMPTY_RESPONSE|TUNNEL_CONNECTION_FAILED|UNREACHABLE|TIMED_OUT/;

function failureWords(url: string, code: string): string {
  if (code === NO_HISTORY) return 'There is no page to go to in that direction.';
  if (code === FORM_RESEND) {
    return 'Did not reload: this page is the answer to a form that was sent, and loading it again would send the form again. Open the address of the page that you need instead.';
  }
  if (code === REFUSED_BY_CORE) {
    return `${url} leads to an address that task browsers don't reach, so nothing was loaded.`;
  }
  const { hostname = '' } = URL.parse(url) ?? {};
  if (isLoopbackHost(hostname) && NOBODY.test(code)) {
    return `Nothing answered at ${url}. Start the project's server first, then open it again; ${browserCommand(`open ${url} --start "<command>" --within <seconds>`)} does both.`;
  }
  return `${url} did not open: ${code}.`;
}
