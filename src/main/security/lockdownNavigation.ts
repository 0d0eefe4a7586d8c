import { parseUrl } from '../../shared/common/parseUrl.ts';
import { inOneLine } from '../openOutside.ts';
import type { WebWindow } from '../webview/webview.ts';

const CODE_HOST = 'github.com';

/**
 * Whether a page's own request for a new window may go to the system's browser. Much narrower than what the app opens
 * when it is asked to: no person has to have pressed anything here.
 */
export function isExternalUrlAllowed(address: string): boolean {
  const { protocol, hostname, port } = parseUrl(address) ?? {};
  return protocol === 'https:' && hostname === CODE_HOST && port === '';
}

/** Keeps a window to its own page. Of what its page would open beside it, only the code host's pages are opened. */
export function lockdownNavigation(
  window: Pick<WebWindow, 'on'>,
  openOutside: (address: string) => Promise<void>,
): void {
  window.on('open', ({ address }) => {
    if (!isExternalUrlAllowed(address)) return;
    openOutside(address).catch((error) =>
      console.error(`[ambrovex] link ${inOneLine(address)}: not opened:`, error),
    );
  });
}
