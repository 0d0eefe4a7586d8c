/*
 * Joins the tasks' browsers to their surroundings: their command goes to the command service, and
 * a ticker job stops idle ones until `closing` is disposed. Where there are no browsers, nothing
 * is registered.
 */
import type { CommandPart } from '../axi/createAxi.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import { TICK_PERIOD_MS } from '../clock/ticker.ts';
import type { BrowserOps } from './commands/browserOps.ts';
import type { TaskBrowsers } from './taskBrowsers.ts';

export interface StartedBrowsers {
  readonly taskBrowsers:
    | { readonly browsers: Pick<TaskBrowsers, 'stopIdle'>; readonly ops: Pick<BrowserOps, 'serves'> }
    | undefined;
  readonly commandsServe: (part: CommandPart) => void;
  readonly ticker: Pick<SessionClock, 'register'>;
  readonly closing: AsyncDisposableStack;
}

/** Lets the tasks' shells drive their browsers, and stops those that nobody uses. */
export function startBrowsers({ taskBrowsers, commandsServe, ticker, closing }: StartedBrowsers): void {
  if (!taskBrowsers) return;
  const { browsers, ops } = taskBrowsers;
  commandsServe(() => ({ browser: ops.serves }));
  // `register` returns the function that ends the job, and the stack calls it as it is disposed.
  closing.defer(ticker.register('idle-browsers', TICK_PERIOD_MS, () => browsers.stopIdle()));
}
