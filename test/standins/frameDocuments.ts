import assert from 'node:assert/strict';
import { DevToolsPipe, type DevToolsSession } from '../../src/main/webview/devtools/pipe.ts';
import { PATIENCE_MS } from './patience.ts';

const sessions = new Set<DevToolsSession>();
const { session: begin } = DevToolsPipe.prototype;
DevToolsPipe.prototype.session = function (this: DevToolsPipe, id) {
  const session = begin.call(this, id);
  sessions.add(session);
  return session;
};

/** Evaluates an expression in the frame that has an element, whose page the window can't look into. Answers nothing without one. */
export async function readInFrame(selector: string, expression: string): Promise<unknown> {
  const asked = `(async () => self !== top && document.querySelector(${JSON.stringify(selector)})
    ? JSON.stringify([await (${expression})]) : '')()`;
  for (const session of sessions) {
    const answering = session.send('Runtime.evaluate', {
      expression: asked,
      awaitPromise: true,
      returnByValue: true,
    });
    const answer = await answering.catch(() => undefined);
    if (answer?.exceptionDetails) throw new Error(answer.exceptionDetails.exception?.description);
    if (!answer) sessions.delete(session);
    const told: unknown = answer?.result.value;
    if (typeof told === 'string' && told !== '') return JSON.parse(told)[0];
  }
  return undefined;
}

/** Waits until an expression in that frame is true. */
export async function untilInFrame(selector: string, expression: string): Promise<void> {
  const end = Date.now() + PATIENCE_MS;
  while ((await readInFrame(selector, expression)) !== true) {
    if (Date.now() > end) throw new Error(`Never in ${selector}: ${expression}`);
    await new Promise((resolve) => setTimeout(resolve, 30));
  }
}

/** Waits until an expression in that frame has a value, and tells what it had instead. */
export async function becomesInFrame(selector: string, expression: string, value: unknown): Promise<void> {
  const end = Date.now() + PATIENCE_MS;
  for (;;) {
    const now = await readInFrame(selector, expression);
    if (now === value) return;
    if (Date.now() > end) assert.equal(now, value, expression);
    await new Promise((resolve) => setTimeout(resolve, 30));
  }
}
