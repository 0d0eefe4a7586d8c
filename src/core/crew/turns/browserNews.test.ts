/*
 * Runs BrowserNews against a hand-made host whose fakes write into three arrays: wakes kept, cards
 * answered, and words passed on as the captain's. The single test goes through a return with
 * words, a return with a lent sign-in, and an unanswered page on a finished task. The steps share
 * the arrays, so their counts build on each other: two wakes after the first return, three after
 * the second, and still three at the end.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Card } from '../../../shared/cards/card.ts';
import type { TaskRecord } from '../../../shared/records/task.ts';
import { renderWake } from '../../wakes/renderWake.ts';
import type { WakeBody } from '../../wakes/wake.ts';
import { BrowserNews } from './browserNews.ts';

const BROWSER = { session: 's', generation: 2 };

/**
 * A card that BrowserNews would answer if the browser matches: it hands the browser over, has no
 * end, and carries an action that opens the browser.
 */
function request(id: string, generation: number): Card {
  return {
    ...{ id, author: 'crewmate', priority: 1, title: id, meta: '', body: '', status: 'ready', createdAt: 1 },
    actions: [{ id: 'sign-in', label: 'Sign in', effect: { kind: 'open', target: 'browser' } }],
    attachment: { kind: 'browser', label: 'L', taskId: 't', session: 's', generation, handoff: true },
  };
}

test('a crewmate hears of its browser with the captain’s words, and only the request for that one goes down', () => {
  const kept: WakeBody[] = [];
  const answered: string[] = [];
  const written: string[] = [];
  let status: TaskRecord['status'] = 'active';
  const news = new BrowserNews({
    tasks: { get: () => ({ status }) as TaskRecord, atomic: (write) => write() },
    steer: {
      // Gives back a function because BrowserNews first keeps a wake and only later calls the
      // result to hand it over.
      keep: (_, wake) => {
        kept.push(wake);
        return async () => 'mid-turn';
      },
    },
    cards: {
      // Both cards share task and session with BROWSER, so only the generation tells them apart: 2
      // matches and 1 must stay unanswered.
      about: () => [request('its own', 2), request('an older one', 1)],
      resolve: ({ id }, { actionId }) => {
        answered.push(`${id}: ${actionId}`);
        return false;
      },
      close: () => undefined,
    },
    captainWrote: ({ words }) => written.push(words),
  });
  const returned = { site: 'shop.example', browser: BROWSER, once: 'browser-returned:s:2:1' };
  news.returned('t', { ...returned, after: 'Order.', words: 'The size is L.' });
  assert.deepEqual([answered, written], [['its own: sign-in'], ['The size is L.']]);
  const words = kept.map((wake) => (typeof wake === 'string' ? wake : renderWake(wake)));
  assert.match(
    words[0] ?? '',
    /on shop\.example\.[\s\S]*outcome is unknown: never submit[\s\S]*next you would: Order\. If you asked/,
  );
  assert.match(words[1] ?? '', /The size is L\./);
  news.returned('t', { ...returned, saved: true });
  assert.equal(answered.length, 1, 'a sign-in that was lent answered its card itself');
  const lent = kept.at(-1);
  assert(lent && typeof lent !== 'string' && lent.once === returned.once);
  assert.match(renderWake(lent), /use the sign-in kept on this computer for shop\.example/);
  assert.doesNotMatch(renderWake(lent), /You said that next you would/);
  // The fake get reads this variable at each call, so from here on the task counts as closed and
  // the next piece of news is dropped.
  status = 'done';
  news.unanswered('t', { site: 's', url: 'u', once: 'o' });
  assert.equal(kept.length, 3);
});
