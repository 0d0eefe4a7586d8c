import { DevToolsPipe, type DevToolsSession } from '../../src/main/webview/devtools/pipe.ts';

/** The way to every target of the browsers that are started once this module is loaded. */
const sessions = new Map<string, DevToolsSession>();
const { session: open } = DevToolsPipe.prototype;
DevToolsPipe.prototype.session = function (id) {
  const session = open.call(this, id);
  sessions.set(id, session);
  return session;
};

/** Reads in the frame whose document has such an element, as soon as there is one. The page itself can't look into it. */
export async function readInFrame(selector: string, expression: string): Promise<unknown> {
  const isThere = `document.querySelector(${JSON.stringify(selector)}) !== null`;
  for (;;) {
    for (const [id, session] of sessions) {
      const isHere = await evaluate(session, isThere).catch(() => {
        sessions.delete(id);
      });
      if (isHere === true) return evaluate(session, expression);
    }
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
}

async function evaluate(session: DevToolsSession, expression: string): Promise<unknown> {
  const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
    expression,
    awaitPromise: true,
    returnByValue: true,
  });
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  return result.value;
}
