import type { SessionClock } from '../clock/sessionClock.ts';
import type { HostCapabilities } from '../host.ts';
import type { PageOpener } from '../windows/openExternal.ts';
import { resolveUpdateChannel, saveUpdateChannel } from './channelMarker.ts';
import { NO_CREW } from './crewWork.ts';
import { installedWay } from './installedWay.ts';
import { createUpdateChecker } from './updateChecker.ts';

export interface UpdateGround {
  readonly host: Pick<HostCapabilities, 'app' | 'endForUpdate' | 'packageInstaller'>;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly pages: Pick<PageOpener, 'openPage'>;
}

/** How this computer's app becomes a newer one. */
export function createUpdate({ host, ticker, pages }: UpdateGround) {
  const { app, endForUpdate, packageInstaller } = host;
  const updateChecker = createUpdateChecker({
    way: installedWay(app, process.env, packageInstaller),
    channel: () => resolveUpdateChannel(app.userDataDir, app.version),
    saveChannel: (channel) => saveUpdateChannel(app.userDataDir, channel),
    crew: NO_CREW,
    end: () => endForUpdate?.(),
    openPage: pages.openPage,
    now: ticker.now,
  });
  return { updateChecker };
}
