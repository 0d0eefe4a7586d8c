/*
 * Plays both sides of the recording web view: a page that asks, hears and closes, and a person who
 * answers a question or has it withdrawn.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { RecordingWebView } from './recordingWebView.ts';

test('a recorded page asks, hears and closes as a real one does', async () => {
  const view = new RecordingWebView();
  const window = await view.openWindow({ address: 'app-page://window/', title: 'Ambrovex' });
  // No handler exists yet, so this request stays pending until `answerRequests` gives one. JSON
  // then turns the undefined argument into null.
  const early = view.request(window, 'sum', 1, undefined, 2);
  view.answerRequests(({ args, window: sender }) => {
    sender.push('asked', { args });
    return { args, nothing: undefined };
  });
  assert.deepEqual(await early, { args: [1, null, 2] });
  assert.deepEqual(window.pushes, [{ channel: 'asked', payload: { args: [1, null, 2] } }]);

  const heard: string[] = [];
  window.on('blur', () => heard.push('blur'));
  window.on('closed', () => heard.push('closed'));
  await window.show();
  await view.dispose();
  // Closing a focused window takes its focus first, hence "blur" before "closed".
  assert.deepEqual(heard, ['blur', 'closed']);
  assert.equal(view.windows.length, 0);
});

test('a recorded question is answered by the person of the test or taken away', async () => {
  const view = new RecordingWebView();
  const box = { type: 'info', title: 'Ambrovex', message: 'Go on?' } as const;
  view.person.message = () => 1;
  assert.equal(await view.askMessage(box), 1);
  view.person.message = () => new Promise(() => {});
  const away = new AbortController();
  const asked = view.askMessage(box, away.signal);
  away.abort();
  assert.equal(await asked, null);
  // An aborted signal returns before the box is recorded, so three asks leave two messages.
  assert.equal(await view.askMessage(box, away.signal), null);
  assert.deepEqual(view.messages, [box, box]);
});
