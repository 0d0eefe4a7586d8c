import type { HostApp, HostCapabilities } from '../../core/host.ts';
import { corePageClosed } from '../../shared/i18n/messages.ts';
import { openOutside } from '../openOutside.ts';
import { nodeChild } from './nodeChild.ts';
import { openOnScreen } from './openOnScreen.ts';

/**
 * The host of a Linux program without a window. It has no keychain: what keeps credentials finds them in
 * owner-only files alone.
 */
export function linuxHost(app: Omit<HostApp, 'platform' | 'ownWindow'>): HostCapabilities {
  return {
    app: { ...app, platform: 'linux', ownWindow: false },
    openExternal: openAllowed,
    // A program without a window is in no task bar.
    presence: { setShowInDock: () => {} },
    notifications: { supported: false, show: () => {} },
    recordReader: nodeChild(new URL('../../core/recordReads/readerProcess.ts', import.meta.url)),
    queryProcess: nodeChild(new URL('../../core/sql/queryProcess.ts', import.meta.url)),
  };
}

/** What the core asks to open passes the rule of every other address. */
async function openAllowed(address: string): Promise<void> {
  if (!(await openOutside(address, openOnScreen))) throw new Error(corePageClosed());
}
