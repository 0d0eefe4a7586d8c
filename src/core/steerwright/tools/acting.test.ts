import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { settled } from '../../../../test/standins/seatSession.ts';
import { TestSteerwright } from '../../../../test/standins/testSteerwright.ts';
import type { CrewHolds } from '../../crew/crewCore.ts';
import { CrewSteer } from '../../crew/turns/steer.ts';
import type { InboxRow } from '../../storage/inbox/inboxRow.ts';
import { turnOriginOf } from '../turnOrigin.ts';
import { cardTools } from './cards.ts';
import { type CrewToolOwners, crewTools } from './crew.ts';
import { supervisionTools } from './supervision.ts';
import { taskTools } from './tasks.ts';

const { signal } = new AbortController();

/** A steerwright with its tools for crewmates and cards, on a task whose crewmate reads its lane later. */
function acting(t: TestContext) {
  const home = new TestSteerwright(t);
  const { tasks, inbox, stack, events } = home;
  tasks.file('t1');
  const holds: CrewHolds = {
    laneHold: (id) =>
      id === 'costly' ? { kind: 'cost-limit', holder: id, limitUsd: 50, cardId: 'card-cost-1' } : undefined,
  };
  const steer = new CrewSteer({
    inbox,
    tasks: tasks.service,
    holds,
    turns: { handOver: async () => false, serveLane: async () => {} },
    keepPictures: async () => [],
    settling: () => ({ holdForGuidance: () => undefined }),
    wake: () => {},
  });
  const supervisor = { members: { steer, holds, intake: {}, sessions: {}, facts: {} } };
  const owners = {
    supervisor,
    tasks: tasks.service,
    cards: stack.cards,
    cardActions: { isCarriedOut: () => true },
    cardStore: stack.store,
    inbox,
    settling: {},
    broadcastEvent: (event: (typeof events)[number]) => void events.push(event),
  } as unknown as CrewToolOwners &
    Parameters<typeof cardTools>[0] &
    Parameters<typeof supervisionTools>[0] &
    Parameters<typeof taskTools>[0];
  home.tools = [
    ...crewTools(owners),
    ...cardTools(owners),
    ...supervisionTools(owners),
    ...taskTools(owners),
  ];
  void home.agent.dispose();
  home.start();
  const call = async (name: string, args: object) => {
    const tool = home.sessions.newest.spec.tools.find((one) => one.name === name) ?? assert.fail(name);
    return (await tool.run(args, signal)).text;
  };
  const say = async (text: string) => {
    await home.agent.converse(text);
    await settled();
  };
  const ask = () => tasks.service.capture.listAsks().at(-1) ?? assert.fail();
  return { home, call, say, ask };
}

test('a question to a crewmate holds its message until the answer comes, and guidance makes the task its work', async (t) => {
  const { home, call, say, ask } = acting(t);
  const { service, db } = home.tasks;
  await say('Which port does it use?');
  const token = `ghp_${'a1B2'.repeat(9)}`;
  assert.match(
    await call('steer_crewmate', { task_id: 't1', message: `Which port? ${token}` }),
    /has not started/,
  );
  const { id, requestId } = ask();
  assert.equal(home.inbox.awaitsResponse(requestId ?? ''), true);
  assert.deepEqual(service.capture.askCoverage([id]).work, []);
  const [lane = assert.fail()] = home.inbox.allFor('t1');
  assert.deepEqual(lane.facts?.kind, 'steerwright-question');
  assert(home.events.some((event) => event.type === 'steerwright_emote' && event.emote === 'nod'));
  await home.sessions.newest.answer('I asked.');
  assert.deepEqual([ask().delivery, ask().acceptedAt], ['covered', null]);

  const steered = service.timeline('t1').find(({ kind }) => kind === 'steered') ?? assert.fail();
  assert.match(steered.text, /^Which port\? \[redacted/);
  assert.doesNotMatch(steered.text, /ghp_/);
  const decisions = db.prepare(`SELECT facts_json FROM decisions WHERE kind = 'turn'`).all();
  const [decision = assert.fail()] = decisions.map(({ facts_json }) => JSON.parse(String(facts_json)));
  assert.deepEqual(
    [steered.ref, steered.data?.decision, steered.data?.via],
    [decision.id, decision.id, 'tool'],
  );
  assert.deepEqual([decision.outcome, decision.delivered], ['served', true]);

  await say('Tell it to hurry');
  await call('steer_crewmate', { task_id: 't1', message: 'Hurry', response_mode: 'guidance-only' });
  assert.deepEqual([ask().requestId, ask().taskId], [null, 't1']);
});

test('a message whose question was taken back is asked for its answer again', async (t) => {
  const { home, call, say, ask } = acting(t);
  await say('Which port does it use?');
  await call('steer_crewmate', { task_id: 't1', message: 'Which port?' });
  await home.sessions.newest.answer('I asked.');
  home.agent.sweepAnswers();
  assert.equal(ask().delivery, 'covered');
  home.agent.notifyOp('The port is in its settings: 80.', 'agent');
  home.tasks.now += 60_000;
  home.agent.pokeInbox();
  await settled();
  const withdraw = () => call('update_task', { task: 't1', withdraw_question: true });
  assert.match(await withdraw(), /wait for no answer of the crewmate of SCR-1 any more\.$/);
  assert.match(await withdraw(), /^Nothing that you asked/);
  assert.deepEqual(home.inbox.allFor('t1'), [], 'its crewmate never reads it');
  await home.sessions.newest.answer('');
  home.agent.sweepAnswers();
  assert.equal(ask().delivery, 'retrying');
});

test('what answers a message late, and a further question for it, belong to it without being told so', async (t) => {
  const { home, call, say, ask } = acting(t);
  const { cards } = home.stack;
  const nextTurn = async () => {
    home.tasks.now += 60_000;
    home.agent.pokeInbox();
    await settled();
  };
  await say('How far is it?');
  await home.sessions.newest.answer('Far.');
  await nextTurn();
  await call('emit_card', { id: 'far', title: 'Two days', body: '<p>Two days.</p>', actions: [] });
  await home.sessions.newest.answer('');
  cards.pressNote(cards.shown('card-zw-far') ?? assert.fail());
  assert.equal(ask().answerCardId, 'card-zw-far');

  await say('Which port?');
  await call('steer_crewmate', { task_id: 't1', message: 'Which port?' });
  await home.sessions.newest.answer('I asked.');
  const first = ask().requestId ?? assert.fail();
  const response = { requestId: first, responseId: 'r1', status: 'answered' } as const;
  home.inbox.submitResponse(response, 't1', 'In or out?');
  await nextTurn();
  await call('steer_crewmate', { task_id: 't1', message: 'Both' });
  await home.sessions.newest.answer('');
  assert.equal(home.inbox.awaitsResponse(ask().requestId ?? ''), true);
  assert.deepEqual([ask().delivery, ask().acceptedAt, home.lane()], ['covered', null, []]);

  home.tasks.file('t2');
  await say('Mend it');
  await call('steer_crewmate', { task_id: 't2', message: 'Mend it', response_mode: 'guidance-only' });
  await home.sessions.newest.answer('');
  home.tasks.service.close('t2', { status: 'done', reason: 'finished', actor: 'steerwright' });
  home.agent.sweepAnswers();
  await nextTurn();
  const actions = [{ id: 'keep', label: 'Keep it', default: true }];
  await call('emit_card', { id: 'mended', title: 'Mended', body: '<p>Keep it?</p>', actions });
  await home.sessions.newest.answer('');
  home.agent.sweepAnswers();
  assert.deepEqual([ask().delivery, home.lane()], ['covered', []], 'it was asked for the answer once');
});

test('a turn that began without the captain is theirs once it has read their words, and no longer when they take them back', async (t) => {
  const { home, call, say, ask } = acting(t);
  const flag = () => call('flag_missed_escalation', { task_id: 'nobody', note: 'I had to know' });
  home.agent.notifyOp('Something happened.', 'agent');
  home.tasks.now += 60_000;
  home.agent.pokeInbox();
  await settled();
  const refusal = await flag();
  await say('You had to tell me');
  assert.equal(await flag(), refusal);
  home.sessions.newest.emit({ type: 'turn_end', taskId: 'steerwright' });
  assert.match(await flag(), /No task is named "nobody"/);
  home.agent.takeBack(ask().id);
  await assert.rejects(flag(), /The captain took back message/);
});

test('words to a crewmate that its cost limit holds are answered with what ends that', async (t) => {
  const { home, call, say } = acting(t);
  home.tasks.file('costly');
  home.tasks.service.starts.claimForDispatch('costly');
  await say('Tell it to hurry');
  assert.match(
    await call('steer_crewmate', { task_id: 'costly', message: 'Hurry' }),
    /^Saved, .*passed its \$50 cost limit.*card-cost-1/,
  );
});

test('a turn that failed leaves why on the tasks that it read of, without anything secret', async (t) => {
  const { home } = acting(t);
  const key = `sk-ant-${'a1B2'.repeat(12)}`;
  const facts = {
    kind: 'dead-wait',
    task: { id: 't1', key: 'T-1', title: 'T' },
    on: { id: 'x', key: 'X', title: 'X', closed: 'dropped' },
  } as const;
  home.agent.notifyOp({ facts }, 'agent', 't1');
  home.tasks.now += 60_000;
  home.agent.pokeInbox();
  await settled();
  await home.sessions.newest.answer({ error: `401 invalid key ${key}` });
  const [row = assert.fail()] = home.tasks.db.prepare(`SELECT * FROM decisions WHERE kind = 'turn'`).all();
  const { outcome, inbox, error } = JSON.parse(String(row.facts_json));
  assert.deepEqual([row.task_id, row.wake, outcome, inbox], ['t1', 'dead-wait', 'failed', 'released']);
  assert.match(error, /401/);
  assert.doesNotMatch(JSON.stringify(row), /a1B2/);
});

test('a card that repeats another is flagged, and one that held an answer says whose when it goes', async (t) => {
  const { home, call, say, ask } = acting(t);
  await say('How long?');
  const card = { id: 'long', title: 'Two days', body: '<p>Two days.</p>', actions: [] };
  await call('emit_card', card);
  await call('emit_card', { ...card, id: 'again' });
  const flag = { card_id: 'card-zw-again', repeats: 'card-zw-long', note: 'Both say two days' };
  assert.match(await call('flag_duplicate', flag), /^Flagged/);
  assert.match(await call('flag_duplicate', { ...flag, repeats: 'card-zw-none' }), /no card has the id/);
  const { duplicate_of } =
    home.tasks.db.prepare(`SELECT * FROM cards WHERE id = 'card-zw-again'`).get() ?? {};
  assert.equal(duplicate_of, 'card-zw-long');
  await call('close_card', { card_id: 'card-zw-long' });
  assert.match(
    await call('close_card', { card_id: 'card-zw-again' }),
    new RegExp(`The captain's message ${ask().id} \\("How long\\?"\\) now has no answering card up\\.`),
  );
});

test('work keeps whose word or report it came from, and a script has none', () => {
  const row = (facts: object) => ({ facts }) as unknown as InboxRow;
  const choice = (by: string) =>
    row({
      ...{ kind: 'card-choice', to: 'steerwright', by, choice: { id: 'go', label: 'Go on' } },
      ...{ card: { id: 'c1', title: 'Next?' }, answers: ['- size: "Big"'] },
    });
  const report = (id: string) =>
    row({
      kind: 'report',
      task: { id, title: 'T' },
      crewmate: 'crewmate 1',
      excerpt: '',
      filed: [],
      cards: [],
    });
  assert.deepEqual(turnOriginOf([choice('captain')], { id: 'a1' }), { kind: 'asked', askId: 'a1' });
  assert.deepEqual(turnOriginOf([report('t1'), choice('captain')], undefined), {
    ...{ kind: 'chose', choice: 'Go on', card: 'Next?', written: '- size: "Big"' },
  });
  assert.equal(turnOriginOf([choice('script')], undefined), undefined);
  assert.deepEqual(turnOriginOf([report('t1')], undefined), { kind: 'report', taskId: 't1' });
  assert.equal(turnOriginOf([report('t1'), report('t2')], undefined), undefined);
  // Two automations for nine o'clock run in one turn.
  const fired = (id: string) => row({ kind: 'scheduled', prompt: '', catchUp: false, rule: { id } });
  const both = [fired('r1'), fired('r2')];
  assert.equal(turnOriginOf(both, undefined), undefined);
  assert.deepEqual(turnOriginOf(both, { id: 'a1' }, 'r2'), { kind: 'automation', ruleId: 'r2' });
  assert.deepEqual(turnOriginOf(both, { id: 'a1' }, 'gone'), { kind: 'asked', askId: 'a1' });
});
