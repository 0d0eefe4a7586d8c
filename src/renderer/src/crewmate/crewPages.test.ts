/*
 * Checks how pages of a conversation are joined, how a crewmate's doing is worded and how edits
 * become rows. The paging test runs `newerThan`, `withNewest` and `withOlder` against the core's
 * own `CrewmateTab`, fed from an array that the test goes on changing, and compares what is held
 * with that array after each look.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestTasks } from '../../../../test/standins/testTasks.ts';
import { CrewmateTab } from '../../../core/crew/turns/crewmateTab.ts';
import type { CrewLine, CrewPage } from '../../../shared/records/crewTranscript.ts';
import { newerThan, withNewest, withOlder } from './crewPages.ts';
import { doingWords } from './crewState.ts';
import { editRows } from './editRows.ts';

/** A home whose crewmate has said this. */
function homeWith(lines: CrewLine[]) {
  const task = new TestTasks().file('t1');
  return new CrewmateTab({
    tasks: { resolve: () => task, timeline: () => [] },
    inbox: { allFor: () => [], inFlight: () => [] },
    transcripts: { of: async () => ({ lines: [...lines] }), call: async () => undefined },
    liveText: { read: (taskId, since) => ({ taskId, since, text: '' }) },
  });
}

const result = { ref: 'r', lines: 1, preview: 'ok', error: false, pictures: 0 };
/**
 * It has no result, so it counts as running, and an empty `reading`, so its name and target are
 * what is left to tell.
 */
const call = (id: string): CrewLine => ({
  id,
  kind: 'tool',
  name: 'Bash',
  target: 'ls',
  reading: '',
  result: null,
});

test('a crewmate is told by what it writes, or else by the call that runs', () => {
  const said: CrewLine = { id: 's', kind: 'said', text: 'Looking around.' };
  const done: CrewLine = {
    ...call('1'),
    kind: 'tool',
    name: 'Bash',
    target: 'ls',
    reading: 'List the files',
    result,
  };
  // No call runs and nothing is being written, so there are no words.
  assert.equal(doingWords([said, done], ''), '');
  // The live words already end the last said line, so they give way to the reading of the running
  // call.
  assert.equal(doingWords([said, { ...done, result: null }], 'Looking around.'), 'List the files');
  assert.equal(doingWords([said, call('2')], ''), 'Bash ls');
  assert.equal(doingWords([said, call('2')], 'Found it'), 'Found it');
});

test('a window that follows a long conversation holds its end as it is, however far behind it read', async () => {
  const lines: CrewLine[] = [];
  const home = homeWith(lines);
  let held: CrewPage | undefined;
  let count = 0;
  // How many lines come before the window looks again, the last time more than it is told at once.
  for (const more of [3, 0, 90, 1, 7, 40, 2, 600, 5]) {
    // Whatever was open in the last round is settled first: calls get a result, and a queued
    // message even gets another id. `newerThan` therefore has to ask from before the first open
    // line, or the old form would stay held.
    for (const [place, line] of lines.entries()) {
      if (line.kind === 'tool' && line.result === null) lines[place] = { ...line, result };
      if (line.kind === 'sent' && line.queued)
        lines[place] = { ...line, id: `read-${line.id}`, queued: false };
    }
    for (let added = 0; added < more; added += 1) {
      count += 1;
      lines.push(count % 3 === 0 ? call(`c${count}`) : { id: `s${count}`, kind: 'said', text: `${count}` });
    }
    // A round of 0 adds nothing and just settles what was open.
    if (more > 0)
      lines.push({ id: `q${count}`, kind: 'sent', from: 'captain', text: 'Hurry.', queued: true });
    held = withNewest(held, await home.page('t1', newerThan(held)));
    // The held lines must be the end of the conversation without a hole, however many they are:
    // behind a gap the new page replaces them and may be shorter.
    assert.deepEqual(held.lines, lines.slice(-held.lines.length));
    // `after` names the line right before the held ones. When all are held, `at` finds nothing and
    // `null` is expected.
    assert.equal(held.after, lines.at(-held.lines.length - 1)?.id ?? null);
  }
  // Makes sure that something is left to read backwards, as otherwise the loop below would test
  // nothing.
  assert(held && held.lines.length < lines.length);
  while (held.after !== null) {
    const [first = assert.fail()] = held.lines;
    held = withOlder(held, await home.page('t1', { before: first.id }), first.id);
  }
  assert.deepEqual(held.lines, lines);
});

test('an edit is told by the lines that it changed', () => {
  const kinds = (removed: string, added: string) => editRows([{ removed, added }]).map(({ kind }) => kind);
  // The unchanged `a` and `c` lie at the ends and are cut off. In the next case the unchanged `b`
  // lies between two changes and becomes a gap.
  assert.deepEqual(kinds('a\nb\nc', 'a\nB\nBB\nBBB\nc'), ['removed', 'added', 'added', 'added']);
  assert.deepEqual(kinds('a\nb\nc', 'A\nb\nC'), ['removed', 'added', 'gap', 'removed', 'added']);
  // Empty text has no lines, while `new\n` splits into `new` and an empty last line, hence two
  // rows.
  assert.deepEqual(kinds('', 'new\n'), ['added', 'added']);
  // 400 of the 5,000 added rows are kept, and the last row counts the other 4,600.
  const long = Array.from({ length: 5_000 }, (_, place) => `${place}`).join('\n');
  assert.deepEqual(editRows([{ removed: '', added: long }]).at(-1), { kind: 'more', count: 4_600 });
});
