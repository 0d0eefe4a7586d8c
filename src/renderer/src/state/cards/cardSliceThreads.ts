import type { CardMessage } from '../../../../shared/cards/thread.ts';
import { type NewestAnswer, newestAnswer } from '../../../../shared/common/newestAnswer.ts';
import type { SteerwrightApi } from '../../../../shared/pageApi.ts';
import type { Slice } from '../slice.ts';

export interface CardThreads {
  readonly threads: Readonly<Record<string, readonly CardMessage[]>>;
  /** The threads whose read has ended, even where it failed: the card's body waits for it. */
  readonly threadsLoaded: Readonly<Record<string, true>>;

  /** Reads a thread that the window doesn't hold yet. */
  readonly loadThread: (cardId: string) => Promise<void>;
  readonly applyThread: (cardId: string, messages: readonly CardMessage[]) => void;
  /** Reads every thread that the window holds again. */
  readonly readThreads: () => Promise<void>;
}

export interface CardThreadApi {
  readonly cards: Pick<SteerwrightApi['cards'], 'thread'>;
}

export const cardThreads: Slice<CardThreads, CardThreadApi> = ({ set, get, api }) => {
  const reads = new Map<string, NewestAnswer>();
  const newestOf = (cardId: string) => {
    const newest = reads.get(cardId) ?? newestAnswer();
    reads.set(cardId, newest);
    return newest;
  };
  const readThread = async (cardId: string) => {
    const counts = newestOf(cardId).begin();
    const thread = await api.cards.thread(cardId).catch(() => null);
    const messages = thread?.messages ?? get().threads[cardId] ?? [];
    if (counts()) take(cardId, messages);
  };
  const take = (cardId: string, messages: readonly CardMessage[]) =>
    set(({ threads, threadsLoaded }) => ({
      threads: { ...threads, [cardId]: messages },
      threadsLoaded: { ...threadsLoaded, [cardId]: true },
    }));
  return {
    threads: {},
    threadsLoaded: {},

    async loadThread(cardId) {
      const { threads } = get();
      if (threads[cardId]) return;
      // The place is taken before the answer is there, so that drawing the card again asks nothing.
      set({ threads: { ...threads, [cardId]: [] } });
      await readThread(cardId);
    },
    applyThread(cardId, messages) {
      newestOf(cardId).overtake();
      take(cardId, messages);
    },
    async readThreads() {
      await Promise.all(Object.keys(get().threads).map(readThread));
    },
  };
};
