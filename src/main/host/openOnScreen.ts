import { spawn } from 'node:child_process';
import { hostEnv } from '../../core/processes/hostEnv.ts';
import { corePageClosed } from '../../shared/i18n/messages.ts';

/** An opener that still runs by then has become the program that shows the page. */
const OPENER_WAIT_MS = 5_000;

/** Opens an address in the desktop's own program for it; rejects where nothing could open it. */
export function openOnScreen(address: string): Promise<void> {
  const env = hostEnv();
  if (!env.DISPLAY && !env.WAYLAND_DISPLAY) return Promise.reject(new Error(corePageClosed()));
  return new Promise((resolve, reject) => {
    const opener = spawn('xdg-open', [new URL(address).href], { env, stdio: 'ignore', detached: true });
    const waited = setTimeout(resolve, OPENER_WAIT_MS);
    const fail = () => reject(new Error(corePageClosed()));
    opener.on('error', fail).on('exit', (code) => (code === 0 ? resolve() : fail()));
    opener.on('close', () => clearTimeout(waited));
    opener.unref();
  });
}
