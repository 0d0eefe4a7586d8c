/*
 * Finishes a due reset at the beginning of a start and decides whether that start goes on. The
 * loop runs finishDueReset until it comes to an end, or until the answer to asksAgain is no.
 * askInWindow puts such a question in a window: it answers true for another try, and works with a
 * throwaway browser profile in the temporary folder.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { OWN_IDENTITY } from '../../shared/codeNames.ts';
import {
  resetHeld,
  resetHeldTitle,
  resetQuit,
  resetStuck,
  resetTryAgain,
} from '../../shared/i18n/messages.ts';
import { dataFolderOf, type Program } from '../program.ts';
import { failureReason } from '../startFailure.ts';
import { ChromiumWebView } from '../webview/chromium/webView.ts';
import { finishDueReset } from './finishDueReset.ts';

/** Finishes a reset before the start opens anything; false where this start is to end. */
export async function resetBeforeStart(
  program: Program,
  /** Whether to try again, where the reset can't go on: another program holds the folder, or the disk is full. */
  asksAgain: (why: string) => Promise<boolean>,
): Promise<boolean> {
  for (;;) {
    // A thrown error becomes a stuck end, so it is told and can be tried again.
    const end = await finishDueReset(program).catch((error: unknown) => {
      console.error('[reset] stopped:', error);
      return { kind: 'stuck', reason: failureReason(error) } as const;
    });
    if (end.kind === 'done' && end.left.length > 0)
      console.error(`[reset] could not clear: ${end.left.join(', ')}`);
    if (end.kind === 'busy') return false;
    // A reset that is done but left something behind still lets the start go on.
    if (end.kind !== 'held' && end.kind !== 'stuck') return true;
    const why =
      end.kind === 'stuck'
        ? resetStuck({ reason: end.reason })
        : resetHeld({ folder: dataFolderOf(program).dir });
    console.error(`${resetHeldTitle()}. ${why}`);
    if (!(await asksAgain(why))) return false;
  }
}

export async function askInWindow(why: string, signalled: Promise<null>): Promise<boolean> {
  const profile = await mkdtemp(join(tmpdir(), 'ambrovex-reset-'));
  const webView = new ChromiumWebView({ profile });
  const gone = new AbortController();
  void signalled.then(() => gone.abort());
  try {
    const box = {
      ...({ type: 'warning', title: OWN_IDENTITY.name, message: resetHeldTitle() } as const),
      ...{ detail: why, buttons: [resetTryAgain(), resetQuit()] },
      ...{ defaultButton: 0, cancelButton: 1 },
    };
    // 0 is the place of resetTryAgain in the buttons; any other answer ends the start.
    return (await webView.askMessage(box, gone.signal)) === 0;
  } finally {
    // The browser goes before its profile, which it could still be writing to.
    await webView.dispose();
    await rm(profile, { recursive: true, force: true, maxRetries: 5 });
  }
}
