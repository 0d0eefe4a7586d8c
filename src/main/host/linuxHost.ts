import type { HostApp, HostCapabilities } from '../../core/host.ts';
import { nodeChild } from './nodeChild.ts';
import { openOnScreen } from './openOnScreen.ts';

/**
 * The host of a Linux program without a window. It has no keychain: what keeps credentials finds them in
 * owner-only files alone.
 */
export function linuxHost(app: Omit<HostApp, 'platform' | 'ownWindow'>): HostCapabilities {
  return {
    app: { ...app, platform: 'linux', ownWindow: false },
    openExternal: openOnScreen,
    // A program without a window is in no task bar.
    presence: { setShowInDock: () => {} },
    notifications: { supported: false, show: () => {} },
    recordReader: nodeChild(new URL('../../core/recordReads/readerProcess.ts', import.meta.url)),
    queryProcess: nodeChild(new URL('../../core/sql/queryProcess.ts', import.meta.url)),
  };
}
