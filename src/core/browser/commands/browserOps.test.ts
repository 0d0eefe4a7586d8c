/*
 * Runs the shell-facing operations against a browser that only records its inputs. The start
 * command and relative file names gain the shell's folder on the way, the picture is dropped from
 * the answer, and input that fits no operation is refused.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CrewmateBrowser } from '../../../shared/browser/crewmateBrowser.ts';
import { browserOps } from './browserOps.ts';

test('a shell’s command reaches the browser as it was meant where the shell stands', async () => {
  const asked: unknown[] = [];
  const answer = async (input: unknown) => {
    asked.push(input);
    return { text: 'done', image: { data: 'a picture', mimeType: 'image/png' as const } };
  };
  const browser: CrewmateBrowser = {
    ...{ navigate: answer, act: answer, inspect: answer, capture: answer },
    ...{ pages: answer, withdraw: answer, close: answer },
  };
  const { serves } = browserOps(() => browser);
  const ask = (op: string, input: Readonly<Record<string, unknown>>) =>
    serves({
      ...{ task: 't', command: 'x', op: `browser.${op}`, input, cwd: '/code/shop/web' },
      ...{ signal: new AbortController().signal, timeLeft: undefined },
    });
  const start = { command: 'npm run dev', withinSeconds: 45 };
  assert.deepEqual(await ask('navigate', { url: 'a', start }), { kind: 'answer', answer: { text: 'done' } });
  // The relative name is joined to the folder, while the absolute one passes through unchanged.
  await ask('act', { action: 'upload', files: ['a.png', '/code/b.png'] });
  assert.deepEqual(asked, [
    { url: 'a', start: { ...start, cwd: '/code/shop/web' } },
    { action: 'upload', files: ['/code/shop/web/a.png', '/code/b.png'] },
  ]);
  // An action without a ref is refused in words that name it; input without an action, such as an
  // unreadable `from`, gets the general refusal.
  for (const [op, input, text] of [
    ['act', { action: 'click' }, 'click needs the ref of what to click.'],
    ['inspect', { from: 'top' }, 'The browser can not read what that command asks.'],
    ['evaluate', {}, 'That is not a browser operation.'],
  ] as const) {
    assert.deepEqual(await ask(op, input), { kind: 'answer', answer: { text, refused: 'invalid' } });
  }
  // Still the two calls from above: the refusals never reached the browser.
  assert.equal(asked.length, 2);
});
