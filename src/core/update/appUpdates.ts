/*
 * Gathers what an update checker needs to know of this app: how it was installed, worked out once
 * here from the app and its environment, and callbacks for its channel and its end.
 */
import type { HostCapabilities } from '../host.ts';
import { resolveUpdateChannel, saveUpdateChannel } from './channelMarker.ts';
import type { CrewWorkForUpdate } from './crewWork.ts';
import { installedWay } from './installedWay.ts';
import { createUpdateChecker, type UpdateChecker, type UpdateCheckerOptions } from './updateChecker.ts';

export interface AppUpdatesGround extends Pick<UpdateCheckerOptions, 'openPage' | 'now'> {
  readonly host: Pick<HostCapabilities, 'app' | 'endForUpdate' | 'packageInstaller'>;
  readonly crew: CrewWorkForUpdate;
}

/** The checker of this computer's own app, whichever steerwright its windows show. */
export function appUpdates({ host, crew, openPage, now }: AppUpdatesGround): UpdateChecker {
  const { app, endForUpdate, packageInstaller } = host;
  return createUpdateChecker({
    ...{ crew, openPage, now },
    way: installedWay(app, process.env, packageInstaller),
    // Read again at each call, so that a channel just saved counts without a new checker.
    channel: () => resolveUpdateChannel(app.userDataDir, app.version),
    saveChannel: (channel) => saveUpdateChannel(app.userDataDir, channel),
    // A host without endForUpdate leaves this without effect.
    end: () => endForUpdate?.(),
  });
}
