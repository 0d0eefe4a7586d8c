import { panelSafeMode } from '../../shared/i18n/messages.ts';
import type { ZwEvent } from '../../shared/records/event.ts';
import type { PanelsSwitch } from '../preferences/panelsSwitch.ts';
import type { Runbooks } from '../runbooks/runbooks.ts';
import type { AppDatabase } from '../storage/appDatabase.ts';
import type { SettingsStore } from '../storage/settings/settingsStore.ts';
import type { PersonalExtensions } from './extensions/personalExtensions.ts';
import { EARLY_LAUNCH_MS, LaunchWatch, SAFE_MODE } from './workspace/launchWatch.ts';
import type { PersonalWorkspace } from './workspace/personalWorkspace.ts';

export interface StartedPersonal {
  readonly db: Pick<AppDatabase, 'writeSoon'>;
  readonly personalWorkspace: Pick<PersonalWorkspace, 'exists' | 'seed'>;
  readonly personalExtensions: PersonalExtensions;
  readonly panelsSwitch: PanelsSwitch;
  readonly runbooks: Pick<Runbooks, 'panels' | 'subscribe'>;
  readonly settings: Pick<SettingsStore, 'getLaunchRecord' | 'setLaunchRecord'>;
  readonly broadcastEvent: (event: ZwEvent) => void;
  readonly closing: AsyncDisposableStack;
}

/** Builds the panels that are there, and from then on what changes of them. */
export function startPersonal(started: StartedPersonal): void {
  const { personalWorkspace, personalExtensions, panelsSwitch, settings, broadcastEvent, closing } = started;
  const { db, runbooks } = started;
  const launches = new LaunchWatch({
    read: () => settings.getLaunchRecord(),
    // With the record busy the note is made later: left out, two launches that lived would count as ended early.
    write: (record) => db.writeSoon(() => settings.setLaunchRecord(record)),
    schedule: (settle) => {
      const timer = setTimeout(settle, EARLY_LAUNCH_MS);
      closing.defer(() => clearTimeout(timer));
    },
  });
  const endedEarly = launches.begin();
  // Panels that the captain had turned off were the cause of nothing.
  if (endedEarly && panelsSwitch.get().enabled) {
    panelsSwitch.holdOff(SAFE_MODE);
    if (personalExtensions.haveStood) {
      broadcastEvent({ type: 'steerwright_note', text: panelSafeMode() });
    }
  }

  const told = (work: Promise<unknown>) =>
    work.catch((error: unknown) => {
      console.error("[personal] The captain's panels could not be built:", error);
    });
  closing.defer(panelsSwitch.subscribe(() => void told(personalExtensions.refresh())));
  personalExtensions.followRunbooks(() => runbooks.panels());
  closing.defer(runbooks.subscribe(() => void told(personalExtensions.refresh())));
  const begin = async () => {
    await personalExtensions.start();
    // Nobody who never asked for a panel gets a project for them.
    if (await personalWorkspace.exists()) await personalWorkspace.seed();
  };
  const begun = told(begin());
  closing.defer(async () => {
    await personalExtensions.dispose();
    // Whoever deletes or moves the data folder next finds nobody at work in it.
    await begun;
  });
}
