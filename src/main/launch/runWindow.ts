/*
 * Carries a launch from a judged data folder to its exit code. `runWindow` uses the folder lock it
 * was given or waits for one, and may settle for a place beside a command run instead.
 * `runWithWindow` then keeps the app open until a quit, a stop signal, a lost window or a failed
 * start. The lock outlives the app, and a complaint or a restart comes only after it is let go.
 * Message boxes use a throwaway browser profile, so they need nothing from the data folder.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { clearPrivateTemp, type DataFolderPrivacy } from '../../core/storage/dataFolder/privacy.ts';
import { OWN_IDENTITY } from '../../shared/codeNames.ts';
import { errorWords } from '../../shared/common/errorWords.ts';
import { programWindowLost } from '../../shared/i18n/messages.ts';
import { besideCommand } from '../beside/besideCommand.ts';
import type { AwaitedRun } from '../beside/besideRun.ts';
import { openOnScreen } from '../host/openOnScreen.ts';
import { type OpenedApp, openApp } from '../openApp.ts';
import { PAGES_FOLDER } from '../pageFiles.ts';
import { withSources } from '../pageSources.ts';
import { dataFolderOf, hostApp, type Program } from '../program.ts';
import { type RelaunchOptions, relaunchArgs, startAgain } from '../relaunch.ts';
import { RUN_WORDS } from '../run/runWords.ts';
import { argsThroughStarter, followsRun, savedDataOpen } from '../starter.ts';
import { startFailure } from '../startFailure.ts';
import type { LaunchedBrowser, LaunchOptions } from '../webview/chromium/launchBrowser.ts';
import { ChromiumWebView } from '../webview/chromium/webView.ts';
import type { MessageBox, WebView } from '../webview/webview.ts';
import { lastTheme } from '../windowTheme.ts';
import type { FolderRefusal } from './judgeDataFolder.ts';
import { askPersonWord, oneWordAtATime, wordProfilePrivate } from './personWord.ts';
import { type TellPerson, takeBeside, takeDataFolder } from './takeDataFolder.ts';
import { answerLaunches } from './windowAsks.ts';

/** What a launch has settled before the program is loaded. */
export interface SettledLaunch {
  readonly program: Program;
  readonly privacy: DataFolderPrivacy | undefined;
  /** Lets the data folder go; absent where somebody else holds it. */
  readonly letGo: (() => void) | undefined;
  readonly beside: AwaitedRun;
  readonly browser: LaunchOptions;
  /** The browser that is on its way, where the folder was free. */
  readonly launched: LaunchedBrowser | null;
  /** Resolves when a signal asks the process to end. */
  readonly signalled: Promise<null>;
}

/** Runs the app with its window until the person closes it, and answers the exit code. */
export async function runWindow(launch: SettledLaunch): Promise<number> {
  const { program, privacy, beside, browser, launched, signalled } = launch;
  const { dir } = dataFolderOf(program);
  // With no lock in hand this can wait as long as another holder stays, so a stop signal may win
  // the race. It yields null, which ends the launch with 0 like a window that came forward.
  const taken = launch.letGo ?? (await Promise.race([takeHeldFolder(launch), signalled]));
  if (taken === null || taken === 'came-forward') return 0;
  if (taken === 'left') return refuse(RUN_WORDS.alreadyOpen(dir));
  // A lock on the folder itself is a plain function, while a place beside a run is an object with
  // `letGoBeside`.
  const isBeside = typeof taken === 'object';
  // Beside a run the folder still belongs to that run, so its private temp is left alone.
  if (privacy?.temp && !isBeside) clearPrivateTemp(privacy.temp);

  const webView = new ChromiumWebView({
    ...browser,
    launched,
    log: (line) => console.error(`[window] ${withSources(line, PAGES_FOLDER)}`),
  });
  // Must follow the taking of the folder, because `answerLaunches` deletes and recreates the asks
  // folder inside it. An ask that arrives before the first window exists is answered but shows
  // nothing.
  const endAsks = answerLaunches(isBeside ? beside.folder : dir, () => void webView.windows[0]?.show());
  let end: WindowEnd;
  try {
    end = await runWithWindow(webView, program, signalled, isBeside);
  } finally {
    // The asks folder goes while the lock is still held; the other way round, this could delete
    // the one that the next holder has just made.
    endAsks();
    if (isBeside) taken.letGoBeside();
    else taken();
  }
  const { exitCode, relaunch, complaint } = end;
  if (complaint && !browser.headless) {
    const box = { type: 'error', title: OWN_IDENTITY.name, message: complaint } as const;
    await Promise.race([showBox(box), signalled]);
  }
  // Waits for the process to exit, so the new start does not overlap with this one.
  if (relaunch) process.once('exit', () => startAgain(program.path, argsThroughStarter(program), relaunch));
  return exitCode;
}

/** Tells the person why a folder is not opened. */
export async function refuseFolder({ title, message }: FolderRefusal, headless: boolean): Promise<number> {
  if (!headless) {
    await showBox({ type: 'warning', title: OWN_IDENTITY.name, message: title, detail: message });
  }
  return refuse([title, message]);
}

/**
 * `relaunch` and `complaint` never come together: the first follows a quit, the second a failure.
 */
interface WindowEnd {
  readonly exitCode: number;
  readonly relaunch?: RelaunchOptions;
  /** What the person must hear, whose window has gone. */
  readonly complaint?: string;
}

/** The app from its window's opening until it has closed everything, for whatever reason. */
async function runWithWindow(
  webView: WebView,
  program: Program,
  signalled: Promise<null>,
  isBeside: boolean,
): Promise<WindowEnd> {
  const lost = new Promise<string>((resolve) => {
    webView.onLost((reason) => resolve(programWindowLost({ reason })));
  });
  // Tells a failure that follows the disposal below from a real one: after a stop signal, a
  // failing `openApp` gives exit code 0 and prints nothing.
  let isStopped = false;
  signalled.then(() => {
    isStopped = true;
    // Otherwise a window that is still on its way would be waited for.
    return webView.dispose();
  });
  let app: OpenedApp;
  try {
    // Imported inside the function, so these modules load only once `openApp` calls for the host.
    const host = async () => {
      const { linuxHost } = await import('../host/linuxHost.ts');
      const { packageInstaller } = await import('../installed/askToInstall.ts');
      const { entryContextOf, startsAtLogin } = await import('../startEntry/startEntry.ts');
      return {
        ...linuxHost(hostApp(program)),
        watchdog: program.watchdog,
        ...(program.packaged && {
          packageInstaller: packageInstaller([program.path, ...relaunchArgs(program.args, {})]),
        }),
        startAtLogin: (set?: boolean) => startsAtLogin(entryContextOf(program), set),
      };
    };
    const { packaged, speechModel } = program;
    const voice = async () => {
      const { createVoice } = await import('../voice/voice.ts');
      return createVoice(dataFolderOf(program).dir, speechModel);
    };
    const theme = lastTheme(dataFolderOf(program).dir);
    app = await openApp({
      webView,
      packaged,
      host,
      openPage: openOnScreen,
      pages: PAGES_FOLDER,
      theme,
      voice,
      ...(isBeside && { beside: besideCommand(program) }),
    });
  } catch (error) {
    return { exitCode: isStopped ? 0 : refuse([errorWords(error)]) };
  }
  // Stays pending after a good start, so it can win the race below only by a failure.
  const notStarted = new Promise<string>((resolve) => {
    app.started.catch((error) => resolve(startFailure(error)));
  });
  // Also a window that shows another steerwright proves its version, though it opens no record here.
  const { starter } = program;
  if (starter && isBeside) followsRun(starter);
  // The failure is already reported through `notStarted`; the empty catch only keeps this second
  // chain from rejecting unhandled.
  if (starter) app.started.then(() => savedDataOpen(starter)).catch(() => {});
  // The kind of value tells the outcome: a string is a failure's words, null is the stop signal,
  // and an object holds the options for a restart.
  const end = await Promise.race([app.quitAsked, signalled, lost, notStarted]);
  await app.close();
  if (typeof end === 'string') return { exitCode: refuse([end]), complaint: end };
  return end ? { exitCode: 0, relaunch: end } : { exitCode: 0 };
}

function takeHeldFolder({ program, privacy, browser, beside }: SettledLaunch) {
  const { dir } = dataFolderOf(program);
  // Null makes `askPersonWord` answer 'unshown' without starting a copy.
  const wordsFolder = wordProfilePrivate(browser.platform, privacy) ? dir : null;
  const tell = browser.headless ? async () => 'unshown' as const : personTeller(program, wordsFolder);
  return beside.isAwaited ? takeBeside(beside.folder, tell) : takeDataFolder(dir, tell, beside);
}

/** Says words through copies of this program, one at a time. */
function personTeller({ args, path, packaged }: Program, wordsFolder: string | null): TellPerson {
  // Unpackaged, the first argument is the program's entry and must be repeated: `['entry.ts',
  // '--headless']` gives `['entry.ts']`.
  const launcher = { program: path, args: packaged ? [] : args.slice(0, 1) };
  const inTurn = oneWordAtATime();
  // `isWanted` is asked when the turn comes, not when the call is made, so a word that went stale
  // in the queue starts no copy.
  return (word, signal, isWanted = () => true) =>
    inTurn(async () => (isWanted() ? askPersonWord(word, launcher, wordsFolder, signal) : null));
}

/** Tells the person something from a browser profile that is gone afterwards. */
async function showBox(box: MessageBox): Promise<void> {
  const profile = await mkdtemp(join(tmpdir(), 'ambrovex-box-'));
  const webView = new ChromiumWebView({ profile });
  try {
    await webView.askMessage(box);
  } catch (error) {
    console.error('[ambrovex] no window could tell it:', error);
  }
  // The browser is disposed of before its profile is deleted, also when the box failed.
  await webView.dispose();
  await rm(profile, { recursive: true, force: true });
}

function refuse(lines: readonly string[]): number {
  for (const line of lines) console.error(line);
  return 1;
}
