import { Worker } from 'node:worker_threads';
import { errorWords } from '../../shared/common/errorWords.ts';
import type { ReadingChildAnswer, ReadingChildRequest } from './readingChild.ts';

/** Answers one query after another over the file that was opened. */
export type AnswerQuery<Query> = (request: Query) => unknown;

/**
 * Makes this process the child that a `ReadingChild` asks. `open` opens the file and answers what answers the
 * queries; a failure of either goes back as its message.
 */
export function answerReads<Query>(open: (path: string) => AnswerQuery<Query>): void {
  const busy = watchForRunaways();
  let answer: AnswerQuery<Query> | undefined;
  process.on('message', (message: unknown) => {
    if (!isRequest<Query>(message)) return;
    if (message.type === 'open') {
      try {
        answer = open(message.path);
        say({ type: 'ready' });
      } catch (error) {
        say({ type: 'failed', message: errorWords(error) });
      }
      return;
    }
    const { id, request } = message;
    busy(true);
    try {
      if (answer === undefined) throw new Error('No file is open');
      say({ type: 'answer', id, answer: answer(request) });
    } catch (error) {
      say({ type: 'error', id, message: errorWords(error) });
    }
    busy(false);
  });
}

/**
 * The core ends a child whose query takes too long. While a query runs, the child itself notices neither that nor that
 * the core is gone, so a thread beside it ends the process if the core never does.
 */
function watchForRunaways(): (busy: boolean) => void {
  const state = new Int32Array(new SharedArrayBuffer(Int32Array.BYTES_PER_ELEMENT));
  new Worker(new URL('./runawayWatch.ts', import.meta.url), { workerData: state }).unref();
  return (busy) => {
    Atomics.store(state, 0, Number(busy));
    Atomics.notify(state, 0);
  };
}

function say(message: ReadingChildAnswer<unknown>): void {
  process.send?.(message);
}

/** The parent is this very program, so what it sends is taken as it declares it. */
function isRequest<Query>(message: unknown): message is ReadingChildRequest<Query> {
  return typeof message === 'object' && message !== null && 'type' in message;
}
