/*
 * Exercises the pipe client over two in-memory streams, with the test in the role of the browser.
 * A test sends calls or listens, then writes zero-terminated JSON for the client to read. Call ids
 * count up from 1 in the order of sending, so the ids in the handwritten answers depend on the
 * order of the sends above them.
 */
import assert from 'node:assert/strict';
import { PassThrough } from 'node:stream';
import { test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { DevToolsPipe } from './pipe.ts';

function startPipe() {
  const commands = new PassThrough();
  const messages = new PassThrough();
  const pipe = new DevToolsPipe(commands, messages);
  const say = (message: object) => messages.write(`${JSON.stringify(message)}\0`);
  return { pipe, commands, messages, say };
}

test('messages are read whole however the pipe cuts them, and answers find their calls', async () => {
  const { pipe, commands, messages } = startPipe();
  const navigated = pipe.session('page').send('Page.navigate', { url: 'x' });
  const version = pipe.browser.send('Target.createTarget', { url: 'é' });
  assert.equal(
    `${commands.read()}${commands.read()}`,
    '{"id":1,"method":"Page.navigate","params":{"url":"x"},"sessionId":"page"}\0' +
      '{"id":2,"method":"Target.createTarget","params":{"url":"é"}}\0',
  );
  // The answers come back as 2 then 1, so they can be matched only by id. Written byte by byte,
  // the two UTF-8 bytes of "é" arrive apart and must be joined before decoding.
  const bytes = Buffer.from('{"id":2,"result":{"targetId":"é"}}\0{"id":1,"result":{},"sessionId":"page"}\0');
  for (const byte of bytes) messages.write(Buffer.of(byte));
  assert.deepEqual(await version, { targetId: 'é' });
  assert.deepEqual(await navigated, {});
});

test('events reach the listeners of their session alone, until the target has gone', async () => {
  const { pipe, say } = startPipe();
  const heard: string[] = [];
  pipe.session('a').on('Target.targetCrashed', ({ status }) => heard.push(`a ${status}`));
  const end = pipe.session('b').on('Target.targetCrashed', ({ status }) => heard.push(`b ${status}`));
  const tell = (sessionId: string, status: string) =>
    say({ method: 'Target.targetCrashed', params: { targetId: 't', status }, sessionId });
  tell('a', '1');
  tell('b', '2');
  // Lets the stream deliver what was written; ending the listening sooner would lose "b 2" as
  // well.
  await turn();
  end();
  tell('b', '3');
  // The detached session is named in the params, not as the sender.
  say({ method: 'Target.detachedFromTarget', params: { sessionId: 'a' } });
  tell('a', '4');
  await turn();
  assert.deepEqual(heard, ['a 1', 'b 2']);
});

test('a call fails when it is refused, when its page goes, and when the browser ends', async () => {
  const { pipe, messages, say } = startPipe();
  // The expectations are attached before anything fails, so no rejection goes unhandled.
  const refused = assert.rejects(pipe.browser.send('Browser.close'), /^Error: Browser.close: No such thing$/);
  const crashed = assert.rejects(pipe.session('a').send('Page.reload'), /Page.reload: It crashed/);
  const closed = assert.rejects(pipe.session('b').send('Page.reload'), /Page.reload: The page has closed/);
  const ended = assert.rejects(pipe.session('c').send('Page.reload'), /Page.reload: The browser has ended/);
  say({ id: 1, error: { message: 'No such thing' } });
  pipe.session('a').failPending('It crashed.');
  say({ method: 'Target.detachedFromTarget', params: { sessionId: 'b' } });
  await Promise.all([refused, crashed, closed]);
  // Closes the stream, which fails the call still in flight and resolves `ended`.
  messages.destroy();
  await Promise.all([ended, pipe.ended]);
  await assert.rejects(pipe.browser.send('Browser.close'), /The browser has ended/);
});
