import { join } from 'node:path';
import { processAlive } from '../../core/common/liveProcess.ts';
import { OWN_IDENTITY } from '../../shared/codeNames.ts';
import {
  dialogLeaveIt,
  dialogOnceClosedDetail,
  dialogOpenInDock,
  dialogOpenInDockDetail,
  dialogOpenOnceClosed,
} from '../../shared/i18n/messages.ts';
import { speakComputerLanguage } from '../computerLanguage.ts';
import { ChromiumWebView } from '../webview/chromium/webView.ts';
import type { MessageBox } from '../webview/webview.ts';
import { dataFolderSwitch } from './dataFolder.ts';
import { holdDataFolder } from './folderLock.ts';
import type { PersonWord } from './launchWords.ts';
import { isWordProfile, WORD_HELD_EXIT, WORD_REQUESTER_ARG } from './personWord.ts';

const REQUESTER_CHECK_MS = 1_000;

/** What a copy of the app does that was started for one word: it shows the box, prints the answer and ends. */
export async function showPersonWord(
  word: PersonWord,
  args: readonly string[],
  packaged: boolean,
): Promise<number> {
  const claim = claimWordProfile(args);
  if (claim === null) return 1;
  if (claim === 'held') return WORD_HELD_EXIT;
  const requester = requesterOf(args);
  if (requester !== null) endWithRequesterGone(requester, () => process.exit(1));
  await speakComputerLanguage(packaged);
  const webView = new ChromiumWebView({ profile: join(claim.profile, 'browser'), log: () => {} });
  const pressed = await webView.askMessage(personWordBox(word));
  process.stdout.write(String(pressed));
  await webView.dispose();
  claim.letGo();
  return 0;
}

/** Holds the profile that the copy was given, alone; nothing but a profile made for words is ever held. */
export function claimWordProfile(
  args: readonly string[],
): { readonly profile: string; readonly letGo: () => void } | 'held' | null {
  const profile = dataFolderSwitch(args);
  if (profile === undefined || !isWordProfile(profile)) return null;
  const letGo = holdDataFolder(profile);
  return letGo ? { profile, letGo } : 'held';
}

/** The box of a word, in the language of now. */
export function personWordBox(word: PersonWord): MessageBox {
  const box = { type: 'info', title: OWN_IDENTITY.name, message: dialogOpenInDock() } as const;
  if (word === 'dock') return { ...box, detail: dialogOpenInDockDetail() };
  const buttons = [dialogLeaveIt(), dialogOpenOnceClosed()];
  return { ...box, detail: dialogOnceClosedDetail(), buttons, defaultButton: 0, cancelButton: 0 };
}

/** The process that asked for the word. */
export function requesterOf(args: readonly string[]): number | null {
  const value = args.find((arg) => arg.startsWith(`${WORD_REQUESTER_ARG}=`))?.split('=')[1] ?? '';
  return /^[1-9]\d*$/.test(value) ? Number(value) : null;
}

/** Ends the copy once nobody waits for its answer any more. */
export function endWithRequesterGone(
  pid: number,
  end: () => void,
  isAlive: (pid: number) => boolean = processAlive,
  everyMs = REQUESTER_CHECK_MS,
): void {
  const timer = setInterval(() => {
    if (isAlive(pid)) return;
    clearInterval(timer);
    end();
  }, everyMs);
  timer.unref();
}
