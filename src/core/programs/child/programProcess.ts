/**
 * The process of one program, which can read no file but its own few: the script that it runs was written by a model.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { giveUpSignals } from '../../personal/runtimes/child/giveUpSignals.ts';
import type { ProgramChildMessage, ProgramParentMessage } from '../messages.ts';
import { beginScript } from './scriptRealm.ts';

let realm: ReturnType<typeof beginScript> | undefined;
/** What the script began, never waited for, and what failed then. It may still come to catch it. */
const uncaught = new Map<unknown, unknown>();
let heard: Promise<void> = Promise.resolve();

// One after the other: what comes of two answers at once would depend on how soon the second came.
process.on('message', (message: ProgramParentMessage) => {
  heard = heard.then(() => hear(message)).catch(() => process.exit(1));
});
process.on('unhandledRejection', (error, promise) => void uncaught.set(promise, error));
process.on('rejectionHandled', (promise) => void uncaught.delete(promise));
process.on('disconnect', () => process.exit());
// In a terminal they reach every process of the app, which ends this one itself.
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => {});

async function hear(message: ProgramParentMessage): Promise<void> {
  try {
    if (message.type === 'run') {
      // Sent before the script can hold the loop.
      await new Promise((sent) => process.send?.({ type: 'beat' } satisfies ProgramChildMessage, sent));
      setInterval(() => say({ type: 'beat' }), message.beatMs);
      giveUpSignals();
      realm = beginScript(message.script, message.args);
    } else {
      realm?.hear(JSON.stringify(message));
    }
    // Whatever an answer sets off has happened by then: nothing in the script's realm works by itself.
    await nextTurn();
    for (const said of JSON.parse(realm?.take() ?? '[]')) say(said.type === 'done' ? doneUnless(said) : said);
    say({ type: 'waits' });
  } catch (error) {
    say({ type: 'failed', message: error instanceof Error ? error.message : String(error) });
  }
}

/** A script that leaves a failure uncaught has failed, whatever it returns. */
function doneUnless(done: ProgramChildMessage): ProgramChildMessage {
  const [error] = uncaught.values();
  return uncaught.size === 0 ? done : { type: 'failed', message: realm?.wordsOf(error) ?? '' };
}

function say(message: ProgramChildMessage): void {
  process.send?.(message);
}
