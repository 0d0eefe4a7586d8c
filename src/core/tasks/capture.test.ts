/*
 * Tests how the captain's messages are kept, which work they cover and what a task says about
 * where it came from. Each test gets its own tasks from `listening`, files work, sends messages
 * with `say` and reads the outcome back through `capture`. `covered` goes from messages down to
 * work, and `above` goes from a task up to messages, so a new kind of relation between tasks can
 * change both. Expected times come from `tasks.now`, which makes the order of clock changes and
 * calls matter.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestTasks } from '../../../test/standins/testTasks.ts';
import type { AskRecord } from '../../shared/records/ask.ts';

/**
 * `started` decides how an origin quotes the message: a task begun with it answers `asked`, while
 * one that was only steered answers `said`.
 */
const SPAWN = { via: 'tool:spawn_crewmate', started: true } as const;
const STEER = { via: 'tool:steer_crewmate' } as const;

/** Tasks with a function that sends a message of the captain, each a while after the one before. */
function listening() {
  const tasks = new TestTasks();
  const { capture } = tasks.service;
  const say = (
    id: string,
    taskId?: string,
    as: Parameters<typeof capture.attachAsk>[2] = SPAWN,
  ): AskRecord => {
    // The clock moves before the message opens, so messages sent in a row get different times.
    tasks.now += 10;
    const ask = capture.openAsk({ id, text: `Words of ${id}` });
    if (taskId !== undefined) capture.attachAsk(id, taskId, as);
    // This record was read before the attachment, so its `taskId` is still null. Tests that need
    // the attached state call `getAsk` again.
    return ask;
  };
  const above = (id: string) => capture.asksAbove(id).map((ask) => ask.id);
  // The ids come in the order of the walk, so tests that expect several of them sort first.
  const covered = (...ids: string[]) => capture.askCoverage(ids).work.map(({ id }) => id);
  return { tasks, capture, say, above, covered };
}

test('a message keeps everything that came with it and came of it', () => {
  const { tasks, capture } = listening();
  tasks.file('a');
  const sent = {
    id: 'm1',
    text: 'See [attached file: log.txt]',
    captainText: 'See',
    at: 77,
    through: 'command',
    attachments: [{ name: 'shot.png', sha256: 'abc' }],
    messageFiles: [{ name: 'log.txt', path: '/files/log.txt' }],
    typedUnder: { cardId: 'card-1', line: 3 },
    hintTaskId: 'a',
    correctionOf: 'm0',
  } as const;
  // Given fields win over the defaults, so `at` stays 77 whatever the clock says. The hint
  // survives because task `a` was filed before.
  capture.openAsk(sent);
  const card = { outcome: 'action', kind: 'card', tool: 'emit_card', ref: 'card-2', at: 80 } as const;
  const refused = { outcome: 'refused', tool: 'emit_card', reason: 'card-refused' } as const;
  capture.noteDelivery(['m1'], refused);
  // Each call appends to the entries, so the refusal must still stand before the card.
  capture.noteDelivery(['m1'], card);
  capture.setAskDelivery('m1', 'unresolved', 'card-ask-m1');
  capture.setReply('m1', { text: 'It is', words: 'It is\nso', problem: true });
  capture.closeAsk('m1', 'failed');
  tasks.now = 90;
  // Stamps `acceptedAt` with the 90 set just before. Turn state and delivery are left alone, which
  // is why `failed` and `unresolved` are still expected beside an answer.
  capture.markAnswered('m1', 'card-2');
  const { capture: next } = tasks.restart();
  assert.deepEqual(next.getAsk('m1'), {
    ...sent,
    taskId: null,
    attachedVia: null,
    requestId: null,
    turnState: 'failed',
    delivery: 'unresolved',
    deliveryFacts: { entries: [refused, card] },
    noticeCardId: 'card-ask-m1',
    reply: { text: 'It is', words: 'It is\nso', problem: true },
    answerCardId: 'card-2',
    acceptedAt: 90,
    continues: null,
    takenBackAt: null,
  });
  tasks.db.exec(
    `UPDATE captain_asks SET delivery_facts_json = '{"entries":[{"outcome":"action","kind":"new"}]}'`,
  );
  // The stored entry is valid JSON but is not accepted as a fact: reading gives an empty list
  // instead of throwing.
  assert.deepEqual(next.getAsk('m1')?.deliveryFacts, { entries: [] });
  // A hint at a task that doesn't exist becomes null, and the message is kept all the same.
  next.openAsk({ id: 'm2', text: 'There', hintTaskId: 'gone' });
  assert.equal(next.getAsk('m2')?.hintTaskId, null);
});

test('the last turn is the newest message, and the one before it, whatever the clock said', () => {
  const { tasks, capture, say } = listening();
  assert.equal(capture.lastTurn(), null);
  const first = say('m1');
  capture.setReply('m1', { withdrawn: true });
  capture.takeBackAsk('m1');
  // With the 10 that `say` adds, `m2` is stamped 3,599,990 ms before `m1`. Ordering by `at` would
  // therefore swap the two rounds.
  tasks.now -= 3_600_000;
  const second = say('m2');
  // The comparison is strict about keys: `through` must be absent from both rounds, and
  // `takenBack` from the newer one.
  assert.deepEqual(capture.lastTurn(), {
    askId: 'm2',
    sentAt: second.at,
    you: 'Words of m2',
    reply: null,
    previous: {
      askId: 'm1',
      sentAt: first.at,
      you: 'Words of m1',
      reply: { withdrawn: true },
      takenBack: true,
    },
  });
  assert.equal(capture.getAsk('m1')?.delivery, 'covered');
});

test('a message stands once on each task it reached, and its work is the first that took effect', () => {
  const { tasks, capture, say, covered } = listening();
  for (const id of ['touched', 'work', 'second']) tasks.file(id);
  say('m1', 'touched', { via: 'tool:settle_task', tie: true });
  // A message without any task takes even a tie as its `taskId`, but coverage skips ties and stays
  // empty.
  assert.equal(capture.getAsk('m1')?.taskId, 'touched');
  assert.deepEqual(covered('m1'), []);
  // The only attachment so far is a tie, so `work` takes over as the message's task. `second` then
  // finds work already there and changes nothing on the message.
  capture.attachAsk('m1', 'work', STEER);
  capture.attachAsk('m1', 'second', STEER);
  // Turns the tie into work by changing the existing line. The next call asks for a tie again and
  // is ignored, since work never goes back to being a tie.
  capture.attachAsk('m1', 'touched', STEER);
  capture.attachAsk('m1', 'touched', { ...STEER, tie: true });
  assert.deepEqual([capture.getAsk('m1')?.taskId, capture.getAsk('m1')?.attachedVia], ['work', STEER.via]);
  assert.deepEqual(covered('m1').toSorted(), ['second', 'touched', 'work']);
  assert.deepEqual(tasks.kinds('touched'), ['created', 'ask']);
  assert.equal(tasks.lastLine('touched'), 'Words of m1');
});

test('a card has the task that waits for its answer, until that closes', () => {
  const { tasks, capture } = listening();
  const decision = capture.fileDecision({ cardId: 'card-1', title: 'Which colour?' });
  const row = capture.fileCardOperation({ cardId: 'card-2', title: 'Install it?' });
  assert.deepEqual(
    [decision.kind, decision.key, decision.gate],
    ['decision', 'SCR-1', { kind: 'captain', ref: 'card-1' }],
  );
  const raised = tasks.service.timeline(decision.id).at(-1);
  assert.deepEqual(
    [raised?.kind, raised?.ref, raised?.data],
    ['card_raised', 'card-1', { cardId: 'card-1', kind: 'decision' }],
  );
  assert.equal(capture.openDecisionFor('card-1')?.id, decision.id);
  // `card-2` has an open task, but it isn't a decision, so only the wider lookup below finds it.
  assert.equal(capture.openDecisionFor('card-2'), undefined);
  assert.equal(capture.openCardTaskFor('card-2')?.id, row.id);
  tasks.close(decision.id, 'answered');
  assert.equal(capture.openDecisionFor('card-1'), undefined);

  // A question filed with its outcome is closed from the start.
  const question = capture.fileQuestion({ title: 'Hello?', outcome: 'Hello.', cardId: 'card-3' });
  assert.deepEqual(
    [question.status, question.closedReason, question.outcome],
    ['done', 'answered', 'Hello.'],
  );
  assert.deepEqual(
    capture.questionsShownOn('card-3').map(({ id }) => id),
    [question.id],
  );
  capture.recordStartedFromCard(row.id, { cardId: 'card-3', replyId: '7' });
  assert.deepEqual(
    capture.startedFromCard('card-3').map(({ id }) => id),
    [row.id],
  );
  capture.recordResultHandoff(question.id, row.id);
  assert.equal(capture.resultHandoffOf(question.id), row.id);
});

test('a task says where it came from, nearest first', () => {
  const { tasks, capture, say, above } = listening();
  const { service } = tasks;
  tasks.file('asked');
  tasks.file('part', { parentId: 'asked' });
  say('m1', 'asked');
  const start = capture.getAsk('m1')?.at;
  const quoted = (through: number) => ({ kind: 'asked', at: start, text: 'Words of m1', through });
  // `through` counts the steps to the task that holds the origin: 1 from `part` to its parent.
  assert.deepEqual(capture.originAbout('part'), quoted(1));
  say('m2', 'part', STEER);
  assert.deepEqual(capture.originAbout('part'), quoted(1));
  // `m2` is attached to the part itself. `m1` is added because the origin quotes it and the walk
  // over parents finds it on `asked`.
  assert.deepEqual(above('part'), ['m1', 'm2']);

  tasks.file('reported');
  assert.equal(capture.saveOrigin('reported', { kind: 'report', taskId: 'asked' }), true);
  assert.deepEqual(capture.originAbout('reported'), quoted(1));
  // The origin is still quoted through the report, but a report is not a path that carries work
  // on, so no message reaches the task.
  assert.deepEqual(above('reported'), []);

  tasks.file('ruled');
  tasks.file('ruled-part', { parentId: 'ruled' });
  const rule = { kind: 'automation', ruleId: 'r1', name: 'Every morning' } as const;
  assert.equal(capture.saveOrigin('ruled', rule), true);
  // The first saved origin stays; a second one is refused with `false`.
  assert.equal(capture.saveOrigin('ruled', { kind: 'report', taskId: 'asked' }), false);
  const automation = { kind: 'automation', at: tasks.now, name: 'Every morning' };
  assert.deepEqual(capture.originAbout('ruled'), { ...automation, through: 0 });
  assert.deepEqual(capture.originAbout('ruled-part'), { ...automation, through: 1 });
  assert.deepEqual(above('ruled-part'), []);

  tasks.file('chosen');
  capture.saveOrigin('chosen', { kind: 'chose', choice: 'Build it' });
  assert.deepEqual(capture.originAbout('chosen'), {
    kind: 'chose',
    at: tasks.now,
    choice: 'Build it',
    card: '',
    text: '',
    through: 0,
  });

  const whole = tasks.file('unasked', { title: 'Tidy up' });
  tasks.file('unasked-part', { parentId: 'unasked' });
  assert.equal(capture.originAbout('unasked'), undefined);
  assert.deepEqual(capture.originAbout('unasked-part'), {
    kind: 'from',
    at: whole.createdAt,
    key: whole.key,
    title: 'Tidy up',
  });
  // Steering gives the part an origin of its own, which now comes before the mere mention of its
  // parent.
  const aimed = say('m3', 'unasked-part', STEER);
  assert.deepEqual(capture.originAbout('unasked-part'), {
    kind: 'said',
    at: aimed.at,
    text: 'Words of m3',
    through: 0,
  });
  assert.equal(service.get('unasked')?.status, 'open');
});

test('a message covers the work that carries its own on, never what waits for it or was found on it', () => {
  const { tasks, capture, say, above, covered } = listening();
  const { service } = tasks;
  tasks.file('old');
  tasks.file('old-part', { parentId: 'old' });
  tasks.file('waiter', { blockedBy: ['old'] });
  service.fileFollowup({ id: 'found', originId: 'old', title: 'f', goal: 'g', why: 'w', prompt: 'p' });
  say('m1', 'old');
  // A closed part still counts as covered below.
  tasks.close('old-part');
  tasks.file('new');
  service.dropWithChildren('old', 'again', 'captain', 'new');
  const steps = [{ title: 'Tell', goal: 'g', why: 'w', holds: ['waiter'] }];
  service.delivery.updateChangePresentation('new', () => ({
    revisions: [{ revision: 1, afterMerge: steps }],
    completion: { revision: 1 },
  }));
  tasks.now += 10;
  // Closing as merged files the step planned for revision 1, which carries `new` on.
  tasks.close('new', 'merged');
  const [step] = tasks.task('new').delivery?.afterMergeSteps ?? [];
  assert.ok(step?.id);
  assert.deepEqual(covered('m1').toSorted(), ['new', 'old', 'old-part', step.id].toSorted());
  // The step was filed at `tasks.now`, one past this limit, so only `old`, `old-part` and `new`
  // remain.
  assert.deepEqual(capture.askCoverage(['m1'], tasks.now - 1).work.length, 3);
  // The step reaches `m1` by way of `new` and then `old`, which `new` replaced. Waiting for a task
  // or being found on it is no such way.
  assert.deepEqual([above(step.id), above('waiter'), above('found')], [['m1'], [], []]);
  assert.deepEqual(capture.originAbout(step.id)?.kind, 'asked');
});

test('walks over parents, links and replacements that form a loop end', () => {
  const { tasks, capture, say } = listening();
  for (const id of ['a', 'b', 'c']) tasks.file(id);
  const { graph } = tasks.service;
  graph.link('a', 'b', 'discovered-from', 'host');
  graph.link('b', 'a', 'discovered-from', 'host');
  graph.link('b', 'c', 'replaced-by', 'host');
  graph.link('c', 'b', 'replaced-by', 'host');
  // Makes `a` and `b` each other's parent, beside the loops of links above.
  tasks.db.exec(
    "UPDATE tasks SET parent_id = CASE id WHEN 'a' THEN 'b' WHEN 'b' THEN 'a' END WHERE id <> 'c'",
  );
  say('m1', 'c', STEER);
  assert.equal(capture.originAbout('a')?.kind, 'from');
  // From `c` the walk takes the replacement `b`, then its part `a`, and must stop there with each
  // task listed once.
  assert.deepEqual(
    capture
      .askCoverage(['m1'])
      .work.map(({ id }) => id)
      .toSorted(),
    ['a', 'b', 'c'],
  );
  // Each of the two is a part of the other, so dropping must also end after reaching both.
  tasks.service.dropWithChildren('a', 'no', 'captain');
  assert.deepEqual([tasks.task('a').status, tasks.task('b').status], ['dropped', 'dropped']);
});
