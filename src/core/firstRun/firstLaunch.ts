import type { HostApp } from '../host.ts';
import type { SettingsStore } from '../storage/settings/settingsStore.ts';

/**
 * Keeps which release last opened the data, so that the next one can tell what changed. A run from source on the person's
 * own data is no release, and leaves the record to the installed app.
 */
export function recordLaunch(
  settings: Pick<SettingsStore, 'getReleaseTracking' | 'setReleaseTracking'>,
  { version, sourceOnOwnData }: Pick<HostApp, 'version' | 'sourceOnOwnData'>,
): void {
  if (sourceOnOwnData) return;
  try {
    const tracking = settings.getReleaseTracking();
    const profile = tracking.profile ?? 'fresh';
    settings.setReleaseTracking({ ...tracking, profile, baseline: { version, source: null } });
  } catch (error) {
    console.error('[release-tracking] this launch could not be recorded:', error);
  }
}
