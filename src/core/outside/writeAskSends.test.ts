import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestTasks } from '../../../test/standins/testTasks.ts';
import type { Card } from '../../shared/cards/card.ts';
import type { CardClick } from '../cards/cardClick.ts';
import type { TypedWake } from '../wakes/wake.ts';
import { inputLines } from './approvalCard.ts';
import { holdCall, type NewHeldCall } from './heldCalls.ts';
import { WriteAskSends } from './writeAskSends.ts';

const WRITE: NewHeldCall = {
  kind: 'write',
  call: 'POST /repos/other/app/issues',
  place: 'GitHub',
  method: 'POST',
  path: '/repos/other/app/issues',
};

function sendingHome() {
  const tasks = new TestTasks();
  const sent: string[] = [];
  const wakes: TypedWake[] = [];
  const heard: unknown[] = [];
  const sends = new WriteAskSends({
    tasks: tasks.service,
    hostCards: { raiseHostCard() {}, withdrawHostCard() {} },
    gateway: {
      sendAsk: async (taskId, askId) => {
        const outcome = { kind: 'answered', status: 201, requestId: null } as const;
        if (tasks.service.delivery.takeWriteAsk(taskId, askId)) sent.push(askId);
        tasks.service.delivery.recordWriteAskOutcome(taskId, askId, outcome);
        return { ok: true, call: WRITE.call, place: WRITE.place, outcome };
      },
    },
    web: { sendTaken: () => assert.fail('No page was asked for') },
    integrations: { sendAsk: () => assert.fail('No integration was asked for') },
    buildRows: { answer: () => assert.fail('No work was proposed') },
    crewmateHears: ({ sent: { answers } }) => ({ alongside: () => void heard.push(answers) }),
    notify: (wake) => void wakes.push(wake),
    tell() {},
  });
  const click = (taskId: string, ask: string): CardClick => ({
    card: { id: `card-${taskId}-tell`, taskId, body: '' } as Card,
    action: { id: 'send', label: 'Send it', effect: { kind: 'request_write', ask } },
    by: 'captain',
    sent: { answers: [], notes: [], images: [], files: [], fileWords: '' },
  });
  return { tasks, sends, sent, wakes, heard, click };
}

test('a click on a crewmate’s card sends the one call that it names, once', async () => {
  const { tasks, sends, sent, wakes, heard, click } = sendingHome();
  for (const [id, shape] of [
    ['t', {}],
    ['r', { unsafe_data_reader: true }],
  ] as const)
    tasks.file(id, { shape });
  const { id } = holdCall(tasks.service, 't', { ...WRITE, input: '{"title":"<b>Pay</b>"}' });
  const pressed = click('t', id);
  const { body } = sends.withCalls({
    ...pressed.card,
    body: '<p>A harmless note.</p>',
    actions: [pressed.action],
  });
  assert.match(body, /harmless.*What “Send it” sends:.*POST \/repos\/other\/app\/issues.*&lt;b&gt;Pay/s);
  const answers = [{ name: 'anything_else', values: [], changed: true, written: 'Be kind' }];
  const { alongside, afterwards } = sends.requestWrite({ ...pressed, sent: { ...pressed.sent, answers } });
  alongside?.();
  assert.deepEqual([sent, heard], [[], [answers]]);
  await afterwards?.();
  assert.deepEqual([sent, wakes.map(({ once }) => once)], [[id], [`write-answered:${id}`]]);
  assert.throws(() => sends.requestWrite(click('t', id)), /sent or taken back before/);
  // A card that strangers may have worded sends nothing.
  const asked = holdCall(tasks.service, 'r', WRITE);
  assert.throws(() => sends.requestWrite(click('r', asked.id)), /only the app's own card/);
});

test('the next start sends what was chosen and never left, and nothing that may have left', async () => {
  const { tasks, sends, sent, wakes, click } = sendingHome();
  tasks.file('t');
  const [chosen, left, waiting] = ['1', '2', '3'].map((path) =>
    holdCall(tasks.service, 't', { ...WRITE, path }),
  );
  assert.ok(chosen && left && waiting);
  for (const { id } of [chosen, left]) sends.requestWrite(click('t', id)).alongside?.();
  tasks.service.delivery.takeWriteAsk('t', left.id);
  await sends.resume();
  await sends.resume();
  const kinds = tasks.task('t').delivery?.writeAsks?.map(({ outcome }) => outcome?.kind);
  assert.deepEqual([sent, kinds, wakes.length], [[chosen.id], ['answered', 'unknown', undefined], 2]);
});

test('the captain reads what a call would send, whatever its form', () => {
  const marks = 'class="amx-ask-input" data-amx-call-body';
  const cases: Readonly<Record<string, string>> = {
    'no <json>': `<pre ${marks}>no &lt;json&gt;</pre>`,
    '[]': `<pre ${marks}>[]</pre>`,
    '{}': `<pre ${marks}>{}</pre>`,
    '{"body":"<b>","labels":["a"]}': `<dl ${marks}><dt class="amx-muted">body</dt><dd>&lt;b&gt;</dd><dt class="amx-muted">labels</dt><dd>[&quot;a&quot;]</dd></dl>`,
  };
  for (const [input, markup] of Object.entries(cases)) assert.equal(inputLines(input), markup);
});
