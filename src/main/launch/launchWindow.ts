import { existsSync } from 'node:fs';
import { dataPath } from '../../core/common/dataFolder.ts';
import { resetMarkPath } from '../../core/reset/resetMarkPath.ts';
import { OWN_IDENTITY } from '../../shared/codeNames.ts';
import { programNoScreen, programNoScreenRun, runLinuxOnly } from '../../shared/i18n/messages.ts';
import { besideRunOf } from '../beside/besideRun.ts';
import { speakComputerLanguage } from '../computerLanguage.ts';
import { FIRST_SIZE } from '../firstSize.ts';
import { dueHandOver } from '../handOver/dueHandOver.ts';
import { dataFolderOf, type Program } from '../program.ts';
import { LET_GO_JOB_ARG, START_HERE_ARG } from '../relaunch.ts';
import { onStopSignal } from '../stopSignals.ts';
import { blankAddress, launchBrowser } from '../webview/chromium/launchBrowser.ts';
import { DARK_SWITCH } from '../webview/chromium/switches.ts';
import { lastTheme } from '../windowTheme.ts';
import { isDataFolderSwitch } from './dataFolder.ts';
import { holdDataFolder } from './folderLock.ts';
import { judgeDataFolder } from './judgeDataFolder.ts';

/** What a launch says where there is no screen to open a window on. */
export const NO_SCREEN_WORDS = () => [programNoScreen(), programNoScreenRun()];

/** Windows that nobody sees, for whoever tests the app or drives it from a program. */
const HEADLESS = '--headless';

/**
 * Settles what a window needs before anything else, and runs the app with it. Nothing takes as long as the browser's
 * start: it begins as soon as the data folder is held, and the program is loaded meanwhile.
 */
export async function launchWindow(program: Program): Promise<number> {
  await speakComputerLanguage(program.packaged);
  const { args } = program;
  const { env, platform } = process;
  const headless = args.includes(HEADLESS);
  if (platform !== 'linux') return refuse([runLinuxOnly()]);
  if (!headless && !env.DISPLAY && !env.WAYLAND_DISPLAY) return refuse(NO_SCREEN_WORDS());

  const { dir } = dataFolderOf(program);
  const signalled = new Promise<null>((resolve) => onStopSignal(() => resolve(null)));
  if (existsSync(resetMarkPath(dir))) {
    const { askInWindow, resetBeforeStart } = await import('../reset/resetBeforeStart.ts');
    const asksAgain = async (why: string) => !headless && (await askInWindow(why, signalled));
    if (!(await resetBeforeStart(program, asksAgain))) return 0;
  }
  const move = dueHandOver(program);
  if (move) {
    const { showHandOver } = await import('../handOver/startHandOver.ts');
    if (!(await showHandOver(move, { headless, signalled }))) return 0;
  }
  const { refusal, privacy } = await judgeDataFolder(dir);
  if (refusal) {
    const { refuseFolder } = await import('./runWindow.ts');
    return refuseFolder(refusal, headless);
  }
  const beside = await besideRunOf(program);
  const letGo = beside.isAwaited ? undefined : holdDataFolder(dir);
  const switches = [...engineSwitches(args), ...(lastTheme(dir) === 'dark' ? [DARK_SWITCH] : [])];
  const browser = { profile: dataPath(dir, 'browser'), headless, env, platform, switches };
  const launched = letGo
    ? launchBrowser(browser, blankAddress(OWN_IDENTITY.name, 'window', switches), FIRST_SIZE)
    : null;
  const { runWindow } = await import('./runWindow.ts');
  return runWindow({ program, privacy, letGo, beside, browser, launched, signalled });
}

/** What stood on the command line for the browser, such as which display system to draw on. */
function engineSwitches(args: readonly string[]): readonly string[] {
  const own: readonly string[] = [HEADLESS, START_HERE_ARG, LET_GO_JOB_ARG];
  return args.filter((arg) => arg.startsWith('--') && !own.includes(arg) && !isDataFolderSwitch(arg));
}

function refuse(lines: readonly string[]): number {
  for (const line of lines) console.error(line);
  return 1;
}
