/*
 * Checks, through one small harness bound to task `t1`, that live text is joined, redacted and
 * dropped at a tool start or a turn's end, and that a cut at the limit shows no rest of a secret.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ZwEvent } from '../../../shared/records/event.ts';
import { CrewLiveText, LIVE_TEXT_MAX } from './crewLiveText.ts';

function writing() {
  const live = new CrewLiveText();
  return {
    say: (text: string) => live.apply({ type: 'assistant_delta', taskId: 't1', text }),
    apply: (event: ZwEvent) => live.apply(event),
    read: () => live.read('t1', 7),
  };
}

test('what a crewmate writes is held until its conversation has it', () => {
  const { say, apply, read } = writing();
  say('I look ');
  say('around.');
  apply({ type: 'assistant_delta', taskId: 't2', text: 'Another.' });
  assert.deepEqual(read(), { taskId: 't1', text: 'I look around.', since: 7 });
  apply({ type: 'tool_start', taskId: 't1', callId: 'c1', toolName: 'bash' });
  assert.equal(read().text, '');
  say('Found API_KEY=aB3dE5 there');
  assert.equal(read().text, 'Found [redacted credential] there');
  apply({ type: 'turn_end', taskId: 't1' });
  assert.equal(read().text, '');
});

test('no end of a secret shows when its beginning is no longer held', () => {
  const { say, read } = writing();
  const line = `Cookie: sid=${'aB3'.repeat(20)}; theme=dark`;
  say(`${line}\nnext`);
  // The text is now 70 characters too long and the cookie line has 84, so its last 14 are still
  // held, two of the secret's among them. `read` has to skip everything up to the first line
  // break.
  say(`\n${'x'.repeat(LIVE_TEXT_MAX - 20)}`);
  assert.equal(read().text.slice(0, 8), 'next\nxxx');
  say('y'.repeat(LIVE_TEXT_MAX));
  assert.equal(read().text, '');
  say('\nand on');
  assert.equal(read().text, 'and on');
});
