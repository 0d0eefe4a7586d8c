/*
 * Joins the shell, the windows' events, notices, frames, keys and request handlers into one app
 * object. A page's request comes in through `answerRequests` and is answered by `answerPages` over
 * the shell and the handlers; what the core tells goes out through `tell`, where the kept theme
 * and the notifier see it before the windows do. A window gets its keys, frames and part in
 * quitting when `follow` is called with it. Quitting, relaunching, updating and the closing of the
 * last window all resolve the one `quitAsked` promise, so the first of them decides how the app
 * ends.
 */
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { dataPath } from '../core/common/dataFolder.ts';
import type { HostCapabilities } from '../core/host.ts';
import { appUpdates } from '../core/update/appUpdates.ts';
import { NO_CREW } from '../core/update/crewWork.ts';
import { cardsSnapshotSchema } from '../shared/cards/card.ts';
import { currentLanguage } from '../shared/i18n/language.ts';
import type { AnyCommandId } from '../shared/keyboard/commands.ts';
import { CardOverlay } from './cardOverlay.ts';
import { speakChosenLanguage } from './computerLanguage.ts';
import { readFrameLib } from './frames/frameLib.ts';
import { FrameMountRegistry } from './frames/frameMounts.ts';
import { handleFrameProtocol } from './frames/frameProtocol.ts';
import { panelFilesFrom } from './frames/panelFilesFrom.ts';
import { CardNotifier } from './host/cardNotifier.ts';
import { cardNotices } from './host/notifications.ts';
import { secretRecoveryFiles } from './host/secrets/recoveryFiles.ts';
import { appHandlers } from './ipc/appHandlers.ts';
import { cardFileHandlers } from './ipc/cardFileHandlers.ts';
import { chooseHandlers } from './ipc/chooseHandlers.ts';
import { downloadsFolder } from './ipc/downloads.ts';
import { frameHandlers } from './ipc/frameHandlers.ts';
import type { HostHandlers } from './ipc/hostHandlers.ts';
import { answerPages } from './ipc/requestBridge.ts';
import { SavedCardFileStore } from './ipc/savedCardFiles.ts';
import { windowHandlers } from './ipc/windowHandlers.ts';
import { installedKeys } from './keyboard/installedKeys.ts';
import { createPanelKeys } from './keyboard/panelKeys.ts';
import { followWindowCommands, type WindowCommands } from './keyboard/windowCommands.ts';
import { isSizeCommand, windowSizeCommands } from './keyboard/windowSize.ts';
import { openCardsWindow } from './mainWindow.ts';
import type { OpenPage } from './openOutside.ts';
import type { RelaunchOptions } from './relaunch.ts';
import { lockdownNavigation } from './security/lockdownNavigation.ts';
import { type BesideCommand, Shell } from './shell.ts';
import { startHome } from './startHome.ts';
import { followVoiceKeys, type Voice, voiceHandlers } from './voice/voice.ts';
import type { AddressHandler, WebView, WebWindow } from './webview/webview.ts';
import { windowEvents } from './windowEvents.ts';
import { keepTheme } from './windowTheme.ts';

export interface WindowAppOptions {
  readonly webView: WebView;
  /** What this computer gives the core; the windows add their notices and the frame library. */
  readonly host: HostCapabilities;
  readonly openPage: OpenPage;
  /** Where the built pages lie. */
  readonly pages: string;
  /**
   * Without it the core gets no `voice` key at all, while `voiceHandlers` are still made, from
   * undefined.
   */
  readonly voice?: Voice | undefined;
  /** Present where a command run holds the data folder. */
  readonly beside?: BesideCommand | undefined;
}

export interface WindowApp {
  readonly shell: Shell;
  readonly serveFrames: AddressHandler;
  /** Gives a window of the app everything that belongs to it. */
  readonly follow: (window: WebWindow) => void;
  /** Resolves when the person has closed the last window or asked the app to quit; with how to start it again, if so. */
  readonly quitAsked: Promise<RelaunchOptions | null>;
  /** Ends the app, and starts it again once it has let go of everything. */
  readonly relaunch: (options?: RelaunchOptions) => void;
}

/** Puts together what stands behind the app's windows. Nothing is started by this. */
export function createWindowApp(options: WindowAppOptions): WindowApp {
  const { webView, openPage, pages, voice, beside } = options;
  // A promise settles once, so a later call of `end` changes nothing. Null means quit; an object,
  // even the empty `{}`, means start again.
  const { promise: quitAsked, resolve: end } = Promise.withResolvers<RelaunchOptions | null>();
  const quit = () => end(null);
  // Whoever puts the next version in place starts it too.
  const host: HostCapabilities = { ...options.host, endForUpdate: quit };
  const { userDataDir, platform, version } = host.app;
  const events = windowEvents(webView);
  const notifications = cardNotices(webView);
  const notifier = new CardNotifier({
    enabled: () => notifications.supported,
    // One focused window is enough: the notifier asks about the app as a whole, not about the
    // window that shows the cards.
    focused: () => webView.windows.some(({ focused }) => focused),
    // The captain may have changed their mind in words, which no window hears of.
    show: (notice) => {
      // `shell` is declared further down. This works because the body runs when a notice is due,
      // which is after the shell was made; calling it while this function still builds would
      // throw.
      shell.dispatch('amx:settings:notifications:get', []).then(
        (isWanted) => isWanted && notifications.show(notice),
        (error) => console.error('[ambrovex] a notice was not shown:', error),
      );
    },
  });
  const frameLib = readFrameLib(pages);
  const shell: Shell = new Shell({
    app: host.app,
    beside,
    windows: {
      restart: () => {
        // Another home's cards are no news.
        notifier.forget();
        // Each reload catches its own failure, so one window that cannot reload does not keep the
        // others from it.
        for (const window of webView.windows) {
          window.reload().catch((error) => console.error('[ambrovex] a window stayed as it was:', error));
        }
      },
      relaunch: (how = {}) => end(how),
      openPage,
      updates: () => appUpdates({ host, crew: NO_CREW, openPage, now: Date.now }),
      speak: (language) => void speakChosenLanguage(host.app.packaged, language),
    },
    // The order of the spreads matters: `host` comes first, so that the keys after it win. `app`
    // is copied with `ownWindow` added, which leaves the `host.app` that the shell holds
    // unchanged.
    startCore: async () => {
      const core = await startHome({
        ...host,
        app: { ...host.app, ownWindow: true },
        startAgain: () => end({}),
        notifications,
        ...(voice && { voice: voice.model }),
        // With no window the answer is 'hidden'; with two windows of which one has the focus it is
        // 'front'; with two that both lack it, 'open'.
        windowState: () => {
          if (webView.windows.length === 0) return 'hidden';
          return webView.windows.some(({ focused }) => focused) ? 'front' : 'open';
        },
        frameLib,
        secretRecoveryFiles: secretRecoveryFiles(webView),
      });
      // Keeps the theme of the home that has just started without waiting for a preferences push,
      // so the next start draws in it even if nobody changes a setting.
      keepTheme(userDataDir, core.services.preferences.get().appearance.theme);
      return core;
    },
    // The push stays one tuple here instead of being taken apart, because the check of `push[0]`
    // is what tells the compiler the type of `push[1]`.
    tell: (...push) => {
      if (push[0] === 'amx:shell:preferences') keepTheme(userDataDir, push[1].appearance.theme);
      if (push[0] === 'amx:cards') notifier.observe(push[1]);
      events.tell(...push);
    },
  });
  // Asked anew at each use, since the shell may have no preferences yet. Whoever calls it has to
  // cope with undefined, as `look` does by falling back to 'dark', the same theme that `lastTheme`
  // falls back to.
  const preferences = () => shell.preferences;

  const frames = new FrameMountRegistry({
    look: () => ({
      theme: preferences()?.get().appearance.theme ?? 'dark',
      language: currentLanguage(),
    }),
    panels: {
      version,
      pins: frameLib.pins,
      files: panelFilesFrom((request) => shell.dispatch('amx:plugins:files', [request])),
      pinsOf: async () => undefined,
    },
  });
  const keySystem = platform === 'darwin' ? 'mac' : 'ctrl';
  // Handed on as a function, not as a value, so that keys saved later can be read without building
  // the bindings again.
  const savedKeys = () => preferences()?.keymap().saved;
  const bindings = installedKeys(savedKeys, keySystem);
  const panelKeys = createPanelKeys(savedKeys, keySystem);
  const changeSize = windowSizeCommands(shell);
  // Weak keys let a closed window be collected without anybody removing its entry. A window that
  // was not followed has no entry, so readers must expect undefined.
  const commands = new WeakMap<WebWindow, WindowCommands>();
  // Size commands are carried out here through the shell; every other command goes to the page of
  // the window in which the key was pressed.
  const run = (window: WebWindow, command: AnyCommandId) => {
    if (!isSizeCommand(command)) window.push('amx:keyboard:command', { command });
    else changeSize(command).catch((error) => console.error('[ambrovex] the size stayed:', error));
  };

  // Meant to be called once for each window, as every call adds its listeners again.
  const follow = (window: WebWindow) => {
    lockdownNavigation(window, openPage);
    frames.followPage(window);
    followVoiceKeys(window);
    const keys = {
      bindings,
      panels: () => panelKeys.of(window),
      run: (command: AnyCommandId) => run(window, command),
    };
    commands.set(window, followWindowCommands(window, keys));
    // Looks at all windows, not just the one whose event came, so a blur does not report the app
    // as left while another window has the focus.
    const tellFront = () => shell.windowFront(webView.windows.some(({ focused }) => focused));
    // Inside `follow` this name hides the outer `end`, which resolves `quitAsked`; the outer one
    // is reached through `quit`.
    const end = () => {
      // Holds whether or not the closed window is still in the list: `every` is true for a list of
      // just this window and for an empty one. With a second window open it is false and the app
      // goes on.
      tellFront();
      // Whoever hears that the windows were lost, not closed, hears it first.
      if (webView.windows.every((other) => other === window)) setImmediate(quit);
    };
    window.on('focus', tellFront);
    window.on('blur', tellFront);
    window.on('closed', end);
    // The person may have come to it, or closed it, before there was anybody to follow it.
    if (window.closed) end();
    else if (window.focused) tellFront();
  };

  const overlay = new CardOverlay({
    openWindow: async () => {
      // The window may be closed while this is awaited; `follow` checks for that itself.
      const window = await openCardsWindow(webView, pages, host.app.packaged);
      follow(window);
      return window;
    },
  });

  const openPath = (path: string) => openPage(pathToFileURL(path).href);
  const handlers: HostHandlers = {
    ...appHandlers({ shell, openPage, openPath, flushEvents: events.flush, quit }),
    ...cardFileHandlers({
      shell,
      saved: new SavedCardFileStore(dataPath(userDataDir, 'saved-card-files')),
      system: { openPath, showItemInFolder: (path) => openPath(dirname(path)) },
      downloads: () => downloadsFolder(homedir(), process.env),
    }),
    ...chooseHandlers(shell, webView),
    ...frameHandlers(frames),
    ...voiceHandlers(voice),
    ...windowHandlers({
      notices: notifications,
      commandsOf: (window) => commands.get(window),
      panelKeys,
      overlay,
      platform,
    }),
  };
  const answer = answerPages(shell, handlers);
  webView.answerRequests(async (request) => {
    const answered = await answer(request);
    // For another channel this is false, and for an answer of the wrong shape `data` is undefined;
    // the notifier is seeded in neither case, and the page gets its answer unchanged.
    const listed = request.channel === 'amx:cards:list' && cardsSnapshotSchema.safeParse(answered).data;
    if (listed) notifier.seed(listed);
    // The person may press a new key at once.
    if (request.channel === 'amx:settings:keys:set') {
      // The answer waits until the keys of all windows are renewed. A window without commands adds
      // undefined, which `Promise.all` accepts.
      await Promise.all(webView.windows.map((window) => commands.get(window)?.refresh()));
    }
    return answered;
  });
  const serveFrames = handleFrameProtocol({
    mounts: frames,
    shell,
    lib: frameLib,
    fontsDir: join(pages, 'window/fonts'),
  });
  return { shell, serveFrames, follow, quitAsked, relaunch: (how = {}) => end(how) };
}
