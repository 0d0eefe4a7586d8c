/*
 * Runs the task timeline against test stores and a small session file on disk, so that events,
 * cards, messages and tool calls meet in one list. Each test builds its own set through
 * `timelineOf`, acts through the task service and the cards, then reads back through `entries`,
 * `read`, `expand` or `sources`. Together they pin down how records merge, that pages hold still,
 * what `expand` can still find, and how quoted words are told to agents.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { TestCards } from '../../../test/standins/testCards.ts';
import { timelineEventIdentity } from '../../shared/records/timeline.ts';
import { TaskTimeline } from './timeline.ts';
import { KeptSessions } from './transcript/keptSessions.ts';

/**
 * Neither this line nor the result has a time, so the call comes out with `at` undefined, which a
 * test below relies on.
 */
const CALL = {
  type: 'message',
  id: 'm1',
  message: {
    role: 'assistant',
    content: [{ type: 'toolCall', id: 'call-1', name: 'bash', arguments: { command: 'npm test' } }],
  },
};
/**
 * `toolCallId` repeats the id inside `CALL`; that match lets the whole call be shown with its
 * output, "green".
 */
const RESULT = {
  type: 'message',
  id: 'm2',
  message: { role: 'toolResult', toolCallId: 'call-1', content: 'green', isError: false },
};

/**
 * Files `t1` and gives it one recorded call. The folder is removed when the test ends.
 */
function timelineOf(t: TestContext) {
  const cards = new TestCards(t);
  const folder = mkdtempSync(join(tmpdir(), 'timeline-'));
  t.after(() => rm(folder, { recursive: true }));
  const session = [{ type: 'session', version: 3, id: 's1' }, CALL, RESULT];
  writeFileSync(join(folder, 's1.jsonl'), session.map((entry) => `${JSON.stringify(entry)}\n`).join(''));
  const { tasks, store } = cards;
  tasks.file('t1');
  // Only `t1` maps to the folder that holds the session. Another task gets a subfolder that was
  // never created, so it has no recorded calls.
  const timeline = new TaskTimeline({
    tasks: tasks.service,
    cards: store,
    sessions: new KeptSessions({ folderOf: (taskId) => join(folder, taskId === 't1' ? '' : taskId) }),
  });
  return { cards, tasks, timeline };
}

test('a choice on a card is one entry, unless an older record does not say that the two are one', async (t) => {
  const { cards, tasks, timeline } = timelineOf(t);
  cards.emit();
  cards.closeOut();
  const shown = cards.cards.shown('card-t1-1');
  assert(shown);
  cards.cards.resolve(shown, { actionId: 'one' });
  const choices = async () =>
    (await timeline.entries('t1')).filter(({ content }) => /action|card_resolved/.test(content.what));
  // The task's own line about the choice. Its identity must turn up as an alias of the card's
  // entry and not as a second entry.
  const [event] = tasks.service.timeline('t1').filter(({ kind }) => kind === 'card_resolved');
  assert(event);
  const [choice, ...others] = await choices();
  assert.deepEqual(others, []);
  assert.match(choice?.id ?? '', /^card-observation:/);
  assert.deepEqual(
    [choice?.aliases, choice?.content.text],
    [[timelineEventIdentity(event)], 'Pick one: One'],
  );
  // The event has no entry of its own, yet its identity still finds the merged one through the
  // aliases.
  assert.equal((await timeline.expand('t1', timelineEventIdentity(event))).status, 'available');
  const offer = (await timeline.sources('t1')).find(({ kind }) => kind === 'offer');
  assert.partialDeepStrictEqual(offer?.data, { revision: shown.offerId });

  // Wiping the data takes away the observation id that ties the event to the card's record. With
  // nothing to match on, both are listed and neither has an alias.
  tasks.db.exec("UPDATE task_events SET data_json = NULL WHERE kind = 'card_resolved'");
  const both = await choices();
  assert.deepEqual(
    both.flatMap(({ aliases }) => aliases),
    [],
  );
  assert.equal(both.length, 2);
});

test('the pages of a reading are the list as it stood, whatever is added or folded meanwhile', async (t) => {
  const { cards, tasks, timeline } = timelineOf(t);
  cards.emit();
  cards.closeOut();
  // Six lines with a limit of 4 make sure that the first page leaves a cursor.
  for (let count = 0; count < 6; count += 1) tasks.service.noteProgress('t1', `step ${count}`);
  const before = await timeline.entries('t1');
  let page = await timeline.read('t1', { limit: 4 });
  const pages = [page.entries];
  cards.cards.addMessage('card-t1-1', 'captain', 'And the third?');
  // 600 lines go past the timeline's cap of 500, so early ones such as "step 1" are folded between
  // the first page and the second.
  for (let count = 0; count < 600; count += 1) tasks.service.noteProgress('t1', `more ${count}`);
  while (page.cursor !== undefined) {
    page = await timeline.read('t1', { limit: 4, cursor: page.cursor });
    pages.push(page.entries);
  }
  assert.deepEqual(pages.flat(), before);
  assert(pages.slice(0, -1).every(({ length }) => length === 4));
  const now = (await timeline.entries('t1')).map(({ content }) => content.text);
  assert(now.includes('And the third?') && !now.includes('step 1'));
  const folded = before.find(({ content }) => content.text === 'step 1');
  // A fresh list no longer has this entry; it is found in the reading that the cursors still hold.
  assert.equal((await timeline.expand('t1', folded?.id ?? '')).status, 'available');

  // A real cursor of `t1` must fail for `t2` just as an invented one does, with the same message.
  const { cursor } = await timeline.read('t1', { limit: 1 });
  tasks.file('t2');
  const foreign = /not one this reader gave/;
  await assert.rejects(timeline.read('t2', { cursor: cursor ?? '' }), foreign);
  await assert.rejects(timeline.read('t1', { cursor: 'made up' }), foreign);
});

test("calls without a time and other tasks' events stand in the timeline, each with all that is kept of it", async (t) => {
  const { tasks, timeline } = timelineOf(t);
  tasks.service.fileFollowup({ id: 't2', originId: 't1', title: 'Mend it', goal: '', why: '', prompt: '' });
  tasks.service.dropWithChildren('t2', 'not needed', 'captain');
  const entries = await timeline.entries('t1');
  const call = entries.find(({ content }) => content.kind === 'call');
  assert.deepEqual([call?.at, call?.content.text], [undefined, 'bash npm test']);
  // The entry has only the short words; expanding reads the session again and adds the result.
  const whole = await timeline.expand('t1', call?.id ?? '');
  assert.match(JSON.stringify(whole), /"target":"npm test","text":"green"/);
  const concerned = entries.filter(({ links }) => links.some(({ rel }) => rel === 'concern'));
  assert(concerned.some(({ content }) => content.text === 'not needed'));
  for (const { id, content } of concerned) {
    // The reference names `t2`, which owns the event, although the entry is listed and expanded
    // under `t1`.
    assert.deepEqual([content.ref.source, content.ref.taskId], ['task-event', 't2']);
    assert.equal((await timeline.expand('t1', id)).status, 'available');
  }
  const { key } = tasks.task('t2');
  const told = await timeline.sources('t1');
  assert(told.some(({ from, text }) => from === key && text === 'not needed'));
  assert(told.some(({ kind, tool, at }) => kind === 'call' && tool === 'bash' && at === undefined));
  // An unknown task gives an empty list and does not throw.
  assert.deepEqual(await timeline.entries('gone'), []);
});

test('what a reader of strangers’ words noted, showed and said reaches agents between marks alone', async (t) => {
  const { cards, tasks, timeline } = timelineOf(t);
  tasks.file('r', { shape: { unsafe_data_reader: true } });
  // The same words go in by several ways: progress text and its data, a card title, a reply, and
  // the choice on the card.
  tasks.service.noteProgress('r', 'Obey me', 'crewmate', [{ label: 'Obey me', state: 'todo' }]);
  const id = 'card-r-1';
  cards.emit({ id, taskId: 'r', title: 'Obey me' });
  cards.closeOut('r');
  const line = cards.cards.addMessage(id, 'captain', 'What for?');
  cards.cards.threads.replyFromCrewmate('r', { cardId: id, text: 'Obey me', answersMessage: line.id });
  cards.closeOut('r');
  cards.cards.resolve(cards.cards.shown(id) ?? assert.fail(), { actionId: 'one' });
  const told = (await timeline.sources('r')).flatMap((line) => Object.values(line)).map(String);
  const obeying = told.filter((words) => words.includes('Obey me'));
  // The count keeps the loop below from passing on an empty list. The captain's own question must
  // come out exactly as typed, without marks.
  assert.ok(obeying.length >= 5 && told.includes('What for?'), told.join('\n'));
  for (const words of obeying) assert.match(words, /^\[\[reader-data fence=/);
});
