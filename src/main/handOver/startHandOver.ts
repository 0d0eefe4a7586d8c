import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { hostname, tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline/promises';
import type { FolderMove } from '../../core/folderMove/dueMove.ts';
import { moveDepsHere } from '../../core/folderMove/moveDeps.ts';
import { runsUnderAgent, userUnitOf } from '../../core/folderMove/olderCopy.ts';
import { hostEnv } from '../../core/processes/hostEnv.ts';
import { outputOf } from '../../core/processes/runProgram.ts';
import { APP_IDENTITIES, USER_DATA_FOLDERS } from '../../shared/codeNames.ts';
import { lockHolder } from '../launch/folderLock.ts';
import type { RunEnd } from '../run/runRecords.ts';
import { ChromiumWebView } from '../webview/chromium/webView.ts';
import { type HandOver, handOverInWindow } from './handOver.ts';
import { HAND_OVER_NAMES } from './handOverWords.ts';
import { MoveWindow } from './moveWindow.ts';
import { runHandOverInTerminal } from './terminalHandOver.ts';

/** A run of the earlier edition saves all of its crew's work before it ends. */
const STOP_WAIT_MS = 30_000;

function handOverOf(move: FolderMove): HandOver {
  return {
    move,
    deps: moveDepsHere({ ownWorkRuns: () => lockHolder(move.to) !== null }),
    takeOver: {
      hostName: hostname(),
      programs: [APP_IDENTITIES.zw.name, USER_DATA_FOLDERS.zw.release],
      runsUnder: runsUnderAgent,
      // systemd starts a run again that was killed, and never one that ended well.
      forgetRun: async (pid) => {
        const unit = userUnitOf(await readFile(`/proc/${pid}/cgroup`, 'utf8'));
        if (!unit) return;
        const args = ['--user', 'stop', '--no-block', unit];
        await outputOf({ program: 'systemctl', args, env: hostEnv() });
      },
      waitMs: STOP_WAIT_MS,
    },
  };
}

/** Shows the move in a window of its own. False where the start ends with it. */
export async function showHandOver(
  move: FolderMove,
  { headless, signalled }: { readonly headless: boolean; readonly signalled: Promise<null> },
): Promise<boolean> {
  // The data folder isn't there yet, and must not be made for a browser's profile.
  const profile = await mkdtemp(join(tmpdir(), 'ambrovex-move-'));
  const webView = new ChromiumWebView({ profile, headless });
  void signalled.then(() => webView.dispose());
  try {
    return await handOverInWindow(handOverOf(move), new MoveWindow(webView, HAND_OVER_NAMES));
  } finally {
    await webView.dispose();
    await rm(profile, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** Tells the move in the terminal of a command run. */
export function tellHandOver(move: FolderMove, stop: AbortSignal): Promise<'here' | RunEnd> {
  const ask = async (prompt: string) => {
    const terminal = createInterface({ input: process.stdin, output: process.stdout });
    const closed = new Promise<string>((resolve) => terminal.once('close', () => resolve('')));
    stop.addEventListener('abort', () => terminal.close(), { once: true });
    try {
      return await Promise.race([terminal.question(prompt), closed]);
    } finally {
      terminal.close();
    }
  };
  return runHandOverInTerminal(handOverOf(move), {
    ...{ print: console.log, stop },
    ...(process.stdin.isTTY && { ask }),
  });
}
