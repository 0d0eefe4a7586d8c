/*
 * Follows a question from the steerwright's request, through the crewmate's lane, to the answer on
 * the steerwright's lane. The tests use a real in-memory database and go through the inbox store,
 * so they cover the lane rows as well as the saved requests and responses.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { renderWake } from '../../wakes/renderWake.ts';
import { factsOf } from '../../wakes/wakeWords.ts';
import { openInMemoryDatabase } from '../database.ts';
import { InboxStore } from './inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from './recipients.ts';

test('a crewmate answers the question put to it once, and the steerwright hears it once', () => {
  const inbox = new InboxStore(openInMemoryDatabase());
  const { request, inboxId } = inbox.requestResponse('t1', 'Which port?', { message: 'ask-1' });
  const question = inbox.get(inboxId) ?? assert.fail('the question is gone');
  assert.equal(question.recipient, 't1');
  const words = renderWake(question);
  // The crewmate has to quote this id when it answers, so the rendered words must carry it.
  assert.ok(words.startsWith('Which port?\n') && words.includes(`request_id "${request.id}"`), words);

  const answers = () => inbox.allFor(STEERWRIGHT_RECIPIENT);
  const response = (status: string) => ({ requestId: request.id, responseId: 'r1', status });
  // The first pair is a real request answered by another task, the second an id that was never
  // given out. Both must fail alike and queue nothing.
  for (const [requestId, taskId] of [
    [request.id, 't2'],
    ['unheard-of', 't1'],
  ] as const) {
    assert.throws(
      () => inbox.submitResponse({ ...response('answered'), requestId }, taskId, '80'),
      /was put to you/,
    );
  }
  assert.deepEqual(answers(), []);

  inbox.submitResponse(response('not-yet-answered'), 't1', 'I am looking');
  assert.equal(inbox.awaitsResponse(request.id), true);
  const line = { cardId: 'card-t1', messageId: 7 };
  const saved = inbox.submitResponse(response('answered'), 't1', 'Port 80', line);
  assert.equal(saved.cardMessageId, 7);
  assert.equal(inbox.awaitsResponse(request.id), false);
  // Same request, response id and status, so this counts as a repeat: the new text is ignored and
  // the first answer comes back, card line included.
  assert.deepEqual(inbox.submitResponse(response('answered'), 't1', 'As I wrote on the card'), saved);
  assert.deepEqual(inbox.submitResponse(response('answered'), 't1', 'Port 80', line), saved);
  // Message 9 differs from the saved 7, so this is no repeat. The line decides that, not the
  // changed text.
  assert.throws(
    () => inbox.submitResponse(response('answered'), 't1', 'Port 81', { ...line, messageId: 9 }),
    /new response identity/,
  );
  // One row for "not-yet-answered" and one for "answered"; the repeats and the refused answer
  // added none.
  assert.equal(answers().length, 2);

  inbox.purgeTask('t1');
  const last = answers().at(-1) ?? assert.fail('the answer went with its task');
  const facts = factsOf(last, 'requested-response');
  assert.deepEqual([facts?.request.message, facts?.text, facts?.line], ['ask-1', 'Port 80', line]);
  assert.equal(inbox.holdsUndelivered(STEERWRIGHT_RECIPIENT, request.id), true);
});

test('the steerwright stops waiting for an answer that it no longer asks for', () => {
  const inbox = new InboxStore(openInMemoryDatabase());
  const { request } = inbox.requestResponse('t1', 'Which port?', {});
  assert.equal(inbox.awaitsResponse(request.id), true);
  inbox.cancelResponse(request.id);
  assert.equal(inbox.awaitsResponse(request.id), false);
});
