import { newestAnswer } from '../../../../shared/common/newestAnswer.ts';
import type { SteerwrightApi } from '../../../../shared/pageApi.ts';
import type { ReleaseNotesView } from '../../../../shared/records/releaseNotes.ts';
import type { ThisMac } from '../../../../shared/records/thisMac.ts';
import type { Slice } from '../slice.ts';
import { resyncReads } from './resyncReads.ts';

export interface HomeSlice {
  /** Whether the steerwright lives on this computer, or the window shows another one's. */
  readonly thisMac: ThisMac;
  readonly releaseNotes: ReleaseNotesView | null;
  /** How many times the window had missed something, and has read it since. */
  readonly readThrough: number;
  /** The newest read of the whole stack has been answered. */
  readonly cardsSnapshotLoaded: boolean;

  /** Reads everything for the first time. */
  readonly loadHome: () => Promise<void>;
  /** Takes this computer's place. A window that has missed what the home told reads everything again. */
  readonly applyThisMac: (thisMac: ThisMac) => void;
  /** Reads everything that the window holds of the home again. Never fails. */
  readonly resync: () => Promise<void>;
}

export interface HomeApi {
  readonly devices: Pick<SteerwrightApi['devices'], 'thisMac'>;
  readonly update: Pick<SteerwrightApi['update'], 'notes'>;
}

export const homeSlice: Slice<HomeSlice, HomeApi> = ({ set, get, api }) => {
  const newestPlace = newestAnswer();
  let resyncs = 0;
  const readStack = async () => {
    resyncs += 1;
    const own = resyncs;
    set({ cardsSnapshotLoaded: false });
    const isRead = await get().readCards();
    if (isRead && own === resyncs) set({ cardsSnapshotLoaded: true });
  };
  const loadReleaseNotes = async () => {
    const releaseNotes = await api.update.notes().catch(() => null);
    if (releaseNotes) set({ releaseNotes });
  };
  return {
    thisMac: { role: 'home', left: null },
    releaseNotes: null,
    readThrough: 0,
    cardsSnapshotLoaded: false,

    async loadHome() {
      const counts = newestPlace.begin();
      const thisMac = await api.devices.thisMac().catch(() => null);
      if (thisMac && counts()) set({ thisMac });
      await get().resync();
    },
    applyThisMac(thisMac) {
      newestPlace.overtake();
      const hasMissed = (thisMac.caughtUp ?? 0) > (get().thisMac.caughtUp ?? 0);
      const isBack = (thisMac.linkBack ?? 0) > (get().thisMac.linkBack ?? 0);
      set({ thisMac });
      if (hasMissed) void get().resync();
      // Whatever is read only once may have changed meanwhile.
      else if (isBack) void resyncReads();
    },
    async resync() {
      const { caughtUp = 0 } = get().thisMac;
      const { readThreads, loadSteerwrightState, loadFirstRun, loadLastTurn, loadBoard, loadLayout } = get();
      await Promise.all([
        readStack(),
        readThreads(),
        loadSteerwrightState(),
        loadFirstRun(),
        loadLastTurn(),
        loadBoard(),
        loadLayout(),
        loadReleaseNotes(),
        resyncReads(),
      ]);
      if (caughtUp > get().readThrough) set({ readThrough: caughtUp });
    },
  };
};
