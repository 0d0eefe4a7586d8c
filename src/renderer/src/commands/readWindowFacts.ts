import { hasCardControl } from '../cards/cardCommands.ts';
import { modalOpen } from '../focus/available.ts';
import { CLEAR, type WindowFacts } from './windowFacts.ts';

/** What holds on the page now. The facts of parts that aren't drawn are as on a clear page. */
export function readWindowFacts(): WindowFacts {
  return {
    ...CLEAR,
    dialogOpen: modalOpen(),
    answerDoneReady: hasCardControl('[data-card-done]'),
    threadJump: hasCardControl('[data-thread-jump]'),
  };
}
