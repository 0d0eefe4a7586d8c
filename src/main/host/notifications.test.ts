import assert from 'node:assert/strict';
import { test } from 'node:test';
import { RecordingWebView } from '../../../test/standins/recordingWebView.ts';
import { cardNotices } from './notifications.ts';

test('a clicked notice brings the window and its card forward, and only the newest of a card stays', async () => {
  const webView = new RecordingWebView();
  const notices = cardNotices(webView);
  assert.equal(notices.supported, false);
  const window = await webView.openWindow({ address: 'app-page://window/index.html', title: 'Ambrovex' });
  assert.equal(notices.supported, true);

  const card = { kind: 'card', title: 'Question', body: 'Which port?', cardId: 'card-1' } as const;
  notices.show(card);
  notices.show({ ...card, body: 'Which port, then?' });
  notices.show({ kind: 'reply', title: 'Answered', body: 'Yes.' });
  // Both card notices have the key `card-1`, so the second closed the first; the reply names no
  // card and is kept under its title.
  const [question, reply] = [...webView.notices];
  assert.deepEqual([question?.notice.body, reply?.notice.body], ['Which port, then?', 'Yes.']);

  reply?.click();
  assert.deepEqual([window.focused, window.pushes, notices.takeNotifiedCard()], [true, [], null]);
  question?.click();
  assert.deepEqual(window.pushes, [{ channel: 'amx:cards:notified', payload: {} }]);
  // Taking the card also clears it, so the second call finds null.
  assert.deepEqual([notices.takeNotifiedCard(), notices.takeNotifiedCard()], ['card-1', null]);

  notices.show(card);
  const [late] = [...webView.notices];
  window.end();
  // No window is left, so the click returns before it notes the card.
  late?.click();
  assert.deepEqual([webView.notices.size, notices.takeNotifiedCard()], [0, null]);
});
