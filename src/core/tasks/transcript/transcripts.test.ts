/*
 * Checks how a crewmate's recorded conversations and its task's events come together in one list
 * of transcript lines, and how its actions are told from the same records. Small helpers build the
 * entries, `crewmate` writes them as JSONL into a temporary folder and sets up the readers over
 * it, and `brief` shortens each resulting line to a string that can be compared. The readers live
 * as long as their test, so what one look has read is still there for the next. Several tests use
 * this by rewriting a file between two looks.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { TestTasks } from '../../../../test/standins/testTasks.ts';
import type { CrewLine } from '../../../shared/records/crewTranscript.ts';
import type { TaskActor } from '../../../shared/records/task.ts';
import type { TaskEvent, TaskEventData } from '../../../shared/records/taskEvent.ts';
import { CREWMATE_OPENING, redactObserveText } from '../../common/redactObserveText.ts';
import { RESTART_REPLAY_NOTE } from '../../wakes/renderWake.ts';
import { CrewActions } from './crewActions.ts';
import { CrewTranscripts } from './crewTranscripts.ts';
import { KeptSessions } from './keptSessions.ts';

const text = (words: string) => ({ type: 'text', text: words });
/**
 * The role stands twice because the entry's `type` selects how it is read, while `message.role`
 * decides whether its text is a prompt or something the crewmate said.
 */
const says = (role: 'user' | 'assistant', ...content: readonly object[]) => ({
  type: role,
  message: { role, content },
});
const served = (words: string) => says('user', text(words));
const calls = (id: string, name: string, input: object) =>
  says('assistant', { type: 'tool_use', id, name, input });
/**
 * A result comes in an entry of the user role and is tied to its call by `id` alone, so this must
 * be the id that `calls` was given.
 */
const answers = (id: string, content: unknown, failed = false) =>
  says('user', { type: 'tool_result', tool_use_id: id, content, is_error: failed });

/** A task whose crewmate's conversations are these, each entry a second after the one before. */
function crewmate(t: TestContext, sessions: Readonly<Record<string, readonly object[]>> = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'transcripts-'));
  t.after(() => rm(folder, { recursive: true }));
  // Replaces the whole file. Ids and times follow from an entry's position, so writing a longer
  // list with the same beginning leaves the earlier lines byte for byte as they were, as if the
  // rest had been appended. An entry's own fields come last and win over these defaults.
  const write = (name: string, entries: readonly object[], begin = 1_000) => {
    const path = join(folder, `${name}.jsonl`);
    const lines = entries.map((entry, index) => {
      const timestamp = new Date(begin + index * 1_000).toISOString();
      return `${JSON.stringify({ uuid: `u${index}`, timestamp, ...entry })}\n`;
    });
    writeFileSync(path, lines.join(''));
    return path;
  };
  // Sessions start 100 seconds apart in the order given: the first at 1,000 ms, the second at
  // 101,000 ms. Their names play no part in that.
  for (const [index, [name, entries]] of Object.entries(sessions).entries()) {
    write(name, entries, 1_000 + index * 100_000);
  }
  // Read through the closure at each call, so `run` can change the running conversation after the
  // readers have been built.
  let running: string | undefined;
  const kept = new KeptSessions({ folderOf: () => folder, currentSession: () => running });
  const run = (path: string) => {
    running = path;
  };
  const transcripts = new CrewTranscripts(kept);
  const task = new TestTasks().file('t1');
  // Uses the same `transcripts` each time, so a second call in a test also covers what was
  // remembered from the first.
  const shown = async (events: readonly TaskEvent[] = [], closed = false) =>
    (await transcripts.of(task, events, closed)).lines.map(brief);
  return { kept, transcripts, task, write, run, shown };
}

/**
 * Counts across all tests of this module. Ids rise in the order in which events are made, whatever
 * their `at` says.
 */
let written = 0;
function event(
  kind: string,
  at: number,
  words: string,
  data: TaskEventData | null = null,
  actor: TaskActor = 'captain',
) {
  written += 1;
  return { id: written, taskId: 't1', at, actor, kind, text: words, data, ref: null, feed: false };
}

function fromTab(words: string, at = 0): TaskEvent {
  const lead = 'The captain typed this in your tab:\n\n';
  // The range marks the captain's own words within the served text, without the lead. The lead has
  // 37 characters, so 'Hurry.' runs from 37 to 43.
  return event('steered', at, lead + words, { words: { from: lead.length, to: lead.length + words.length } });
}

/** A line by what tells it from others. */
function brief(line: CrewLine): string {
  switch (line.kind) {
    case 'sent':
      return `${line.from}${line.queued ? ' (queued)' : ''}: ${line.text}`;
    case 'stopped':
      return `stopped by ${line.by}`;
    case 'tool':
      // An ellipsis stands for a call without a result, and a final `!` for a failed one. So `->
      // !` means a result that failed and has an empty preview, which differs from a call still
      // waiting.
      return `${line.name} ${line.target} -> ${line.result?.preview ?? '…'}${line.result?.error ? '!' : ''}`;
    case 'block':
      return `[${line.block}] ${line.title ?? line.text}${line.cardId ? ` ${line.cardId}` : ''}`;
    case 'shortened':
      return 'shortened';
    default:
      return `${line.kind}: ${line.text}`;
  }
}

test("a closed task's transcript has the line that nobody read any more, and not as queued", async (t) => {
  const { shown } = crewmate(t, { s1: [served('The brief.')] });
  const stop = event('interrupted', 5_000, 'interrupted', { effect: 'aborted-turn' });
  // An interrupt that met no turn stopped nothing, so only the captain's earlier one is expected
  // as a line.
  const idle = event('interrupted', 5_500, 'interrupted', { effect: 'no-turn' }, 'steerwright');
  const events = [stop, idle, fromTab('And the tests?', 6_000)];
  assert.deepEqual(await shown(events, true), [
    'brief: The brief.',
    'stopped by captain',
    'captain: And the tests?',
  ]);
  // With the same events and the task still open, the unread line counts as queued.
  assert.equal((await shown(events)).at(-1), 'captain (queued): And the tests?');
});

test('a line that was taken back and sent again is read the same each time', async (t) => {
  const line = fromTab('Use the other valve.\n\nIt is newer.');
  // `storyOf` leaves this notice of the client out, so no line is expected between the two
  // servings.
  const notice = served('[Request interrupted by user]');
  const { shown } = crewmate(t, { s1: [served('The brief.'), served(line.text), notice, served(line.text)] });
  const words = 'captain: Use the other valve.\n\nIt is newer.';
  // One event accounts for both servings. The blank line within the captain's words must not split
  // them in two.
  assert.deepEqual(await shown([line]), ['brief: The brief.', words, words]);
});

test('each row of a prompt that served several is told apart, also where the record holds it without its secret', async (t) => {
  const told = 'Log in with password="aB3 dE5".';
  // The event holds the redacted words while the conversation holds the full ones, so the two
  // can't be matched by plain comparison.
  const steer = event('steered', 0, redactObserveText(told), null, 'steerwright');
  const mine = fromTab('Hurry.');
  // The parts are joined by the same blank line that stands inside the brief, so the separator
  // alone doesn't tell where one part ends.
  const first = [RESTART_REPLAY_NOTE, 'The brief.', 'Its second part.', told, mine.text].join('\n\n');
  // Words that reached the crewmate in the middle of a turn stand in an attachment. No event
  // accounts for these, so they are shown as the app's.
  const midTurn = { type: 'queued_command', commandMode: 'prompt', prompt: [text('[job] npm test ended')] };
  const { shown } = crewmate(t, {
    s1: [
      served(first),
      { type: 'attachment', attachment: midTurn },
      served('The brief.\n\nIts second part.'),
    ],
  });
  const theBrief = 'brief: The brief.\n\nIts second part.';
  assert.deepEqual(await shown([steer, mine]), [
    `app: ${RESTART_REPLAY_NOTE}`,
    theBrief,
    'steerwright: Log in with [redacted credential].',
    'captain: Hurry.',
    'app: [job] npm test ended',
    theBrief,
  ]);
});

test('calls stand with their results, and those of the app as what they did', async (t) => {
  const picture = { type: 'image', source: { type: 'base64', media_type: 'image/png', data: 'iVBO' } };
  // Call c2 stays without an answer, c4 is refused, and the same API error comes twice but is
  // expected once. The summary after compaction is no prompt and gives no line. The card's title
  // has parentheses of its own, so its id must be taken from the last pair in the answer.
  const { shown, transcripts, task } = crewmate(t, {
    s1: [
      served(`${CREWMATE_OPENING} Work.\n\nHOW YOU WORK\n\nIn a worktree.`),
      says('assistant', text('I use OPENAI_API_KEY=aB3dE5 now.')),
      calls('c1', 'Bash', { command: 'npm test', description: 'Run the tests' }),
      answers('c1', [text(`red\n${'x'.repeat(900)}`), picture], true),
      calls('c2', 'Edit', { file_path: 'a.ts', old_string: 'one', new_string: 'two\nthree' }),
      { type: 'system', subtype: 'compact_boundary' },
      calls('c3', 'mcp__ambrovex__report', { text: 'Done.' }),
      answers('c3', 'Reported.'),
      calls('c4', 'mcp__ambrovex__report', { text: 'Not taken.' }),
      answers('c4', 'Report refused: result is missing.', true),
      calls('c5', 'mcp__ambrovex__emit_card', { title: 'Which (one)?' }),
      answers('c5', 'Card shown: Which (one)? (card-t1-1)'),
      { ...says('assistant', text('API Error: 500')), isApiErrorMessage: true },
      { ...says('assistant', text('API Error: 500')), isApiErrorMessage: true },
      { ...served('A summary of all that.'), isCompactSummary: true },
    ],
  });
  const lines = await shown();
  // Takes out the line of the `npm test` call at index 2, whose long output is checked on its own
  // below.
  assert.deepEqual(lines.toSpliced(2, 1), [
    'brief: [system prompt redacted]',
    'said: I use [redacted credential] now.',
    'Edit a.ts -> …',
    'shortened',
    '[report] Done.',
    'report Not taken. -> Report refused: result is missing.!',
    '[card] Which (one)? card-t1-1',
    'failed: API Error: 500',
  ]);
  const [call] = (await transcripts.of(task, [], true)).lines.filter(({ kind }) => kind === 'tool');
  assert(call?.kind === 'tool' && call.result);
  assert.deepEqual([call.reading, call.result.lines, call.result.pictures], ['Run the tests', 2, 1]);
  // The reference leads back to the whole output: `red` and its line break make 4 characters, and
  // with the 900 that follow 904.
  const whole = await transcripts.call(task, call.result.ref);
  assert.deepEqual([whole?.text.length, whole?.pictures], [904, [{ mimeType: 'image/png', data: 'iVBO' }]]);
  // A reference is the session's name and the call's id. It also finds a call that has no result
  // yet.
  assert.deepEqual((await transcripts.call(task, 's1/c2'))?.changes, [
    { removed: 'one', added: 'two\nthree' },
  ]);
});

// The names sort against the times: z1 is the older conversation, so an order by name would put a2
// first and fail here.
test("a renewed conversation follows the one before it, and the client's own file is read where it is further", async (t) => {
  const { kept, task, run, shown } = crewmate(t, {
    z1: [served('The brief.'), calls('c1', 'Bash', { command: 'one', description: 'First' })],
    a2: [served('The brief, and how far it got.')],
  });
  const done = async () => (await new CrewActions(kept, ['report']).of(task)).map(({ text: words }) => words);
  // The first conversation ended with its call unanswered. Once another follows, that call is
  // shown as failed instead of pending.
  assert.deepEqual(await shown(), [
    'brief: The brief.',
    'Bash one -> !',
    'brief: The brief, and how far it got.',
  ]);
  assert.deepEqual(await done(), ['First']);

  const further = [
    served('The brief, and how far it got.'),
    calls('c2', 'Read', { file_path: 'a.ts' }),
    calls('c3', 'mcp__ambrovex__report', { text: 'Done.' }),
  ];
  // Lies in a folder of its own but has the name and the start time of a2, so it counts as the
  // same conversation with two more calls.
  const running = crewmate(t).write('a2', further, 101_000);
  run(running);
  // The report is missing because `CrewActions` was told to leave out that tool. A call without a
  // description is told by its name and target.
  assert.deepEqual(await done(), ['First', 'Read a.ts']);
  // Where the running file can't be found, the shorter copy in the folder is read again.
  run(`${running}.gone`);
  assert.deepEqual(await done(), ['First']);
});

test('a conversation that was cleaned is read anew, and what follows is no less complete', async (t) => {
  const { shown, write } = crewmate(t);
  const read = (words: string) => [calls('c1', 'Bash', { command: 'mail' }), answers('c1', words)];
  const rest = [says('assistant', text('Done.')), served('Go on.')];
  const answer = says('assistant', text('I do.'));
  write('s1', [served('The brief.'), ...read('It stands there. '.repeat(20)), ...rest]);
  // Lets the reader take in the first state; without this there would be nothing remembered to go
  // wrong.
  await shown();
  // The removed output was 340 characters long, so the file gets shorter although an entry was
  // added. Reading on from the old end would miss the new answer.
  write('s1', [served('The brief.'), ...read('[removed]'), ...rest, answer]);
  const lines = await shown();
  assert.deepEqual(lines.slice(1), ['Bash mail -> [removed]', 'said: Done.', 'app: Go on.', 'said: I do.']);
});

test('a task without a conversation has done nothing, and shows what its record has', async (t) => {
  const { kept, task, shown } = crewmate(t);
  assert.deepEqual(await new CrewActions(kept, []).of(task), []);
  assert.deepEqual(await shown([fromTab('Begin.')]), ['captain (queued): Begin.']);
});

test('whoever looks on sees what a reader sees who begins anew, whatever came meanwhile', async (t) => {
  const { kept, task, transcripts, write } = crewmate(t);
  const first = [
    served('The brief.'),
    calls('c1', 'Bash', { command: 'ls' }),
    answers('c1', 'a.ts'),
    served(fromTab('Hurry.').text),
    calls('c2', 'Bash', { command: 'npm test' }),
  ];
  const events: TaskEvent[] = [];
  const actions = new CrewActions(kept, []);
  // Compares readers that have followed from the start with new ones over the same records, so
  // anything wrongly remembered shows as a difference.
  const look = async (closed = false) => {
    assert.deepEqual(await actions.of(task), await new CrewActions(kept, []).of(task));
    const { lines } = await transcripts.of(task, events, closed);
    assert.deepEqual(lines, (await new CrewTranscripts(kept).of(task, events, closed)).lines);
    return lines.map(brief);
  };
  for (let length = 1; length <= first.length; length += 1) {
    write('s1', first.slice(0, length));
    await look();
  }
  // The steer is recorded after the crewmate has read it.
  events.push(fromTab('Hurry.'));
  // The line was already read without its event, and must now be given to the captain after all.
  assert.equal((await look()).at(-2), 'captain: Hurry.');
  assert.equal((await look(true)).at(-1), 'Bash npm test -> !');
  write('s2', [served('The brief, renewed.')], 100_000);
  await look();
  // The answer arrives in the older conversation after a newer one has begun, and must still
  // replace the unfinished state of c2.
  write('s1', [...first, answers('c2', 'green')]);
  assert.equal((await look()).at(-2), 'Bash npm test -> green');
});
