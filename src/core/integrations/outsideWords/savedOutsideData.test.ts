/*
 * Runs SavedOutsideData on a real database, real stores and real files in a temporary folder, with
 * a clock that is moved by hand. `world` builds such a home, `readEverywhere` plants one telltale
 * word wherever a home may save it, and `holding` lists the files that still contain it. A test
 * then moves `home.now`, calls `sweep` or `deleteNow`, and compares what is left. Reads must be
 * noted before a sweep, since they tell it whose saved data to go through.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { Cleaned } from '../../../shared/link/outsideWords.ts';
import { fencedAnswer } from '../../../shared/outsideWords.ts';
import { ClaudeTranscriptLookup } from '../../claude/record/transcripts.ts';
import { appPathsFor, crewmateHandoverDir } from '../../common/paths.ts';
import { PersonalStore } from '../../personal/personalStore.ts';
import type { Later } from '../../placed/placedWords.ts';
import { openDatabase } from '../../storage/database.ts';
import { InboxStore } from '../../storage/inbox/inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from '../../storage/inbox/recipients.ts';
import { OutsideWordsStore } from '../../storage/outsideWordsStore.ts';
import type { BoundTool } from '../../tools/boundTool.ts';
import { hearAnswers } from '../../tools/hearAnswers.ts';
import { PanelReads } from './panelReads.ts';
import { SavedOutsideData } from './savedOutsideData.ts';

const HOUR = 60 * 60_000;
const DAY = 24 * HOUR;
/**
 * Twenty minutes past the hour, so that whole days added to it don't land on the edge of an hour,
 * where rounding to hours would go unnoticed.
 */
const START = Date.parse('2026-06-01T10:20:00Z');
/**
 * With 30 days, words read at START are due at START + 30 * DAY, and those read on day 9 are due
 * on day 39.
 */
const KEPT = { label: 'google-data', keptDays: 30 };
const TASK = { kind: 'task', taskId: 't1' } as const;
/**
 * Names the transcript both in the crewmate's own folder and in the client's, so the two belong to
 * one conversation.
 */
const SESSION = '0c9e5f3a-1b2c-4d5e-8f90-123456789abc';
/** Stands in everything that came from outside. */
const CANARY = 'heron-at-dusk';

/** What a home saves, in a folder of its own, with the client's beside it. Agents are at work where a test says so. */
function world(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'outside-words-'));
  const userData = join(folder, 'data');
  const client = join(folder, 'client');
  const paths = appPathsFor(userData);
  mkdirSync(userData, { recursive: true });
  const db = openDatabase(userData);
  // The database is closed first, as some systems refuse to remove a file that is still open. This
  // runs after a failed test too.
  t.after(() => {
    db.close();
    rmSync(folder, { recursive: true });
  });
  // What a test changes while it runs. `working` holds the readers that can't be set aside,
  // `elsewhere` is a queue of answers from another computer, and `askedElsewhere` counts how often
  // that was asked.
  const home = {
    now: START,
    working: new Set<string>(),
    deviceId: null as string | null,
    elsewhere: [] as (Cleaned | Later)[],
    later: undefined as Later | undefined,
    askedElsewhere: 0,
  };
  // Reads the field at each call, so setting `home.now` moves the time for the stores, the panels
  // and the service together.
  const now = () => home.now;
  const inbox = new InboxStore(db, now);
  const store = new PersonalStore({ db, now });
  const reads = new OutsideWordsStore(db);
  const panels = new PanelReads({
    folder: join(userData, 'integrations'),
    ...{ store, now },
    logs: [join(userData, 'panels.log')],
    kinds: () => [KEPT],
    // Matters once the record of panel reads is broken: this panel is then taken to have read the
    // words.
    readersOf: () => ['yours:tokyo'],
  });
  const service = new SavedOutsideData({
    ...{ db, paths, reads, panels, now },
    tasks: { get: (id) => (id === 't1' ? ({ id, deviceId: home.deviceId } as never) : undefined) },
    client: new ClaudeTranscriptLookup(client),
    // Answers false without running the work while the reader is busy. Otherwise it waits for the
    // work to end before answering true, so a finished sweep has finished its changes as well.
    whileAside: async (reader, work) => {
      if (home.working.has(reader)) return false;
      await work();
      return true;
    },
    recordChanged: () => {},
    elsewhere: {
      later: () => home.later,
      // Counts the call even when the queue is empty, in which case the other computer has nothing
      // to change and answers at once.
      clean: async () => {
        home.askedElsewhere += 1;
        return home.elsewhere.shift() ?? 'unchanged';
      },
    },
  });
  // Strings are written as they stand, which allows broken JSON, and other values become one JSON
  // line each. A newline always ends the file.
  const write = (path: string, ...lines: readonly unknown[]) => {
    mkdirSync(dirname(path), { recursive: true });
    const text = lines.map((line) => (typeof line === 'string' ? line : JSON.stringify(line))).join('\n');
    writeFileSync(path, `${text}\n`);
    return path;
  };
  /** Every file that holds the word, whatever it is. */
  const holding = () =>
    readdirSync(folder, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map((entry) => join(entry.parentPath, entry.name))
      .filter((path) => readFileSync(path).includes(CANARY))
      .map((path) => path.slice(folder.length + 1));
  return { ...{ home, userData, client, paths, db, inbox, store, reads, service, write, holding } };
}

/**
 * The moment of reading goes into the fence itself, so the age of such words can be told from the
 * text, whenever the file was written.
 */
function words(text = CANARY, readAt = START): string {
  return fencedAnswer(KEPT.label, '0123456789abcdef', readAt, text);
}
const result = (text: string) => ({
  message: { role: 'user', content: [{ type: 'tool_result', tool_use_id: 'u', content: text }] },
});

/** Saves the words everywhere that a home does. */
function readEverywhere({
  paths,
  userData,
  client,
  inbox,
  store,
  service,
  db,
  write,
}: ReturnType<typeof world>) {
  const crewmate = join(paths.crewmatesDir, 't1');
  // The same name is in the path of the `v` call below, which ties that call to the saved answer.
  const answers = 'query_tasks-0c9e5f3a-1b2c-4d5e-8f90-123456789abc.txt';
  const attached = 'invoice-0123456789abcdef.txt';
  service.noteRead(TASK, KEPT);
  service.noteRead({ kind: 'steerwright' }, KEPT);
  service.noteRead({ kind: 'panel', key: 'yours:tokyo' }, KEPT);
  // The file holds bare text without a fence, so its term has to be noted by name.
  service.noteFile('t1', attached, 30);
  const call = (id: string, input: object) => ({
    message: { role: 'assistant', content: [{ type: 'tool_use', id, name: 'Read', input }] },
  });
  // The first line has nothing from outside and must survive. The results of `v` and `w` hold the
  // word without a fence: only the call with the same id, through the file it names, shows where
  // their text came from. The offset in `v` stands for a read that starts past the opening of the
  // fence.
  const lines = [
    { uuid: 'a', note: 'stays' },
    result(words()),
    call('v', { file_path: `/x/${answers}`, offset: 900 }),
    { message: { role: 'user', content: [{ type: 'tool_result', tool_use_id: 'v', content: CANARY }] } },
    call('w', { file_path: `/x/${attached}` }),
    { message: { role: 'user', content: [{ type: 'tool_result', tool_use_id: 'w', content: CANARY }] } },
  ];
  write(join(crewmate, 'sessions', `${SESSION}.jsonl`), ...lines);
  write(join(client, 'projects', '-code-shop', `${SESSION}.jsonl`), ...lines);
  write(join(client, 'projects', '-code-shop', SESSION, 'tool-results', 'toolu_01.txt'), words());
  write(join(crewmate, 'temp', 'answers', answers), words());
  write(join(crewmateHandoverDir(paths, 't1'), attached), CANARY);
  write(join(crewmate, 'placed', 'calls.jsonl'), { callId: 'c', answer: { text: words() } });
  write(join(userData, 'overflow', 'job-output-0c9e5f3a-1b2c.txt'), words());
  write(join(paths.steerwrightSessionsDir, '2026_s.jsonl'), {
    type: 'message',
    message: { role: 'user', content: words() },
  });
  inbox.enqueue('t1', { facts: { kind: 'steerwright-question', request: 'r', question: words() } });
  // Here the word is in a title, outside any fenced text; the label and moment of reading lie
  // beside it as fields. The entry has to outlive the word, because the wake it carries is still
  // due.
  inbox.enqueue(STEERWRIGHT_RECIPIENT, {
    facts: {
      ...{ kind: 'scheduled', prompt: 'Look: {{events}}', catchUp: false },
      events: {
        ...{ count: 1, label: 'A mail came', integration: 'Google', told: [{ id: '1', title: CANARY }] },
        ...{ fence: '0123456789abcdef', fenceLabel: KEPT.label, readAt: START },
      },
    },
  });
  // The answer is JSON inside a column, so the fence is within a string that has to be parsed out
  // of the row.
  db.prepare(`INSERT INTO placed_answers VALUES ('t1', 'c', ?)`).run(JSON.stringify({ text: words() }));
  write(join(userData, 'integrations', 'asks.json'), [
    { ask: { input: '{}', confirming: { question: words() } } },
  ]);
  // A kill cut off what would have stood in its place.
  write(join(crewmate, 'sessions', `.x.jsonl.${SESSION}.tmp`), words());
  store.set('tokyo', 'mails', [CANARY]);
  // A turn held the row when the copy was made, and none will ever end there.
  const held = inbox.pending('t1').map(({ id }) => id);
  // Order matters: delivered, copied, then acknowledged. The copy thus keeps a row in delivery,
  // while the live database is done with it.
  inbox.markDelivered(held);
  // Written for the sake of its folder and removed again, since VACUUM INTO refuses a target that
  // already has content.
  const copy = write(join(userData, 'before-source-run', 'steerwright.db'));
  rmSync(copy);
  db.exec(`VACUUM INTO '${copy}'`);
  inbox.ack(held);
  // Follows the form that PanelReads looks for: a time, `personal`, and the panel's id without its
  // source. The line of `paris` shows that other panels' output stays.
  const printed = (panel: string, text: string) =>
    `${new Date(START).toISOString()} personal ${panel}: ${text}`;
  write(join(userData, 'panels.log'), printed('tokyo', CANARY), printed('paris', 'stays'));
}

test('words go from all that is saved within the hour after their term, and newer ones stay', async (t) => {
  const at = world(t);
  const { home, service, holding, write, paths, inbox, userData } = at;
  readEverywhere(at);
  // Read by the same task nine days later, so one crewmate's folder holds words with two different
  // terms.
  const newer = write(
    join(paths.crewmatesDir, 't1', 'sessions', 'newer.jsonl'),
    result(words('a newer mail', START + 9 * DAY)),
  );
  home.now = START + 9 * DAY;
  service.noteRead(TASK, KEPT);
  // One millisecond short of the term, when a sweep may not change anything yet.
  home.now = START + 30 * DAY - 1;
  const before = holding();
  await service.sweep();
  assert.deepEqual(holding(), before);
  // Without this, two empty lists would be equal and the check above would prove nothing.
  assert.ok(before.length >= 9, before.join());

  // The extra hour leaves room for work that is done by the hour.
  home.now = START + 30 * DAY + HOUR;
  await service.sweep();
  assert.deepEqual(holding(), []);
  assert.match(readFileSync(newer, 'utf8'), /a newer mail/);
  const kept = readFileSync(join(paths.crewmatesDir, 't1', 'sessions', `${SESSION}.jsonl`), 'utf8');
  assert.equal(kept.split('\n')[0], '{"uuid":"a","note":"stays"}');
  assert.equal(inbox.pending(STEERWRIGHT_RECIPIENT).length, 1, 'the wake itself stays');
  assert.match(readFileSync(join(userData, 'panels.log'), 'utf8'), /^\S+ personal paris: stays\n$/);

  // Day 9 plus 30 days, and the hour's leeway again.
  home.now = START + 39 * DAY + HOUR;
  await service.sweep();
  assert.doesNotMatch(readFileSync(newer, 'utf8'), /a newer mail/);
});

test('a file from outside goes in its own time, also while its crewmate is at work', async (t) => {
  const { home, service, write, paths } = world(t);
  const folder = crewmateHandoverDir(paths, 't1');
  const save = (name: string) => {
    service.noteFile('t1', name, 30);
    write(join(folder, name), name);
  };
  save('first-0123456789abcdef.pdf');
  home.now = START + 20 * DAY;
  save('second-fedcba9876543210.pdf');
  // Set before the sweeps to show that removing a handed-over file doesn't wait for the crewmate
  // to be idle.
  home.working.add('t1');
  // The first file was noted on day 0 and the second on day 20. On day 29 both remain; on day 30
  // the first is due, while the second is ten days old.
  for (const [day, left] of [
    [29, 2],
    [30, 1],
  ] as const) {
    home.now = START + day * DAY + 2 * HOUR;
    await service.sweep();
    assert.equal(readdirSync(folder).length, left);
  }
  assert.deepEqual(readdirSync(folder), ['second-fedcba9876543210.pdf']);
  // The second file is far from its term, so it goes because of the delete. The crewmate still
  // counts as waiting, although its folder is emptied at once.
  assert.deepEqual(await service.deleteNow(), { conversations: 0, waiting: 1 });
  assert.deepEqual(readdirSync(folder), []);
});

test("the captain's delete waits for whoever is at work, and takes nothing that was read after it", async (t) => {
  const at = world(t);
  const { home, service, holding, write, paths, store } = at;
  readEverywhere(at);
  store.set('paris', 'own', 'stays');
  home.working.add(STEERWRIGHT_RECIPIENT);
  home.now += DAY;
  const told: unknown[] = [];
  // Listeners get no argument and read `deleting` themselves: it starts with both counts at zero
  // and is undefined again at the last call.
  service.onDeleting(() => told.push(service.deleting));
  // The idle crewmate is the one conversation done, and the busy steerwright the one that waits.
  assert.deepEqual(await service.deleteNow(), { conversations: 1, waiting: 1 });
  assert.deepEqual([told.at(0), told.at(-1)], [{ conversations: 0, waiting: 0 }, undefined]);
  const steerwright = 'data/steerwright/sessions/2026_s.jsonl';
  assert.deepEqual(holding(), [steerwright]);
  // `paris` never noted a read, so its values are left alone even by a delete that goes by no age.
  assert.deepEqual([store.get('tokyo', 'mails'), store.get('paris', 'own')], [undefined, 'stays']);

  // Ten milliseconds after the delete is enough to count as newer. The postponed cleaning must go
  // by the moment the captain asked, not by when it gets its turn, or it would take these words
  // too.
  home.now += 10;
  service.noteRead({ kind: 'steerwright' }, KEPT);
  const later = write(
    join(paths.steerwrightSessionsDir, 'later.jsonl'),
    result(words('read since', home.now)),
  );
  await service.sweep();
  assert.deepEqual(holding(), [steerwright]);
  home.working.clear();
  await service.sweep();
  assert.deepEqual(holding(), []);
  assert.match(readFileSync(later, 'utf8'), /read since/);
  // Now the later words have reached their own term, counted from their reading.
  home.now += 30 * DAY + HOUR;
  await service.sweep();
  assert.doesNotMatch(readFileSync(later, 'utf8'), /read since/);
});

test('whoever is told the words by their reader loses them at the same time', async (t) => {
  const { home, service, holding, write, paths, inbox, reads } = world(t);
  service.noteRead(TASK, KEPT);
  home.now += DAY;
  const query = { name: 'query_tasks', run: async () => ({ text: words() }) } as unknown as BoundTool;
  // The wrapped tool passes its answer to `noteTold`, which is how `t3` becomes known as a reader
  // without a `noteRead` of its own.
  const [heard] = hearAnswers([query], (text) => reads.noteTold('t3', text));
  const { text = '' } = (await heard?.run({}, new AbortController().signal)) ?? {};
  write(join(paths.crewmatesDir, 't3', 'sessions', 's.jsonl'), result(text));
  // Reaches `t2` as a message, with a second fence whose label isn't among the kept kinds. It is
  // acknowledged before the sweep, so the transcript has to be found without a pending row.
  inbox.enqueue('t2', `The mail:\n${words()}\n${fencedAnswer('mcp-data', '0123456789abcdef', START, 'x')}`);
  inbox.ack(inbox.pending('t2').map(({ id }) => id));
  write(join(paths.crewmatesDir, 't2', 'sessions', 's.jsonl'), result(`The mail:\n${words()}`));
  // A day passed between reading and telling, so this is 29 days and an hour after `t3` heard the
  // words. They go nonetheless, as the term runs from START in the fence.
  home.now = START + 30 * DAY + HOUR;
  await service.sweep();
  assert.deepEqual(holding(), []);
});

test('a conversation on another computer follows once that can be asked, and is cleaned there first', async (t) => {
  const at = world(t);
  const { home, service, holding } = at;
  readEverywhere(at);
  home.deviceId = 'laptop';
  // While this is set, the other computer isn't asked at all, and the crewmate's conversation is
  // merely counted as waiting.
  home.later = { until: 'update', computer: 'Laptop' };
  assert.deepEqual(await service.deleteNow(), { conversations: 1, waiting: 1 });
  assert.equal(home.askedElsewhere, 0);
  home.later = undefined;
  // Two answers without success, used up by the next two sweeps. The copy here must stay through
  // both, because it may go only after the other side is done.
  home.elsewhere.push({ until: 'reach', computer: 'Laptop' }, 'waiting');
  const copy = `data/crewmates/t1/sessions/${SESSION}.jsonl`;
  for (let asked = 1; asked <= 2; asked += 1) {
    await service.sweep();
    assert.ok(holding().includes(copy));
    assert.equal(home.askedElsewhere, asked);
  }
  // After `waiting` the next sweep doesn't ask again, whereas after `reach` it did.
  await service.sweep();
  assert.equal(home.askedElsewhere, 2, 'a conversation that is closed in vain has some peace first');
  // An hour ends the pause. The queue is empty by now, so the answer is `unchanged` and the copies
  // here can go.
  home.now += HOUR;
  await service.sweep();
  assert.deepEqual(holding(), []);
  await service.sweep();
  assert.equal(home.askedElsewhere, 3, 'nothing is due any more');
});

test('reads of panels that nobody can make out count as made now, and what they keep goes by its age', async (t) => {
  const { home, service, store, write, userData } = world(t);
  const file = join(userData, 'integrations', 'panel-reads.json');
  service.noteRead({ kind: 'panel', key: 'yours:tokyo' }, KEPT);
  assert.deepEqual(JSON.parse(readFileSync(file, 'utf8')), { 'yours:tokyo': { 'google-data': START } });
  // Cut off in the middle of a key, so it can't be parsed. The helper adds a newline, which is why
  // the file set aside is expected to end in one.
  write(file, '{"yours:tok');
  store.set('tokyo', 'old', 1);
  store.set('paris', 'old', 1);
  home.now += DAY;
  store.set('tokyo', 'newer', 1);
  // The broken file is renamed with the current time, and a new record is made from `readersOf`,
  // dated day 1 instead of the lost START.
  await service.sweep();
  assert.deepEqual(JSON.parse(readFileSync(file, 'utf8')), { 'yours:tokyo': { 'google-data': home.now } });
  assert.equal(readFileSync(`${file}.unreadable-${home.now}`, 'utf8'), '{"yours:tok\n');
  // The cutoff is now exactly START. `old` was written then and goes, and `newer`, from day 1,
  // stays. Counting 30 days from the assumed read would have kept `old` until day 31. `paris`
  // isn't among the readers and keeps its equally old value.
  home.now = START + 30 * DAY;
  await service.sweep();
  assert.deepEqual([store.get('tokyo', 'old'), store.get('tokyo', 'newer')], [undefined, 1]);
  assert.equal(store.get('paris', 'old'), 1);
});
