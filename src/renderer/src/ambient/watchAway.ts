/** Only browsers of the Chromium family have it. */
interface IdleDetector extends EventTarget {
  readonly userState: 'active' | 'idle' | null;
  readonly screenState: 'locked' | 'unlocked' | null;
  start(options: { readonly threshold: number; readonly signal?: AbortSignal }): Promise<void>;
}

declare global {
  var IdleDetector: (new () => IdleDetector) | undefined;
}

/** Who hasn't touched the computer for so long has gone. */
const AWAY_MS = 5 * 60_000;

/**
 * Calls the listener when the person leaves the computer or locks it, and when they are back. Other programs in front are
 * no absence. Where the browser can't tell, the person is always there.
 */
export function watchAway(listener: (isAway: boolean) => void): void {
  const Detector = globalThis.IdleDetector;
  if (!Detector) return;
  const detector = new Detector();
  detector.addEventListener('change', () =>
    listener(detector.userState === 'idle' || detector.screenState === 'locked'),
  );
  detector.start({ threshold: AWAY_MS }).catch(() => {});
}
