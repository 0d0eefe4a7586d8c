import type { TaskBrowserFact } from '../../../shared/browser/taskBrowser.ts';
import type { SteerwrightApi } from '../../../shared/pageApi.ts';
import { failureWords } from '../common/failureWords.ts';
import { fieldOf, withEntry, withoutSent } from './cards/cardSliceReply.ts';
import type { Slice } from './slice.ts';

/** The key under which notes on the page of a task's browser wait; no card has it. */
export function pageQueue(taskId: string): string {
  return PAGE_QUEUE + taskId;
}

/** How such keys begin. */
export const PAGE_QUEUE = 'page:';

/** The browsers of tasks, as far as this window has heard of them. */
export interface BrowserSlice {
  readonly taskBrowsers: Readonly<Record<string, TaskBrowserFact>>;
  readonly applyBrowser: (taskId: string, fact: TaskBrowserFact | undefined) => void;
  /** Sends a crewmate the notes on its page, each with the picture that it was made on. Answers why that failed. */
  readonly sendPageNotes: (taskId: string) => Promise<string | undefined>;
}

export interface BrowserApi {
  readonly task: Pick<SteerwrightApi['task'], 'steer'>;
}

export const browserSlice: Slice<BrowserSlice, BrowserApi> = ({ set, get, api }) => {
  const sending = new Set<string>();
  return {
    taskBrowsers: {},
    applyBrowser: (taskId, fact) =>
      set(({ taskBrowsers }) => ({ taskBrowsers: withEntry(taskBrowsers, taskId, fact) })),
    async sendPageNotes(taskId) {
      const queue = pageQueue(taskId);
      const field = fieldOf(get(), queue);
      if (field.notes.length === 0 || sending.has(taskId)) return undefined;
      // A sign-in may have put a code behind the address.
      const url = (get().taskBrowsers[taskId]?.url ?? '').replace(/[?#].*$/s, '');
      const lines = field.notes.map(({ line = '', comment }) => `- ${line}: ${comment || 'no comment'}`);
      const words = [`Notes on your browser's page${url && `, ${url}`}:`, ...lines].join('\n');
      sending.add(taskId);
      try {
        const images = field.marked.map(({ sent }) => sent);
        const answer = await api.task.steer(taskId, words, { images });
        if (!answer.ok) return answer.text ?? failureWords(undefined);
        set((state) => withoutSent(state, queue, field));
        return undefined;
      } catch (error) {
        return failureWords(error);
      } finally {
        sending.delete(taskId);
      }
    },
  };
};
