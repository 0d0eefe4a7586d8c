/*
 * Builds the stores over one database handle and returns them in a single object. The caller opens
 * the database first, as nothing here opens or closes it. Four of the stores also share one clock
 * function, and the platform matters only to the settings.
 */
import type { SessionClock } from '../clock/sessionClock.ts';
import type { HostCapabilities, HostPlatform } from '../host.ts';
import { CardStore } from './cards/cardStore.ts';
import { CostStore } from './costStore.ts';
import type { AppDatabase } from './database.ts';
import { DecisionStore } from './decisionStore.ts';
import { openInbox } from './inbox/inboxStore.ts';
import { JobStore } from './jobStore.ts';
import { OutsideWordsStore } from './outsideWordsStore.ts';
import { QuotaSnapshotStore } from './quotaSnapshotStore.ts';
import { RepoStore } from './repoStore.ts';
import { ScheduleStore } from './schedules/scheduleStore.ts';
import { SettingsStore } from './settings/settingsStore.ts';
import { ToolRepetitions } from './toolRepetitions.ts';
import { UsageStore } from './usage/usageStore.ts';

/** The key held while speaking: on Linux the right Alt key types accents. */
const DICTATION_KEYS: Readonly<Record<HostPlatform, string>> = {
  darwin: 'AltRight',
  linux: 'ControlRight',
  win32: 'AltRight',
};

export interface StoresGround {
  /**
   * Only the platform is read, to pick the dictation key: 'linux' gives 'ControlRight', the other
   * two 'AltRight'.
   */
  readonly host: Pick<HostCapabilities, 'app'>;
  readonly db: AppDatabase;
  /**
   * The function is taken off the ticker and passed on alone, so it must not need the ticker as
   * its `this`. CostStore calls it for each hold it saves.
   */
  readonly ticker: Pick<SessionClock, 'now'>;
}

/** The parts of the saved record that several services write or read. */
export function createStores({ host, db, ticker: { now } }: StoresGround) {
  return {
    settings: new SettingsStore(db, DICTATION_KEYS[host.app.platform]),
    inbox: openInbox(db, now),
    cardStore: new CardStore(db, now),
    schedules: new ScheduleStore(db),
    usage: new UsageStore(db),
    costs: new CostStore(db, now),
    repos: new RepoStore(db),
    decisions: new DecisionStore(db, now),
    quotaSnapshots: new QuotaSnapshotStore(db),
    jobRows: new JobStore(db),
    toolRepetitions: new ToolRepetitions(db),
    outsideReads: new OutsideWordsStore(db),
  };
}
