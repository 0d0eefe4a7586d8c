import { setTimeout as pause } from 'node:timers/promises';
import { runtimeLibrary } from '../../pi/runtimeLibrary.ts';

/** How long after the start nobody waits for the window any more. */
const AFTER_START_MS = 3_000;
/** What came in while one piece was loaded is served before the next. */
const BETWEEN_PIECES_MS = 100;

/**
 * Loads the in-process runtime soon after the start, since the first message would wait most of a second for it. It is
 * loaded piece by piece: each holds the thread.
 */
export async function warmUpRuntime(): Promise<void> {
  try {
    await pause(AFTER_START_MS, undefined, { ref: false });
    await import('@earendil-works/pi-ai/api/openai-completions');
    await pause(BETWEEN_PIECES_MS, undefined, { ref: false });
    await runtimeLibrary();
  } catch (error) {
    console.error('[steerwright] The model runtime could not be loaded ahead:', error);
  }
}
