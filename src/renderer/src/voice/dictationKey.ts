import type { VoiceKey } from '../../../shared/records/voice.ts';
import { MIN_CLIP_SECONDS } from './clip.ts';

/** Two short presses within this time begin a dictation that goes on by itself. */
const TWICE_WITHIN_MS = 450;

export interface DictationKeyActs {
  /** Hears from now on, so that the first word isn't lost. */
  readonly begin: () => void;
  /** The dictation goes on without the key. */
  readonly goOn: () => void;
  readonly finish: () => void;
  /** It was no dictation after all. */
  readonly cancel: () => void;
  /** One that went on without the key may have ended without it as well. */
  readonly hears: () => boolean;
}

/** Reads the dictation key: held, it hears until it is let go; pressed twice, until it is pressed again. */
export function dictationKey(
  keyCode: () => string | null,
  { begin, goOn, finish, cancel, hears }: DictationKeyActs,
  now: () => number = () => performance.now(),
): (key: VoiceKey) => void {
  let state: 'resting' | 'held' | 'free' = 'resting';
  let heldSince = 0;
  let shortPressAt = Number.NEGATIVE_INFINITY;
  const rest = () => {
    state = 'resting';
  };
  return ({ code, down }) => {
    const isKey = code !== null && code === keyCode();
    if (!isKey) {
      // With another key it is a shortcut.
      if (down && state === 'held') {
        rest();
        cancel();
      }
      return;
    }
    if (state === 'free' && !hears()) rest();
    if (down && state === 'free') {
      rest();
      finish();
    } else if (down && state === 'resting') {
      state = 'held';
      heldSince = now();
      begin();
    } else if (!down && state === 'held') {
      const isShort = now() - heldSince < MIN_CLIP_SECONDS * 1_000;
      if (!isShort) {
        rest();
        finish();
      } else if (now() - shortPressAt < TWICE_WITHIN_MS) {
        state = 'free';
        shortPressAt = Number.NEGATIVE_INFINITY;
        goOn();
      } else {
        rest();
        shortPressAt = now();
        cancel();
      }
    }
  };
}
