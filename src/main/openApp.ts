import type { HostCapabilities } from '../core/host.ts';
import { openMainWindow, serveOwnAddresses } from './mainWindow.ts';
import type { OpenPage } from './openOutside.ts';
import { WINDOW_SCRIPT } from './pageFiles.ts';
import type { AddressHandler, WebView } from './webview/webview.ts';
import type { WindowApp } from './windowApp.ts';
import type { Theme } from './windowTheme.ts';

export interface OpenAppOptions {
  readonly webView: WebView;
  /** An installed build, not a run from source. */
  readonly packaged: boolean;
  /** What this computer gives the core; the windows add their notices. */
  readonly host: () => Promise<HostCapabilities>;
  readonly openPage: OpenPage;
  /** Where the built pages lie. */
  readonly pages: string;
  /** What the window begins in, until the core tells its look. */
  readonly theme?: Theme;
}

export interface OpenedApp extends Pick<WindowApp, 'shell' | 'quitAsked' | 'relaunch'> {
  /** Resolves when the core answers; rejects with the reason that it could not start. */
  readonly started: Promise<void>;
  /** Closes the windows, and resolves when the core has let go of the data folder. */
  readonly close: () => Promise<void>;
}

/**
 * Opens the app's window, and the core behind it. The browser starts first: while it does, there is time to load
 * everything else. The core starts once the page has its script, which runs meanwhile: earlier, it would take the time
 * that the first frame needs.
 */
export async function openApp({
  webView,
  packaged,
  host,
  openPage,
  pages,
  theme = 'dark',
}: OpenAppOptions): Promise<OpenedApp> {
  const frames = Promise.withResolvers<AddressHandler>();
  const scriptServed = Promise.withResolvers<void>();
  const serve = serveOwnAddresses(pages, frames.promise, theme);
  webView.serveAddresses(async (request) => {
    const answer = await serve(request);
    if (request.address === WINDOW_SCRIPT) scriptServed.resolve();
    return answer;
  });
  const opening = openMainWindow(webView, pages, packaged);
  // Whoever waits for the window hears that it did not open.
  opening.catch(() => {});
  const { createWindowApp } = await import('./windowApp.ts');
  const app = createWindowApp({ webView, host: await host(), openPage, pages });
  frames.resolve(app.serveFrames);
  const started = scriptServed.promise.then(() => app.shell.start());
  started.catch(() => {});
  const close = async () => {
    await webView.dispose();
    await app.shell.dispose();
  };
  try {
    app.follow(await opening);
  } catch (error) {
    await close();
    throw error;
  }
  return { ...app, started, close };
}
