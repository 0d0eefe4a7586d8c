import { Session } from 'node:inspector';
import { fileURLToPath } from 'node:url';
import type { StackFrame } from '../freezeLine.ts';

const APP = new URL('../../../..', import.meta.url).href;
const FRAMES_KEPT = 50;

/**
 * Reads the main thread's stack from another thread while that one is busy. Native work can't be read: the stack comes
 * once that is over. The session ends at once then, since one that stays open holds up the app's end. The answer gives
 * up: nobody waits any more.
 */
export function readMainStack(heard: (frames: readonly StackFrame[]) => void): () => void {
  const session = new Session();
  const files = new Map<string, string>();
  let isOpen = true;
  const end = () => {
    if (!isOpen) return;
    isOpen = false;
    session.disconnect();
  };
  session.on('Debugger.scriptParsed', ({ params: { scriptId, url } }) => files.set(scriptId, shownFile(url)));
  session.on('Debugger.paused', ({ params }) => {
    // Whatever follows, the main thread goes on first.
    end();
    heard(
      params.callFrames.slice(0, FRAMES_KEPT).map(({ functionName, location }) => ({
        name: functionName,
        file: files.get(location.scriptId) ?? '',
        line: location.lineNumber + 1,
        column: (location.columnNumber ?? 0) + 1,
      })),
    );
  });
  session.connectToMainThread();
  session.post('Debugger.enable');
  session.post('Debugger.pause');
  return end;
}

/** The app's own files by their place in it, which means the same on every computer. */
function shownFile(url: string): string {
  if (url.startsWith(APP)) return decodeURI(url.slice(APP.length));
  return url.startsWith('file:') ? fileURLToPath(url) : url;
}
