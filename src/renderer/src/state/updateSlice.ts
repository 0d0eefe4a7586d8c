import { newestAnswer } from '../../../shared/common/newestAnswer.ts';
import { updateCheckFailed, updateUnsentWords } from '../../../shared/i18n/messages.ts';
import type { SteerwrightApi } from '../../../shared/pageApi.ts';
import type { UpdateStatus } from '../../../shared/records/update.ts';
import { failureWords } from '../common/failureWords.ts';
import { holdsUnsentWords } from './drafts/unsentWords.ts';
import type { Slice } from './slice.ts';

/** Why the last press came to nothing. */
export interface UpdatePressProblem {
  readonly words: string;
  /** It was one that installs, which can be pressed again. */
  readonly installs: boolean;
}

export interface UpdateSlice {
  /** Where this computer's own update stood when it was last read. */
  readonly updateStatus: UpdateStatus | null;
  /** A press of "Check for updates" is not answered yet. */
  readonly updateChecking: boolean;
  /** A press that installs is not answered yet. */
  readonly updateBusy: boolean;
  readonly updateProblem: UpdatePressProblem | null;

  readonly loadUpdate: () => Promise<void>;
  readonly checkUpdate: () => Promise<void>;
  readonly installUpdate: () => Promise<void>;
  readonly putOffUpdate: () => Promise<void>;
  readonly openReleasePage: () => Promise<void>;
}

export interface UpdateApi {
  readonly update: Pick<
    SteerwrightApi['update'],
    'check' | 'install' | 'later' | 'openReleasePage' | 'status'
  >;
}

export const updateSlice: Slice<UpdateSlice, UpdateApi> = ({ set, get, api: { update }, storage }) => {
  const newest = newestAnswer();
  /** The captain has read that a restart loses words, and may press again. */
  let isWarned = false;
  return {
    updateStatus: null,
    updateChecking: false,
    updateBusy: false,
    updateProblem: null,

    async loadUpdate() {
      const counts = newest.begin();
      const updateStatus = await update.status().catch(() => null);
      if (updateStatus && counts()) set({ updateStatus });
    },
    async checkUpdate() {
      const counts = newest.begin();
      set({ updateChecking: true, updateProblem: null });
      try {
        const updateStatus = await update.check();
        if (counts()) set({ updateStatus });
      } catch {
        // Nobody answered, which says neither that there is a newer version nor that there is none.
        const { notice: _, ...known } = get().updateStatus ?? {};
        if (counts() && isStatus(known)) {
          set({ updateStatus: { ...known, phase: 'error', problem: updateCheckFailed() } });
        }
      } finally {
        set({ updateChecking: false });
      }
    },
    async installUpdate() {
      if (get().updateBusy) return;
      if (!isWarned && holdsUnsentWords(get(), storage)) {
        isWarned = true;
        set({ updateProblem: { words: updateUnsentWords(), installs: true } });
        return;
      }
      isWarned = false;
      set({ updateBusy: true, updateProblem: null });
      try {
        const answer = await update.install();
        if (!answer.ok && !answer.later) set({ updateProblem: { words: answer.problem, installs: true } });
      } catch (error) {
        set({ updateProblem: { words: failureWords(error), installs: true } });
      } finally {
        set({ updateBusy: false });
        await get().loadUpdate();
      }
    },
    async putOffUpdate() {
      const updateStatus = await update.later().catch(() => null);
      if (updateStatus) set({ updateStatus });
    },
    async openReleasePage() {
      try {
        await update.openReleasePage();
      } catch (error) {
        set({ updateProblem: { words: failureWords(error), installs: false } });
      }
    },
  };
};

function isStatus(known: object): known is UpdateStatus {
  return 'phase' in known;
}
