import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { OWN_IDENTITY } from '../shared/codeNames.ts';
import { overlayTitle } from '../shared/i18n/messages.ts';
import { CARDS_PAGE } from '../shared/looks/window.ts';
import { languageForPages } from './computerLanguage.ts';
import { FIRST_SIZE } from './firstSize.ts';
import { servePageFile, WINDOW_PAGE } from './pageFiles.ts';
import { followRendererRecovery } from './rendererRecovery.ts';
import type { AddressAnswer, AddressHandler, WebView, WebWindow, WindowSize } from './webview/webview.ts';
import type { Theme } from './windowTheme.ts';

/**
 * Opens the app's one main window. Its page waits for the answers of whoever comes to answer it, and comes back from a
 * crash before that as well.
 */
export async function openMainWindow(
  webView: Pick<WebView, 'openWindow'>,
  pages: string,
  packaged: boolean,
): Promise<WebWindow> {
  const window = await webView.openWindow({
    address: WINDOW_PAGE + languageForPages(packaged),
    title: OWN_IDENTITY.name,
    size: FIRST_SIZE,
    pageScript: readFileSync(join(pages, 'preload.js'), 'utf8'),
  });
  followRendererRecovery(window);
  return window;
}

/** Of the cards' own window, beside whatever the person works in. */
const CARDS_SIZE: WindowSize = { width: 560, height: 760 };

/** Opens the cards in a window of their own, which the same page draws. */
export async function openCardsWindow(
  webView: Pick<WebView, 'openWindow'>,
  pages: string,
  packaged: boolean,
): Promise<WebWindow> {
  const window = await webView.openWindow({
    address: `${WINDOW_PAGE}${languageForPages(packaged)}&${CARDS_PAGE}`,
    title: overlayTitle(),
    size: CARDS_SIZE,
    pageScript: readFileSync(join(pages, 'preload.js'), 'utf8'),
  });
  followRendererRecovery(window);
  return window;
}

/**
 * Serves the pages at once, the window's own in the theme that it had last, and the documents of frames as soon as somebody
 * can.
 */
export function serveOwnAddresses(
  pages: string,
  frames: Promise<AddressHandler>,
  theme: Theme,
): AddressHandler {
  return async (request) => {
    const { address } = request;
    if (address.startsWith(WINDOW_PAGE)) return inTheme(await servePageFile(pages, address), theme);
    if (address.startsWith('app-page:')) return servePageFile(pages, address);
    return address.startsWith('app-frame:') ? (await frames)(request) : null;
  };
}

function inTheme(page: AddressAnswer | null, theme: Theme): AddressAnswer | null {
  return page && { ...page, body: String(page.body).replace('data-theme="dark"', `data-theme="${theme}"`) };
}
