import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ReportingCrew } from '../../../../test/standins/reportingCrew.ts';
import { renderWake } from '../../wakes/renderWake.ts';
import { CUT_TURN_WORDS } from '../../wakes/turns.ts';

/**
 * Words that the wake must carry when a report is passed on while its turn still runs.
 */
const CARD_COMING = 'its card is still coming';
const MINUTE_MS = 60_000;

test('a crewmate that stops is heard once, and its record has the very words', async (t) => {
  const crew = new ReportingCrew(t);
  assert.match(await crew.report('The door is mended.'), /^Reported\./);
  // A plain report is recorded at once but weighed when the turn ends, so there is no wake yet.
  assert.deepEqual(crew.heard(), [], 'its turn goes on');
  // The closing words are dropped because the turn already reported through the tool; the outcome
  // and the single event below confirm it.
  crew.end('Done.');
  assert.deepEqual(crew.heard(), ['[zw-op] crewmate 1 reported on task t1 "Task t1": The door is mended.']);
  // The supervision row stores the rendered wake, so its words must equal what the steerwright
  // heard.
  const [outcome] = crew.world.tasks.db.prepare('SELECT * FROM supervision_outcomes').all();
  assert.deepEqual(
    [outcome?.rule, outcome?.verdict, outcome?.words, outcome?.wake_kind],
    ['stopped', 'captain', crew.heard()[0], 'report'],
  );
  assert.equal(crew.world.tasks.task('t1').outcome, 'The door is mended.');
  const told = crew.world.events.filter(({ type }) => type === 'task_report');
  assert.deepEqual(told, [{ type: 'task_report', taskId: 't1', text: 'The door is mended.' }]);

  crew.begin();
  await crew.report('The door is mended.');
  crew.end();
  assert.equal(crew.heard().length, 2, 'the same words after another turn are another report');
});

test('only what a turn ends with is a report, and neither silence nor garbled tool calls are', (t) => {
  const crew = new ReportingCrew(t);
  // Missing, empty and blank words count as silence, and text with tool call markup is no report
  // either. With no earlier report to fall back on, nothing is recorded and the outcome stays
  // null.
  for (const text of [undefined, '', ' \n', 'to=functions.report {"text":"x"}']) {
    crew.begin();
    crew.end(text);
  }
  assert.deepEqual([crew.heard(), crew.sorts(), crew.world.tasks.task('t1').outcome], [[], [], null]);
  crew.begin();
  crew.end('Which port?');
  assert.deepEqual([crew.heard().length, crew.sorts()], [1, ['stopped']]);
});

test('the steerwright hears at once of what it must do, and of the last word when the turn ends', async (t) => {
  const crew = new ReportingCrew(t);
  // A blank reason is refused before anything is written, so the timeline has no report
  // afterwards.
  await assert.rejects(crew.report('Stuck', { needsSteerwright: ' ' }), /needs_steerwright needs a reason/);
  assert.equal(crew.world.tasks.kinds('t1').includes('report'), false);
  await crew.report('Start the other task', { needsSteerwright: 'it blocks me' });
  assert.equal(crew.heard().length, 1);
  assert.match(crew.heard()[0] ?? '', new RegExp(CARD_COMING));
  // The turn has already relayed one request, so this report is recorded and replaces the turn's
  // report, but its wake waits for the end of the turn.
  await crew.report('Start both', { needsSteerwright: 'they block me' });
  assert.equal(crew.heard().length, 1);
  crew.end('Waiting.');
  // The second wake carries the last tool report, not the closing word "Waiting."
  const [, last = ''] = crew.heard();
  assert.match(last, /Start both$/);
  assert.deepEqual(crew.sorts(), ['needs-steerwright', 'needs-steerwright']);
});

test("the captain's question under a card goes before what the steerwright is asked", async (t) => {
  const crew = new ReportingCrew(t);
  crew.world.emit();
  crew.world.closeOut();
  // The captain's unanswered message makes the card wait for the crewmate, which holds back the
  // wake that `needsSteerwright` would otherwise send at once.
  crew.world.cards.addMessage('card-t1-1', 'captain', 'Why?');
  const answer = await crew.report('Start it', { needsSteerwright: 'it blocks me' });
  assert.match(answer, /only if the captain's reply under your card has your answer by then/);
  crew.end();
  // The message is still unanswered when the turn ends, so the report is sorted under that rule
  // and wakes nobody.
  assert.deepEqual([crew.heard(), crew.sorts()], [[], ['thread-unanswered']]);
});

test("a question that the turn itself put on a card is the captain's to answer first", (t) => {
  const crew = new ReportingCrew(t);
  // A card without actions asks the captain nothing, so the first turn counts as simply stopped
  // and is heard.
  crew.world.emit({ actions: [] });
  crew.end('Looked around.');
  crew.begin();
  // This card comes with its default actions and is put up within the second turn, so that turn's
  // report is left to the captain.
  crew.world.emit();
  crew.end('Asked which one.');
  assert.deepEqual([crew.heard().length, crew.sorts()], [1, ['stopped', 'captain-card']]);
});

test('a part of a program reports to its program, also where another part waits for it', (t) => {
  const part = (call: number) => ({ shape: { program_part: { call, hash: `h${call}` } } });
  const crew = new ReportingCrew(t, part(0));
  const { tasks } = crew.world;
  tasks.file('whole', { shape: { program: { bound: 2 } } });
  tasks.service.setParent('t1', 'whole', 'host');
  // The first waiter is a part of the same program, so its waiting does not change the rule for
  // `t1`.
  tasks.file('next', { ...part(1), parentId: 'whole', blockedBy: ['t1'] });
  crew.end('Read.');
  // A waiter from outside the program does change it: the second report is sorted as `waited-on`.
  // The two reports together make one wake.
  tasks.file('other', { blockedBy: ['t1'] });
  crew.begin();
  crew.end('Read again.');
  assert.deepEqual([crew.heard().length, crew.sorts()], [1, ['program-part', 'waited-on']]);
});

test('what still moves keeps a report quiet, but not the follow-ups that were filed', (t) => {
  const crew = new ReportingCrew(t);
  crew.isJobRunning = true;
  crew.end('The build runs.');
  crew.begin();
  crew.end('The build still runs.');
  assert.deepEqual(crew.heard(), []);
  // The job still runs, but a follow-up filed in this turn outranks that: the third report is the
  // one that is heard.
  crew.begin().filed.add('t2');
  crew.end('Filed the rest.');
  assert.deepEqual(
    [crew.heard().length, crew.sorts()],
    [1, ['still-moving', 'still-moving', 'filed-followups']],
  );
});

test('a declared wait holds the task for the captain from the end of the turn until the next report', async (t) => {
  const crew = new ReportingCrew(t);
  crew.world.emit({ id: 'card-t1-note', actions: [] });
  const wait = (cardId?: string, reason = 'name the port') => ({
    wait: { reason, ...(cardId && { cardId }) },
  });
  // Each case is refused for its own reason: finished and waiting at once, a blank reason, and a
  // card name that matches none. The short name `note` is accepted later for `card-t1-note`, while
  // `t1-note` is not.
  const refused: readonly (readonly [declared: object, words: RegExp])[] = [
    [{ ...wait('note'), finished: true }, /not both/],
    [wait('note', ' '), /needs a reason/],
    [wait('t1-note'), /"t1-note" is not an open card of yours\. Your open card is "card-t1-note"/],
  ];
  for (const [declared, words] of refused) await assert.rejects(crew.report('Waiting', declared), words);
  assert.equal(crew.world.tasks.task('t1').delivery?.captainWait, undefined);

  assert.match(await crew.report('Waiting', wait('note')), /waits on the captain/);
  // The report stores the wait with the task's delivery; the gate is settled from it when the turn
  // ends.
  assert.equal(crew.world.tasks.task('t1').gate, null);
  crew.end();
  const gate = { kind: 'captain', ref: 'card-t1-note', reason: 'name the port' };
  assert.deepEqual(crew.world.tasks.task('t1').gate, gate);

  crew.world.cards.close('card-t1-note', { actor: 'crewmate', taskId: 't1' }, 'Old');
  crew.begin();
  // A closed card does not refuse the report. The wait is kept, but the gate then has a reason and
  // no `ref`.
  assert.match(await crew.report('Waiting', wait('note')), /already closed, so the wait names no card/);
  crew.end();
  assert.deepEqual(crew.world.tasks.task('t1').gate, { kind: 'captain', reason: 'name the port' });
  crew.begin();
  // Closing words are a report too, and one that declares no wait clears the earlier wait, so the
  // gate opens.
  crew.end('Found the port.');
  assert.equal(crew.world.tasks.task('t1').gate, null);
});

test('a crewmate that waits for something outside is woken when it asked to be', async (t) => {
  const crew = new ReportingCrew(t);
  await crew.report('Shipped', { checkBack: { minutes: 30, waitingFor: 'the release' } });
  crew.end();
  assert.deepEqual(crew.sorts(), ['still-moving']);
  const lane = () => crew.inbox.pending('t1').map(renderWake);
  // The check is due at the report's time plus 30 minutes, so at 29 it is passed over.
  crew.intake.wakeCheckBacks(crew.world.tasks.now + 29 * MINUTE_MS);
  assert.deepEqual(lane(), []);
  // A check is due once its time is reached. The first pass clears it as it queues the wake, so
  // the pass at 31 minutes finds nothing, and one wake stays pending.
  for (const minutes of [30, 31]) crew.intake.wakeCheckBacks(crew.world.tasks.now + minutes * MINUTE_MS);
  assert.equal(lane().length, 1);
  assert.match(lane()[0] ?? '', /the release/);
});

test('a result that does not fit what was asked for is refused, unless the steerwright must act', async (t) => {
  // The declared result is checked against this schema before anything is recorded: first the
  // result itself is missing, then its `summary`.
  const result_schema = { type: 'object', required: ['summary'] };
  const crew = new ReportingCrew(t, { shape: { result_schema } });
  await assert.rejects(crew.report('Done'), { message: 'Report refused: result is missing.' });
  await assert.rejects(crew.report('Done', { result: {} }), {
    message: 'Report refused: result.summary is missing.',
  });
  // A request to the steerwright skips the schema check, since work that is stuck may have no
  // result to give.
  await crew.report('Help', { needsSteerwright: 'no key' });
  // This result fits. As the turn has already relayed a request, it is heard at the end, with the
  // result as JSON after the text.
  await crew.report('Done', { result: { summary: 'Aye' } });
  crew.end();
  assert.match(crew.heard().at(-1) ?? '', /Done\nIts typed result: \{"summary":"Aye"\}$/);
});

test('a report is kept over the failure of its turn until a turn comes through', async (t) => {
  const crew = new ReportingCrew(t);
  const row = crew.inbox.enqueue('t1', 'Mend the door');
  // Plays one provider failure. The rows are released before the intake is told, because it tells
  // a first failure from a later one by the outage count. The new turn starts without a report, so
  // the next failure can know the old one from the timeline alone.
  const fail = () => {
    crew.inbox.markDelivered([row]);
    crew.inbox.releaseAfterProviderFailure([row]);
    const kept = crew.intake.turnFailed('t1', 'upstream 500');
    crew.begin();
    return kept;
  };
  await crew.report('The door is mended.');
  assert.equal(fail(), 'The door is mended.');
  assert.match(crew.intake.openingNote('t1') ?? '', /The door is mended\./);
  assert.equal(fail(), 'The door is mended.', 'also when the next turn fails before it says anything');
  // Ending the outage sets the failures back to none, which hides the kept report although its
  // timeline entry remains. The next failure is a first one again and does not look back.
  crew.inbox.endOutage('t1');
  assert.equal(crew.intake.openingNote('t1'), undefined);
  assert.equal(fail(), undefined, 'what an earlier outage kept is told no more');
});

test('a report whose turn the app cut is heard with the next one, whatever its crewmate adds', async (t) => {
  // The cases are a cut turn that had read a message, with and without closing words after it, and
  // one that had read nothing.
  for (const [words, after] of [
    ['Mend the door', ''],
    ['Mend the door', 'I reported that already.'],
    [undefined, 'I reported that already.'],
  ] as const) {
    const crew = new ReportingCrew(t);
    const { inbox, world } = crew;
    const read = (text: string) => {
      const row = inbox.enqueue('t1', text);
      inbox.markDelivered([row]);
      crew.crewmate.turn?.rows.add(row);
      return row;
    };
    const row = words && read(words);
    await crew.report('The door is mended.', { finished: true });
    // Takes back the delivered row as the end of the app does, and counts the cut on it; by that
    // count the next turn knows that the report before it went unheard.
    inbox.resetInFlight();
    const { rows } = crew.begin();
    // The same row is read again in the new turn. Where there was none, a row with the cut-turn
    // words marks the turn as a continuation.
    if (row) rows.add(row);
    else read(CUT_TURN_WORDS);
    crew.end(after);
    assert.equal(crew.heard().length, 1);
    for (const text of [crew.heard()[0], world.tasks.task('t1').outcome])
      assert(text?.includes('The door is mended.') && text.endsWith(after));
    // The declaration is read back from the timeline with the text, so `finished` survives the
    // cut.
    assert.equal(world.tasks.service.turns.askOf('t1')?.finished, true);
    crew.begin();
    // Nothing marks this turn as cut, and the old report has been heard, so the wake carries the
    // new words alone.
    crew.end('Painted it.');
    assert.match(crew.heard()[1] ?? '', /"Task t1": Painted it\.$/, 'it was heard');
  }
});

test("a sort, its wake and the end of the turn's rows are kept together or not at all", (t) => {
  const crew = new ReportingCrew(t);
  const failing = () => {
    throw new Error('no room');
  };
  // The callback runs last in the same transaction as the record, the sort and the wake, so its
  // error undoes all three. The turn's end can then be repeated, and is heard once.
  assert.throws(() => crew.intake.turnEnded('t1', 'Done.', failing), /no room/);
  assert.deepEqual([crew.heard(), crew.sorts(), crew.world.tasks.task('t1').outcome], [[], [], null]);
  crew.intake.turnEnded('t1', 'Done.');
  assert.equal(crew.heard().length, 1);
});

test("a review's verdict is the steerwright's to read, whatever else is known", (t) => {
  const crew = new ReportingCrew(t, { shape: { review_of: 't0' } });
  crew.end('Verdict: findings\nThe lock is left open.');
  crew.begin();
  // Marks around the word "Verdict" are stripped up to the next letter or digit of any script, so
  // `**Verdict:** 承認` leaves `承認`. The lines after the first are the findings.
  crew.end('**Verdict:** 承認\nNothing is open.');
  const lead = '[zw-op] crewmate 1 reported on review task t1 "Task t1": verdict:';
  assert.deepEqual(crew.heard(), [
    `${lead} findings\nThe lock is left open.`,
    `${lead} 承認\nNothing is open.`,
  ]);
});

test('work that was to answer is told what it owes when it says that it is finished', async (t) => {
  const crew = new ReportingCrew(t, { shape: { deliverable: 'answer' } });
  // Without `finished` nothing is owed yet, so the answer has no further steps.
  assert.equal(await crew.report('It is 4.'), 'Reported.');
  assert.match(await crew.report('It is 4.', { finished: true }), /Show the answer on a note/);
  // An answering card that has not ended settles what was owed, so the same call now gets the
  // plain answer.
  crew.world.emit({ answering: true, actions: [] });
  assert.equal(await crew.report('It is 4.', { finished: true }), 'Reported.');
});

test('a change that is called finished is told what keeps it from being merged', async (t) => {
  const crew = new ReportingCrew(t, { shape: { deliverable: 'change' } });
  const finished = () => crew.report('The door is mended.', { finished: true });
  // Uncommitted changes bring both sentences, the one about commits and the one about the merge
  // card, but not before the work is called finished.
  crew.held = { dirty: true, unlandedCommits: 0 };
  assert.equal(await crew.report('The door is half mended.'), 'Reported.');
  assert.match(await finished(), /^Reported\. But .* no commit holds.* call show_merge_card/);
  // With all changes committed the merge card alone is lacking, so its sentence directly follows
  // "Reported."
  crew.held = { dirty: false, unlandedCommits: 1 };
  assert.match(await finished(), /^Reported\. The captain can't merge your change before/);
  // The commit is still unlanded, but a card that offers the merge is up, so nothing more is asked
  // of the crewmate.
  crew.world.emit({ actions: [{ id: 'merge', label: 'Merge', effect: { kind: 'merge', after: 'close' } }] });
  assert.equal(await finished(), 'Reported.');
});
