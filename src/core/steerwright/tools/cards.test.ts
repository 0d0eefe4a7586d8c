import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { settled } from '../../../../test/standins/seatSession.ts';
import { TestSteerwright } from '../../../../test/standins/testSteerwright.ts';
import { cardTools } from './cards.ts';

const { signal } = new AbortController();
const go = { id: 'go', label: 'Go', default: true };

/** The steerwright in a turn of the captain's, with its real tools for cards. */
async function steerwright(t: TestContext) {
  const home = new TestSteerwright(t);
  const { cards } = home.stack;
  const { service: tasks } = home.tasks;
  for (const id of ['t1', 't2']) home.tasks.file(id);
  // Stands in for the real check: an action counts as carried out just when it has no effect. So
  // "go" passes, while the merge action below is refused.
  home.tools = cardTools({ cards, tasks, cardActions: { isCarriedOut: ({ effect }) => !effect } });
  const agent = home.start();
  await agent.converse('which one?');
  await settled();
  // Runs the tool straight from the newest session's list, and fails the test by name when the
  // tool isn't there.
  const call = async (name: string, args: object) => {
    const tool = home.sessions.newest.spec.tools.find((each) => each.name === name);
    return (await (tool ?? assert.fail(name)).run(args, signal)).text;
  };
  // A refusal is told by its reason and an action by its kind, so one list shows both in the order
  // in which they were noted.
  const facts = () =>
    tasks.capture
      .listAsks()[0]
      ?.deliveryFacts.entries.map((entry) => ('reason' in entry ? entry.reason : entry.kind));
  return { home, cards, tasks, call, facts };
}

test('the steerwright shows, revises and closes its own cards, under ids of its own', async (t) => {
  const { home, cards, tasks, call, facts } = await steerwright(t);
  const [{ key } = assert.fail(), second = assert.fail()] = tasks.list();
  const shown = await call('emit_card', {
    id: 'pick',
    title: 'Which?',
    body: '<p>One?</p>',
    task_id: key,
    related: [second.key],
    actions: [go],
  });
  assert.equal(shown, 'Card shown: Which? (card-zw-pick)');
  assert.deepEqual(
    [cards.shown('card-zw-pick')?.taskId, cards.shown('card-zw-pick')?.awaiting],
    [tasks.byKey(key)?.id, undefined],
  );
  assert.deepEqual(cards.shown('card-zw-pick')?.relatedTaskIds, [second.id]);
  // This revision names no task, yet the card must stay with the first one, since that is still
  // open.
  await call('emit_card', { id: 'pick', title: 'Which one?', body: '', actions: [go] });
  const revised = cards.shown('card-zw-pick');
  assert.deepEqual([revised?.title, revised?.taskId], ['Which one?', tasks.byKey(key)?.id]);
  // The ids of the tasks that have a gate, which here follow the card with its open choice.
  const held = () => tasks.list().flatMap(({ id, gate }) => (gate ? id : []));
  assert.deepEqual(held(), [revised?.taskId]);
  const other = tasks.list().find(({ id }) => id !== revised?.taskId) ?? assert.fail();
  // Naming another task moves the card, and the gate must move with it instead of staying on both.
  await call('emit_card', { id: 'pick', title: 'Which one?', body: '', actions: [go], task_id: other.id });
  assert.deepEqual(held(), [other.id]);
  assert.match(await call('emit_card', { id: 'pick', reply: 'The first.' }), /Replied in the thread/);
  assert.match(
    await call('close_card', { card_id: 'card-zw-pick', reason: 'Moot' }),
    /^Closed card "Which one\?"/,
  );
  assert.deepEqual(held(), []);
  // Two revisions, the first showing and the reply make four entries; closing the card adds none.
  assert.deepEqual(facts(), ['card', 'card', 'card', 'card']);
  await home.sessions.newest.answer('Here.');
  assert.equal(tasks.capture.listAsks()[0]?.delivery, 'covered');
});

test("a card of the steerwright's that can't go up is refused, and so is what belongs to a crewmate", async (t) => {
  const { home, cards, tasks, call, facts } = await steerwright(t);
  home.stack.emit();
  home.stack.closeOut();
  const merge = { ...go, effect: { kind: 'merge', after: 'close' } };
  // With t2 closed, a card that asks for a choice about it has to be refused.
  tasks.close('t2', { status: 'done', reason: 'finished', actor: 'captain' });
  const refused: readonly (readonly [args: object, words: RegExp])[] = [
    [{ task_id: 'nope' }, /unknown task_id "nope"/],
    [{ task_id: 't2', actions: [go] }, /create_task, with basis t2/],
    [{ task_id: 't1', actions: [merge] }, /can't carry out a "merge" effect yet/],
    [{ id: 'card-t1-1' }, /only its author revises it/],
  ];
  for (const [args, words] of refused)
    await assert.rejects(call('emit_card', { title: 'T', ...args }), words);
  await assert.rejects(
    call('close_card', { card_id: 'card-t1-1' }),
    /not yours to close\. Its crewmate closes it/,
  );
  // The first three cases fail as cards of its own, the fourth because a crewmate wrote the card.
  // The refused close_card leaves no entry.
  assert.deepEqual(facts(), ['card-refused', 'card-refused', 'card-refused', 'crewmate-owns']);
  assert.deepEqual(
    cards.snapshot().map(({ id, title }) => [id, title]),
    [['card-t1-1', 'Pick one']],
  );
});
