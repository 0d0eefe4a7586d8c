import type { AssistantMessage, AssistantMessageEventStream } from '@earendil-works/pi-ai';
import { answerSizeErrorMessage } from '../session/boundWords.ts';

/** In characters: longer than any model's longest answer. */
export const LONGEST_ANSWER = 2_000_000;

/**
 * Fails an answer that goes on for ever, as a server can whose model was never told to stop: it would fill the memory and
 * hold up everybody else. `stop` ends its request.
 */
export function boundAnswer(stream: AssistantMessageEventStream, stop: () => void): void {
  const push = stream.push.bind(stream);
  let length = 0;
  stream.push = (event) => {
    if ('delta' in event) {
      length += event.delta.length;
      if (length > LONGEST_ANSWER) {
        const errorMessage = answerSizeErrorMessage(LONGEST_ANSWER);
        const error: AssistantMessage = { ...event.partial, content: [], stopReason: 'error', errorMessage };
        push({ type: 'error', reason: 'error', error });
        stop();
        return;
      }
    }
    push(event);
  };
}
