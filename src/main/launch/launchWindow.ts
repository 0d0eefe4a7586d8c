import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { makeOwnerOnlyFolder } from '../../core/common/ownerOnlyFile.ts';
import { clearPrivateTemp } from '../../core/storage/dataFolder/privacy.ts';
import { OWN_IDENTITY } from '../../shared/codeNames.ts';
import {
  programNoScreen,
  programNoScreenRun,
  programWindowLost,
  runFailed,
  runLinuxOnly,
} from '../../shared/i18n/messages.ts';
import { speakComputerLanguage } from '../computerLanguage.ts';
import { openOnScreen } from '../host/openOnScreen.ts';
import { type OpenedApp, openApp } from '../openApp.ts';
import { PAGES_FOLDER } from '../pageFiles.ts';
import { dataFolderOf, hostApp, type Program } from '../program.ts';
import { LET_GO_JOB_ARG, type RelaunchOptions, START_HERE_ARG, startAgain } from '../relaunch.ts';
import { RUN_WORDS } from '../run/runWords.ts';
import { ChromiumWebView } from '../webview/chromium/webView.ts';
import type { MessageBox, WebView } from '../webview/webview.ts';
import { isDataFolderSwitch } from './dataFolder.ts';
import { judgeDataFolder } from './judgeDataFolder.ts';
import { askPersonWord, oneWordAtATime, wordProfilePrivate } from './personWord.ts';
import { type TellPerson, takeDataFolder } from './takeDataFolder.ts';
import { answerLaunches } from './windowAsks.ts';

/** What a launch says where there is no screen to open a window on. */
export const NO_SCREEN_WORDS = () => [programNoScreen(), programNoScreenRun()];

/** Windows that nobody sees, for whoever tests the app or drives it from a program. */
const HEADLESS = '--headless';

/** Runs the app with its window until the person closes it, and answers the exit code. */
export async function launchWindow(program: Program): Promise<number> {
  speakComputerLanguage(program.packaged);
  const { args } = program;
  const { env, platform } = process;
  const headless = args.includes(HEADLESS);
  if (platform !== 'linux') return refuse([runLinuxOnly()]);
  if (!headless && !env.DISPLAY && !env.WAYLAND_DISPLAY) return refuse(NO_SCREEN_WORDS());

  const { dir } = dataFolderOf(program);
  const { refusal, privacy } = await judgeDataFolder(dir);
  if (refusal) {
    const { title, message } = refusal;
    if (!headless)
      await showBox({ type: 'warning', title: OWN_IDENTITY.name, message: title, detail: message });
    return refuse([title, message]);
  }
  makeOwnerOnlyFolder(dir);
  const signalled = nextStopSignal();
  const wordsFolder = wordProfilePrivate(platform, privacy) ? dir : null;
  const tell = headless ? async () => 'unshown' as const : personTeller(program, wordsFolder);
  const taken = await Promise.race([takeDataFolder(dir, tell), signalled]);
  if (taken === null || taken === 'came-forward') return 0;
  if (taken === 'left') return refuse(RUN_WORDS.alreadyOpen(dir));
  if (privacy?.temp) clearPrivateTemp(privacy.temp);

  const webView = new ChromiumWebView({
    profile: join(dir, 'browser'),
    headless,
    switches: engineSwitches(args),
  });
  const endAsks = answerLaunches(dir, () => void webView.windows[0]?.show());
  try {
    const end = await runWithWindow(webView, program, signalled, headless);
    if (end.relaunch) process.once('exit', () => startAgain(args, end.relaunch ?? {}));
    return end.exitCode;
  } finally {
    endAsks();
    taken();
  }
}

interface WindowEnd {
  readonly exitCode: number;
  readonly relaunch?: RelaunchOptions;
}

/** The app from its window's opening until it has closed everything, for whatever reason. */
async function runWithWindow(
  webView: WebView,
  program: Program,
  signalled: Promise<null>,
  headless: boolean,
): Promise<WindowEnd> {
  const lost = new Promise<string>((resolve) => {
    webView.onLost((reason) => resolve(programWindowLost({ reason })));
  });
  let app: OpenedApp;
  try {
    const host = async () => {
      const { linuxHost } = await import('../host/linuxHost.ts');
      return linuxHost(hostApp(program));
    };
    app = await openApp({ webView, host, openPage: openOnScreen, pages: PAGES_FOLDER });
  } catch (error) {
    return { exitCode: refuse([reasonOf(error)]) };
  }
  const notStarted = new Promise<string>((resolve) => {
    app.started.catch((error) => resolve(runFailed({ reason: reasonOf(error) })));
  });
  const end = await Promise.race([app.quitAsked, signalled, lost, notStarted]);
  if (typeof end === 'string') {
    refuse([end]);
    if (webView.windows.length > 0 && !headless) {
      await webView.askMessage({ type: 'error', title: OWN_IDENTITY.name, message: end });
    }
  }
  await app.close();
  if (typeof end === 'string') return { exitCode: 1 };
  return end ? { exitCode: 0, relaunch: end } : { exitCode: 0 };
}

/** A second signal ends the process at once. */
function nextStopSignal(): Promise<null> {
  return new Promise((resolve) => {
    for (const signal of ['SIGTERM', 'SIGINT'] as const) process.once(signal, () => resolve(null));
  });
}

/** Says words through copies of this program, one at a time. */
function personTeller({ args, packaged }: Program, wordsFolder: string | null): TellPerson {
  const launcher = { program: process.execPath, args: packaged ? [] : args.slice(0, 1) };
  const inTurn = oneWordAtATime();
  return (word, signal, isWanted = () => true) =>
    inTurn(async () => (isWanted() ? askPersonWord(word, launcher, wordsFolder, signal) : null));
}

/** What stood on the command line for the browser, such as which display system to draw on. */
function engineSwitches(args: readonly string[]): readonly string[] {
  const own: readonly string[] = [HEADLESS, START_HERE_ARG, LET_GO_JOB_ARG];
  return args.filter((arg) => arg.startsWith('--') && !own.includes(arg) && !isDataFolderSwitch(arg));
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
  await webView.dispose();
  await rm(profile, { recursive: true, force: true });
}

function reasonOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

function refuse(lines: readonly string[]): number {
  for (const line of lines) console.error(line);
  return 1;
}
