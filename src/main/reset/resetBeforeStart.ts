import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { OWN_IDENTITY } from '../../shared/codeNames.ts';
import { resetHeld, resetHeldTitle, resetQuit, resetTryAgain } from '../../shared/i18n/messages.ts';
import { dataFolderOf, type Program } from '../program.ts';
import { ChromiumWebView } from '../webview/chromium/webView.ts';
import { finishDueReset } from './finishDueReset.ts';

/** Finishes a reset before the start opens anything; false where this start is to end. */
export async function resetBeforeStart(
  program: Program,
  /** Whether to try again, where another program holds the folder. */
  asksAgain: () => Promise<boolean>,
): Promise<boolean> {
  for (;;) {
    const end = await finishDueReset(program);
    const { kind } = end;
    if (end.kind === 'done' && end.left.length > 0)
      console.error(`[reset] could not clear: ${end.left.join(', ')}`);
    if (kind === 'busy') return false;
    if (kind !== 'held') return true;
    console.error(`${resetHeldTitle()}. ${resetHeld({ folder: dataFolderOf(program).dir })}`);
    if (!(await asksAgain())) return false;
  }
}

export async function askInWindow(folder: string, signalled: Promise<null>): Promise<boolean> {
  const profile = await mkdtemp(join(tmpdir(), 'ambrovex-reset-'));
  const webView = new ChromiumWebView({ profile });
  const gone = new AbortController();
  void signalled.then(() => gone.abort());
  try {
    const box = {
      ...({ type: 'warning', title: OWN_IDENTITY.name, message: resetHeldTitle() } as const),
      ...{ detail: resetHeld({ folder }), buttons: [resetTryAgain(), resetQuit()] },
      ...{ defaultButton: 0, cancelButton: 1 },
    };
    return (await webView.askMessage(box, gone.signal)) === 0;
  } finally {
    await webView.dispose();
    await rm(profile, { recursive: true, force: true, maxRetries: 5 });
  }
}
