import { bareEnv } from '../../core/processes/bareEnv.ts';
import { nodeChild } from '../host/nodeChild.ts';
import type { RecognizerResponse, StartRecognizer } from './recognizer.ts';

const CHILD = new URL('./child/recognizerProcess.ts', import.meta.url);

/** Starts the recogniser as a process of its own: its model takes a gigabyte, and a fault in it ends nothing else. */
export function startRecognizer(
  places: () => Readonly<Record<'encoder' | 'decoder' | 'tokens', string>>,
): StartRecognizer {
  return ({ message, failed }) => {
    const child = nodeChild(CHILD, { env: bareEnv() }).spawn();
    child.onMessage((response) => message(response as RecognizerResponse));
    child.onExit(failed);
    child.postMessage({ model: places() });
    return { post: (request) => child.postMessage(request), stop: () => child.kill() };
  };
}
