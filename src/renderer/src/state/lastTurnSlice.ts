import type { Slice } from './slice.ts';

/** How long the older of two rounds stands beside the newest one. */
export const READING_MS = 15_000;

/**
 * What the strip above the main message remembers of its rounds, by their keys. Drawing the window anew neither starts
 * a reading time again nor repeats what was read aloud.
 */
export interface LastTurnSlice {
  /** The older round dissolves once its reading time is over, and leaves its room. */
  readonly olderRound: { readonly key: string; readonly fade: 'shown' | 'fading' | 'hidden' } | null;
  /** The newest round whose words the captain has looked at. */
  readonly lookedAtRound: string | null;
  /** The round whose answer is read aloud once it comes. */
  readonly awaitedRound: string | null;

  /** A round stands above the newest one now, or none does. */
  readonly readOlderRound: (key: string | null) => void;
  /** The time stands still while the captain rests on the strip. */
  readonly restOnStrip: (rests: boolean) => void;
  readonly hideOlderRound: () => void;
  readonly lookAtRound: (key: string) => void;
  readonly awaitReply: (key: string | null) => void;
}

export const lastTurnSlice: Slice<LastTurnSlice> = ({ set, get, now }) => {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let left = 0;
  let runsSince = 0;
  let isRestedOn = false;

  const run = () => {
    if (isRestedOn) return;
    runsSince = now();
    timer = setTimeout(() => {
      const { olderRound } = get();
      if (olderRound) set({ olderRound: { ...olderRound, fade: 'fading' } });
    }, left);
  };

  return {
    olderRound: null,
    lookedAtRound: null,
    awaitedRound: null,

    readOlderRound(key) {
      if (key === (get().olderRound?.key ?? null)) return;
      clearTimeout(timer);
      set({ olderRound: key === null ? null : { key, fade: 'shown' } });
      if (key === null) return;
      left = READING_MS;
      run();
    },
    restOnStrip(rests) {
      if (rests === isRestedOn) return;
      isRestedOn = rests;
      if (get().olderRound?.fade !== 'shown') return;
      clearTimeout(timer);
      if (rests) left = Math.max(0, left - (now() - runsSince));
      else run();
    },
    hideOlderRound() {
      const { olderRound } = get();
      if (olderRound) set({ olderRound: { ...olderRound, fade: 'hidden' } });
    },
    lookAtRound: (lookedAtRound) => set({ lookedAtRound }),
    awaitReply: (awaitedRound) => set({ awaitedRound }),
  };
};
