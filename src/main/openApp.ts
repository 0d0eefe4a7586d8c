import { setTimeout as delay } from 'node:timers/promises';
import type { HostCapabilities } from '../core/host.ts';
import { openMainWindow, serveOwnAddresses } from './mainWindow.ts';
import type { OpenPage } from './openOutside.ts';
import { WINDOW_SCRIPT } from './pageFiles.ts';
import type { Voice } from './voice/voice.ts';
import type { AddressHandler, WebView, WebWindow } from './webview/webview.ts';
import type { WindowApp, WindowAppOptions } from './windowApp.ts';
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
  /** What hears speech on this computer. */
  readonly voice?: (() => Promise<Voice | undefined>) | undefined;
  readonly beside?: WindowAppOptions['beside'];
}

export interface OpenedApp extends Pick<WindowApp, 'shell' | 'quitAsked' | 'relaunch'> {
  /** Resolves when the core answers; rejects with the reason that it could not start. */
  readonly started: Promise<void>;
  /** Closes the windows, and resolves when the core has let go of the data folder. */
  readonly close: () => Promise<void>;
}

/** For a page that doesn't come: the program is there all the same, to tell why or to try again. */
const PAGE_WAIT_MS = 2_000;
/** The browser has been told what to open by then, and is busy with itself. */
const BROWSER_BEGUN_MS = 50;

/**
 * Opens the app's window, and the core behind it. The page comes first, since loading the program holds the thread that
 * serves it: the rest begins once the browser has the page's script, and is there by the time that it asks for anything.
 */
export async function openApp({
  webView,
  packaged,
  host,
  openPage,
  pages,
  theme = 'dark',
  voice,
  beside,
}: OpenAppOptions): Promise<OpenedApp> {
  const frames = Promise.withResolvers<AddressHandler>();
  const scriptTaken = Promise.withResolvers<void>();
  const serve = serveOwnAddresses(pages, frames.promise, theme);
  webView.serveAddresses(async (request) => {
    const answer = await serve(request);
    return answer && request.address === WINDOW_SCRIPT ? { ...answer, taken: scriptTaken.resolve } : answer;
  });
  const opening = openMainWindow(webView, pages, packaged);
  rehearseLink().catch((error) => console.error('[ambrovex] the link was not made ready:', error));
  try {
    await Promise.race([
      scriptTaken.promise,
      closed(opening),
      delay(PAGE_WAIT_MS, undefined, { ref: false }),
    ]);
    const { createWindowApp } = await import('./windowApp.ts');
    const hearing = await voice?.();
    const app = createWindowApp({ webView, host: await host(), openPage, pages, voice: hearing, beside });
    frames.resolve(app.serveFrames);
    app.follow(await opening);
    const started = app.shell.start();
    // Whoever waits for the core hears that it did not start.
    started.catch(() => {});
    const close = async () => {
      // With a long clip in hand it would live on, and a gigabyte with it.
      hearing?.recognizer.stop();
      await webView.dispose();
      await app.shell.dispose();
    };
    return { ...app, started, close };
  } catch (error) {
    await webView.dispose();
    throw error;
  }
}

/** The window will speak with its core over the link. The browser takes longer to start than making that ready does. */
async function rehearseLink(): Promise<void> {
  await delay(BROWSER_BEGUN_MS);
  const { rehearseConnection } = await import('../core/connection/rehearsal.ts');
  await rehearseConnection();
}

/** Resolves when the window is gone; rejects when it never opened. */
async function closed(opening: Promise<WebWindow>): Promise<void> {
  const window = await opening;
  if (!window.closed) await new Promise<void>((resolve) => window.on('closed', resolve));
}
