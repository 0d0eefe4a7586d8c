import { CONVERSE_TEXT_MAX_CHARS } from '../../../shared/cards/limits.ts';
import { characterCount } from '../../../shared/common/utf8.ts';
import type { SteerwrightApi } from '../../../shared/pageApi.ts';
import { failureWords } from '../common/failureWords.ts';
import { withEntry } from './cards/cardSliceReply.ts';
import { changesOff, changesOffWords, isView } from './home/place.ts';
import type { Slice } from './slice.ts';

/** A line that the captain sent to a crewmate, until it is read back. */
export interface SentToCrewmate {
  readonly id: number;
  readonly text: string;
  /** The home has it. */
  readonly isKept: boolean;
}

export interface CrewmateNotice {
  readonly text: string;
  readonly isFailure: boolean;
}

/** What the captain says to crewmates in their own tabs, by task. */
export interface CrewmateSlice {
  readonly crewmateDrafts: Readonly<Record<string, string>>;
  readonly crewmateSent: Readonly<Record<string, readonly SentToCrewmate[]>>;
  /** What came of the last press there, where that isn't seen. */
  readonly crewmateNotices: Readonly<Record<string, CrewmateNotice>>;
  readonly setCrewmateDraft: (taskId: string, words: string) => void;
  /** Sends what stands in the field. What isn't taken stands there again. */
  readonly sendToCrewmate: (taskId: string) => Promise<void>;
  /** They stand in the conversation now. */
  readonly forgetSentToCrewmate: (taskId: string, sent: readonly SentToCrewmate[]) => void;
  /** Ends the turn that the crewmate is in. */
  readonly stopCrewmate: (taskId: string) => Promise<void>;
}

export interface CrewmateApi {
  readonly task: Pick<SteerwrightApi['task'], 'interrupt' | 'steer'>;
}

const NONE: readonly SentToCrewmate[] = [];

export const crewmateSlice: Slice<CrewmateSlice, CrewmateApi> = ({ set, get, api }) => {
  let count = 0;
  const notice = (taskId: string, text: string | undefined, isFailure = true) =>
    set(({ crewmateNotices }) => ({
      crewmateNotices: withEntry(
        crewmateNotices,
        taskId,
        text === undefined ? undefined : { text, isFailure },
      ),
    }));
  const changeSent = (taskId: string, change: (sent: readonly SentToCrewmate[]) => typeof sent) =>
    set(({ crewmateSent }) => {
      const sent = change(crewmateSent[taskId] ?? NONE);
      return { crewmateSent: withEntry(crewmateSent, taskId, sent.length === 0 ? undefined : sent) };
    });
  /** Runs a request of the captain's, and answers what the home said; what it refused stands under the field. */
  const ask = async (taskId: string, request: () => Promise<{ ok: boolean; text?: string | undefined }>) => {
    const { thisMac } = get();
    if (isView(thisMac) && changesOff(thisMac)) {
      notice(taskId, changesOffWords(thisMac));
      return false;
    }
    notice(taskId, undefined);
    const answer = await request().catch((error: unknown) => ({ ok: false, text: failureWords(error) }));
    const { ok, text = ok ? undefined : failureWords(undefined) } = answer;
    if (text !== undefined) notice(taskId, text, !ok);
    return ok;
  };

  return {
    crewmateDrafts: {},
    crewmateSent: {},
    crewmateNotices: {},

    setCrewmateDraft: (taskId, words) =>
      set(({ crewmateDrafts }) => ({
        crewmateDrafts: withEntry(crewmateDrafts, taskId, words || undefined),
      })),

    async sendToCrewmate(taskId) {
      const { crewmateDrafts, setCrewmateDraft } = get();
      const text = crewmateDrafts[taskId]?.trim() ?? '';
      if (text === '' || characterCount(text) > CONVERSE_TEXT_MAX_CHARS) return;
      count += 1;
      const id = count;
      setCrewmateDraft(taskId, '');
      changeSent(taskId, (sent) => [...sent, { id, text, isKept: false }]);
      const isKept = await ask(taskId, () => api.task.steer(taskId, text));
      if (isKept) {
        changeSent(taskId, (sent) => sent.map((line) => (line.id === id ? { ...line, isKept } : line)));
        return;
      }
      changeSent(taskId, (sent) => sent.filter((line) => line.id !== id));
      const typed = get().crewmateDrafts[taskId];
      setCrewmateDraft(taskId, typed === undefined ? text : `${text}\n\n${typed}`);
    },

    forgetSentToCrewmate(taskId, gone) {
      const ids = new Set(gone.map(({ id }) => id));
      changeSent(taskId, (sent) => sent.filter(({ id }) => !ids.has(id)));
    },

    async stopCrewmate(taskId) {
      await ask(taskId, () => api.task.interrupt(taskId));
    },
  };
};
