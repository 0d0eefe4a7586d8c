import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { CrewSessionFactory, settled } from '../../../test/standins/crewSession.ts';
import { joinedWorkLink } from '../../../test/standins/joinedWorkLink.ts';
import { NO_SHELL } from '../../../test/standins/noShell.ts';
import type { PlacedEvent } from '../../shared/link/placedSession.ts';
import { fencedAnswer } from '../../shared/outsideWords.ts';
import { orderAnswers } from './orderAnswers.ts';
import { PlacedTasks } from './placedTasks.ts';
import { SessionHost } from './sessionHost.ts';
import { workFolder } from './workFolder.ts';
import type { WorkingCopies } from './workingCopies.ts';

/**
 * The spec that the tests open with. It sets neither reattach nor anew, so a test adds what it
 * needs. The order of its tools differs from the one in which they reach the session, which the
 * test of the tools pins down.
 */
const SPEC = {
  ...{
    backend: 'pi',
    model: { provider: 'xai', id: 'm1' },
    instructions: 'Work.',
    summaryPoint: 'automatic',
  },
  ...{ tools: ['report', 'emit_card', 'prepare_change'], project: null, branch: 'zw/task-t1' },
};

/** A home that keeps what it hears, and one computer that runs its work, whose runs can die. */
function world(t: TestContext) {
  const dir = mkdtempSync(join(tmpdir(), 'helper-'));
  t.after(() => rmSync(dir, { recursive: true, force: true }));
  // All starts of one test share this folder, the link and the home, so whatever a second start
  // knows of the first it has read from disk.
  const folder = workFolder(dir);
  const link = joinedWorkLink();
  const heard: PlacedEvent[] = [];
  const asked: (readonly [channel: string, request: Record<string, unknown>])[] = [];
  // Both fields are changed by tests in mid-run: kept says up to which event the home has stored
  // them, and answer stands for its reply to everything but events.
  const home = {
    kept: 0,
    answer: async (_channel: string): Promise<unknown> => ({ ok: true, text: 'Noted.' }),
  };
  // Events are taken in here and leave no trace in asked, so asked holds the tools' calls and the
  // ends of jobs alone.
  link.answerDevice(async (_, channel, [request]) => {
    const given = request as Record<string, unknown>;
    if (channel !== 'amx:work:events') {
      asked.push([channel, given]);
      return home.answer(channel);
    }
    // Takes only the event that follows directly on what was heard. With two heard, number 3 is
    // added, while a repeated 2 or an early 4 is passed over, so heard has neither doubles nor
    // gaps.
    for (const { seq, event } of given.records as { seq: number; event: PlacedEvent }[]) {
      if (seq === heard.length + 1) heard.push(event);
    }
    // Tells the computer how far the home has heard and how far it has stored, which differ until
    // a test raises kept.
    return { through: heard.length, kept: home.kept };
  });
  // Each call is a new run of the computer: fresh sessions and a fresh host, on the records that
  // the earlier run left. Stop the earlier one first, since both would work on the same folder.
  const start = () => {
    const factory = new CrewSessionFactory();
    // A reported problem fails the test, so trouble that the code would only log can't go
    // unnoticed.
    const tasks = new PlacedTasks(folder, { home: link.device, onProblem: (line) => assert.fail(line) });
    const copies = {
      dir: (task: string) => join(folder.worktreesDir, task),
      prepare: async (task: string) => {
        const cwd = join(folder.worktreesDir, task);
        mkdirSync(cwd, { recursive: true });
        return { taskId: task, cwd, branch: '', repoDir: '' };
      },
    };
    const sessions = new SessionHost({
      client: { keptOf: async (ids) => ids.map((id) => join(dir, 'client', `${id}.jsonl`)) },
      ...{ tasks, folder, copies, home: link.device, factories: { pi: factory, claude: factory } },
      // The binding has no account id, so failed turns are not noted for any account here.
      bind: async () => ({ backend: 'pi', runtime: undefined }),
      commands: NO_SHELL,
      jobs: { killForOwner: () => {}, runningJobs: () => [] },
      shellOf: async () => ({ env: {}, path: [] }),
      install: async () => {},
      // The start time is given so that the test of closing can show that it is left out of the
      // answer to the home.
      endLeftovers: async () => [{ pid: 7, name: 'server', started: '', outcome: 'ended' }],
      noteFailure: () => {},
      onProblem: (line) => assert.fail(line),
      // The clock stands at 0, so a closed task has 0 as its time of closing. It counts as closed
      // only because the host compares with null and not by truth.
      now: () => 0,
    });
    // The tests ask for orders about sessions only, so an empty object can take the place of the
    // working copies.
    link.device.answerOrders(orderAnswers(sessions, {} as WorkingCopies));
    // Tasks found on disk get in touch with the home at once. Without this, a second run would not
    // tell by itself how the first one's turn ended.
    for (const task of tasks.all()) task.line.contact();
    return {
      factory,
      sessions,
      tasks,
      // The sessions go first, because the conversations still hold their tasks' records while
      // they leave.
      stop: async () => {
        await sessions.close();
        await tasks.close();
      },
    };
  };
  // Sends an order as the home does, about task t1. The order id is given by the caller, since
  // repeating one is what many of the tests are about.
  const order = (name: string, orderId: string, fields: object = {}) =>
    link.home.ask('device-1', `amx:session:${name}`, [{ task: 't1', orderId, ...fields }]);
  // Lets pending work go on round by round instead of waiting for a time, and fails after 2,000
  // rounds rather than hanging.
  const until = async (isSo: () => boolean) => {
    for (let turn = 0; !isSo(); turn += 1) {
      assert(turn < 2_000, 'It never came.');
      await settled();
    }
  };
  const types = () => heard.map(({ type }) => type);
  return { dir, folder, link, heard, asked, home, start, order, until, types };
}

test('an order that comes again is answered as the first time, and no turn runs twice', async (t) => {
  const { link, heard, start, order, until, types } = world(t);
  const { factory, stop } = start();
  // Refused before the order is put on the books, as no conversation is open yet.
  await assert.rejects(order('prompt', 'early', { text: 'Hi' }), /no open conversation/);
  // A reattach takes only a conversation that is already held. With none there, it opens nothing
  // and says that a full open is needed.
  assert.deepEqual(await order('open', 'o1', { spec: { ...SPEC, reattach: true } }), { needsOpen: true });
  const opened = await order('open', 'o2', { spec: SPEC });
  // The same order id gets the kept answer, not a second conversation.
  assert.deepEqual(await order('open', 'o2', { spec: SPEC }), opened);
  // The line breaks with the order: it had arrived.
  const lost = order('prompt', 'p1', { text: 'Build it' });
  // The cut must come after the prompt has reached the session; otherwise the repeat below could
  // be the first to arrive and would prove nothing.
  await until(() => factory.last.prompts.length > 0);
  link.cut();
  await lost.catch(() => {});
  link.join();
  // The repeat is answered with turn 1 although that turn still runs, because a known order skips
  // the check for a free conversation.
  assert.deepEqual(await order('prompt', 'p1', { text: 'Build it' }), { turn: 1 });
  assert.deepEqual(factory.last.prompts, ['Build it']);
  await assert.rejects(order('prompt', 'p2', { text: 'More' }), /in a turn already/);

  // The second s1 is answered from the books, so the session gets two messages and not three.
  for (const id of ['s1', 's1', 's2']) {
    assert.deepEqual(await order('steer', id, { text: `Steer ${id}` }), { delivered: true });
  }
  // One message is left unread when the turn ends. The end of the turn names the last one, s2,
  // with its order id, so that the home can tell which words were missed.
  factory.last.unread = 1;
  await factory.last.answer('Done.');
  await until(() => types().includes('turn_ended'));
  const [started, ended] = [heard[0], heard.at(-1)];
  assert.deepEqual(started, { type: 'turn_started', turn: 1, orderId: 'p1' });
  assert(ended?.type === 'turn_ended');
  assert.deepEqual([ended.outcome, ended.unread], ['done', [{ orderId: 's2', text: 'Steer s2' }]]);
  // The conversation is still held but in no turn, so the message is not delivered and the answer
  // says so instead of failing.
  assert.deepEqual(await order('steer', 's3', { text: 'Late' }), { delivered: false });
  // What was refused before has done nothing, so it can come again.
  assert.deepEqual(await order('prompt', 'p2', { text: 'More' }), { turn: 2 });

  // Turn 2 is still running here: a close does not wait for a turn to finish.
  assert.deepEqual(await order('close', 'c1'), {
    ok: true,
    leftovers: [{ pid: 7, name: 'server', outcome: 'ended' }],
  });
  // A new order id runs the close again, but the task is closed already, so nothing is ended twice
  // and no leftovers are named.
  assert.deepEqual(await order('close', 'c2'), { ok: true });
  await assert.rejects(order('open', 'o3', { spec: SPEC }), /opens no more/);
  await stop();
});

test('a run that dies tells its next one what was cut, and a home that lost events hears them again', async (t) => {
  const { heard, home, start, order, until, types, folder } = world(t);
  const first = start();
  await order('open', 'o1', { spec: SPEC });
  await order('prompt', 'p1', { text: 'Build it' });
  await order('steer', 's1', { text: 'Quickly' });
  await until(() => types().includes('turn_started'));
  // Stopping in mid-turn tells the home nothing, so the turn has no end yet. The next run has to
  // supply it.
  await first.stop();
  assert.deepEqual(types(), ['turn_started']);

  const second = start();
  await until(() => types().includes('turn_ended'));
  // The second run finds turn 1 begun and not ended in the records, and reports it as cut under
  // the order that started it.
  assert.deepEqual(heard.at(-1), { type: 'turn_ended', turn: 1, orderId: 'p1', outcome: 'cut' });
  // Answered with no conversation open at all: the order was read from disk, so nothing has to be
  // free for it.
  assert.deepEqual(await order('prompt', 'p1', { text: 'Build it' }), { turn: 1 });
  const roster = (await second.sessions.answers['amx:session:roster']()).tasks;
  // The number 2 counts the start of the turn, from the first run, and its cut end, from the
  // second.
  assert.deepEqual(roster, [{ task: 't1', open: false, closed: false, seq: 2 }]);
  await order('open', 'o2', { spec: SPEC });
  const { spec } = second.factory.last;
  // The token was saved by the first run, so the new session goes on with the same conversation
  // instead of an empty one.
  assert.equal(spec.role === 'crewmate' && spec.resumeToken, '/sessions/1.jsonl');
  await order('prompt', 'p2', { text: 'Again' });
  await second.factory.last.answer('Done.');
  await until(() => types().filter((type) => type === 'turn_ended').length === 2);

  // The home kept only the first turn, and starts anew.
  home.kept = 2;
  // Cuts the home's memory back to events 1 and 2. Its next answer then says that it heard through
  // 2, and the computer has to send the later ones again.
  heard.length = 2;
  second.tasks.get('t1').line.contact();
  await until(() => types().filter((type) => type === 'turn_ended').length === 2);
  // Now the home has stored everything, so the computer may drop its own events.
  home.kept = heard.length;
  second.tasks.get('t1').line.contact();
  await until(() => second.tasks.get('t1').events.dropped === heard.length);
  // The emptied log keeps one line with the number of the last dropped event, so the count doesn't
  // begin again at 1.
  assert.equal(readFileSync(join(folder.tasks, 't1', 'events.log'), 'utf8'), `{"after":${heard.length}}\n`);
  await second.stop();
});

test("an update waits for the crew's work here, and the home hears whom it has to wake", async (t) => {
  const { home, heard, link, start, order, until, types } = world(t);
  const first = start();
  const ask = (name: string) => link.home.ask('device-1', `amx:session:${name}-update`, []);
  const none = { stopped: [], withdrawn: [] };
  // With no conversation held there is nothing to stop, so the save is done at once.
  assert.deepEqual(await ask('save-for'), { stopped: [] });
  assert.deepEqual(await ask('release'), none);
  await order('open', 'o1', { spec: SPEC });
  const session = first.factory.last;
  // Its turn stands still once its running call is answered.
  let call = Promise.withResolvers<void>();
  Object.assign(session, {
    stopSafely: async ({ signal }: { readonly signal: AbortSignal }) => {
      const takenBack = once(signal, 'abort').then(() => 'withdrawn');
      const outcome = await Promise.race([takenBack, call.promise.then(() => 'stopped')]);
      if (outcome === 'stopped') await session.settle();
      return outcome;
    },
  });
  await order('prompt', 'p1', { text: 'Build it' });
  // Not awaited, because it can't end while the running call is open. The round after it lets the
  // save reach the session before the release.
  const early = ask('save-for');
  await settled();
  // The release comes before the turn stood still, so t1 is withdrawn and not stopped, and the
  // pending save ends with an empty list.
  assert.deepEqual(await ask('release'), { stopped: [], withdrawn: ['t1'] });
  assert.deepEqual(await early, { stopped: [] });
  // After the withdrawal the turn runs to its normal end, as if no save had been asked for.
  await session.answer('Done.');
  await until(() => types().includes('turn_ended'));

  await order('prompt', 'p2', { text: 'More' });
  // Two saves at once share one stop and get the same answer.
  const saves = [ask('save-for'), ask('save-for')];
  await settled();
  call.resolve();
  assert.deepEqual(await Promise.all(saves), [{ stopped: ['t1'] }, { stopped: ['t1'] }]);
  assert.equal(heard.at(-1)?.type, 'turn_ended', 'the home has its end by then');
  // The prompt waits while the save is in force. It must not reach the session, whose prompts stay
  // at two.
  const next = order('prompt', 'p3', { text: 'Too early' });
  await settled();
  assert.deepEqual(session.prompts, ['Build it', 'More']);
  home.kept = heard.length;
  // The expectation is attached before the stop, so that the rejection finds a handler when it
  // comes.
  const refused = assert.rejects(next, /stops its work/);
  await first.stop();
  await refused;

  // The computer comes back newer.
  const second = start();
  const stands = { stopped: ['t1'], withdrawn: [] };
  // The list of stopped tasks outlives the restart, and asking twice gives it twice, so a home
  // that lost the first answer still learns whom to wake.
  assert.deepEqual([await ask('release'), await ask('release')], [stands, stands]);
  await order('open', 'o2', { spec: SPEC });
  // The refused p3 was never booked, so the same id works now and takes turn 3, after p1 and p2.
  assert.deepEqual(await order('prompt', 'p3', { text: 'Go on' }), { turn: 3 });
  await second.factory.last.answer('Done.');
  call = Promise.withResolvers();
  // No turn runs, so nobody is stopped, yet new prompts are held back until the release: p4 below
  // is answered only after it.
  assert.deepEqual(await ask('save-for'), { stopped: [] });
  const held = order('prompt', 'p4', { text: 'And now' });
  assert.deepEqual(await ask('release'), none);
  assert.deepEqual(await held, { turn: 4 });
  await second.stop();
});

test("a crewmate's tools ask the home, each call once and with the files that it names", async (t) => {
  const { link, folder, asked, home, start, order } = world(t);
  const { factory, stop } = start();
  // With takesFiles set, the report may name files to go with it.
  await order('open', 'o1', { spec: { ...SPEC, takesFiles: true } });
  const work = join(folder.worktreesDir, 't1');
  writeFileSync(join(work, 'log.txt'), 'all fine');
  const { tools } = factory.last.spec;
  // The tools come in an order of their own and not in that of the spec.
  assert.deepEqual(
    tools.map(({ name }) => name),
    ['emit_card', 'report', 'prepare_change'],
  );
  const use = (name: string, args: object) =>
    tools.find((tool) => tool.name === name)?.run(args, new AbortController().signal);

  const held = Promise.withResolvers<unknown>();
  // The home leaves the call open, so the link breaks while the report is still unanswered.
  home.answer = () => held.promise;
  // The second path leads out of the working copy. The report still goes through, but only log.txt
  // is copied.
  const reported = use('report', { text: 'Done.', files: ['log.txt', '../../../secret'] });
  while (asked.length === 0) await settled();
  link.cut();
  link.join();
  // The call is sent again after the link is back. Both requests must be equal, so that the home
  // can know the second as the same call.
  while (asked.length < 2) await settled();
  held.resolve({ ok: true, text: 'Heard.' });
  assert.deepEqual(await reported, { text: 'Heard.' });
  const [[channel, request] = [], [, again] = []] = asked;
  assert.equal(channel, 'amx:work:report');
  assert.deepEqual(request, again);
  const copied = Object.entries(request?.copied ?? {});
  assert.deepEqual(
    copied.map(([name]) => name),
    ['log.txt'],
  );
  // The copy lies in the evidence folder under the name that the request gave for it, and the home
  // fetches it with an ordinary copy order.
  const { files } = (await link.home.ask('device-1', 'amx:session:copy', [
    { task: 't1', folder: 'evidence', from: [] },
  ])) as { files: readonly { name: string; data: string }[] };
  assert.deepEqual(
    files.map(({ name, data }) => [name, Buffer.from(data, 'base64').toString()]),
    [[copied[0]?.[1], 'all fine']],
  );
  // A refusal by the home reaches the crewmate as a failed tool call with the home's own words.
  home.answer = async () => {
    throw new Error('The card is refused.');
  };
  const card = { id: 'c', title: 'Look', body: '<p>Here it is.</p>', actions: [] };
  await assert.rejects(async () => use('emit_card', card), /The card is refused/);
  await stop();
});

test("a job's end reaches the home once, also where that comes back only later", async (t) => {
  const { link, asked, start, order } = world(t);
  const first = start();
  await order('open', 'o1', { spec: SPEC });
  link.cut();
  const exit = { ownerId: 't1', jobId: 'j1', command: 'npm test', exitCode: 0, durationMs: 5, tail: 'ok' };
  first.sessions.jobExit(exit);
  // This owner is no placed task, so the end of its job is ignored and must not show up in asked.
  first.sessions.jobExit({ ...exit, ownerId: 'steerwright' });
  await first.stop();
  const second = start();
  link.join();
  while (asked.length === 0) await settled();
  // The end leaves the task's state only once the home has answered, so an empty list shows that
  // it was delivered.
  while (second.tasks.get('t1').state().exits.length > 0) await settled();
  const { ownerId: _, ...told } = exit;
  assert.deepEqual(asked, [['amx:work:job-exit', { task: 't1', callId: 'job:j1', exit: told }]]);
  await second.stop();
});

test('a copy of a record gets what it lacks, and the whole of a file that was written anew', async (t) => {
  const { folder, link, start } = world(t);
  const { stop } = start();
  const sessions = join(folder.tasks, 't1', 'sessions');
  mkdirSync(join(sessions, 'project-skills'), { recursive: true });
  // Lies in the folder that is left out of copies, so it must not appear in any answer below.
  writeFileSync(join(sessions, 'project-skills', 'SKILL.md'), 'x');
  const file = join(sessions, 'a.jsonl');
  writeFileSync(file, 'one\n');
  const copy = async (from: object[]) =>
    link.home.ask('device-1', 'amx:session:copy', [{ task: 't1', from }]) as Promise<{
      files: readonly { offset: number; size: number; data: string }[];
    }>;
  const told = ({ files }: Awaited<ReturnType<typeof copy>>) =>
    files.map(({ offset, size, data }) => [offset, size, Buffer.from(data, 'base64').toString()]);
  assert.deepEqual(told(await copy([])), [[0, 4, 'one\n']]);
  const { createHash } = await import('node:crypto');
  // What the home holds: the first four bytes, and a digest of their end by which the computer
  // checks that its file still begins so.
  const held = { name: 'a.jsonl', offset: 4, endDigest: createHash('sha256').update('one\n').digest('hex') };
  assert.deepEqual(told(await copy([held])), []);
  writeFileSync(file, 'one\ntwo\n');
  // The file has grown from 4 to 8 bytes and its first four still match, so only the part from
  // offset 4 is sent.
  assert.deepEqual(told(await copy([held])), [[4, 8, 'two\n']]);
  writeFileSync(file, 'other, and longer\n');
  // At 18 bytes the file is longer than the copy, but its first four are now "othe". The digest
  // doesn't match, and the whole file goes from 0.
  assert.deepEqual(told(await copy([held])), [[0, 18, 'other, and longer\n']]);
  const bring = (name: string, fields: object) =>
    link.home.ask('device-1', 'amx:session:bring-file', [
      { task: 't1', folder: 'evidence', name, ...fields },
    ]);
  const text = (words: string) => Buffer.from(words).toString('base64');
  // Two pieces of three bytes make up a file of six, in a subfolder that didn't exist before.
  await bring('got/it.txt', { offset: 0, size: 6, data: text('abc') });
  await bring('got/it.txt', { offset: 3, size: 6, data: text('def') });
  assert.equal(readFileSync(join(folder.tasks, 't1/evidence/got/it.txt'), 'utf8'), 'abcdef');
  // A name that climbs out of the folder is refused.
  await assert.rejects(bring('../it.txt', { offset: 0, size: 1, data: '' }), /malformed/);
  await stop();
});

test('words that have to go leave what is saved here, once nobody works in the conversation', async (t) => {
  const { dir, folder, link, start, order, until } = world(t);
  const { factory, stop } = start();
  const own = (...at: readonly string[]) => join(folder.tasks, 't1', ...at);
  const clean = () => {
    const rule = { labels: ['google-data'], keptDays: 30 };
    const due = { since: 0, rules: [{ rule, at: Date.now() }], files: ['a-0123456789abcdef.pdf'] };
    // Names the conversation "own", which the client's folder holds as own.jsonl, beside whatever
    // the task has saved itself.
    return link.home.ask('device-1', 'amx:session:clean', [{ task: 't1', due, conversations: ['own'] }]);
  };
  const words = fencedAnswer('google-data', '0123456789abcdef', 0, 'A heron at dusk');
  const line = `${JSON.stringify({ id: 'e1', message: { content: words } })}\n`;
  // The task is forgotten here, and its client still keeps the conversation.
  mkdirSync(join(dir, 'client'));
  writeFileSync(join(dir, 'client', 'own.jsonl'), line);
  // The task is unknown to this run, and still the client's own file is cleaned.
  assert.deepEqual(await clean(), { cleaned: 'changed' });
  assert.doesNotMatch(readFileSync(join(dir, 'client', 'own.jsonl'), 'utf8'), /heron/);
  assert.deepEqual(await clean(), { cleaned: 'gone' });
  await order('open', 'o1', { spec: SPEC });
  mkdirSync(own('temp', 'handed-over'), { recursive: true });
  writeFileSync(own('temp', 'handed-over', 'a-0123456789abcdef.pdf'), 'x');
  writeFileSync(own('sessions', 's.jsonl'), line);
  await order('prompt', 'p1', { text: 'Work' });
  await until(() => factory.last.prompts.length > 0);
  // A turn is running, so the files stay untouched and the home has to ask again later.
  assert.deepEqual(await clean(), { cleaned: 'waiting' });
  assert.match(readFileSync(own('sessions', 's.jsonl'), 'utf8'), /heron/);
  await order('interrupt', 'i1');
  // The interrupt ended the turn but left the conversation held. The host lets go of it before it
  // changes the files.
  assert.deepEqual(await clean(), { cleaned: 'changed' });
  assert.match(
    readFileSync(own('sessions', 's.jsonl'), 'utf8'),
    /^\{"id":"e1","message":\{"content":"\[Words/,
  );
  // The handed-over file that the request names is deleted, not rewritten.
  assert.deepEqual(readdirSync(own('temp', 'handed-over')), []);
  // A second pass finds nothing more to do. For a task that is known here the answer is unchanged,
  // where the forgotten one gave gone.
  assert.deepEqual(await clean(), { cleaned: 'unchanged' });
  const escaping = { since: 0, rules: [], files: ['../state.json'] };
  const asked = link.home.ask('device-1', 'amx:session:clean', [
    { task: 't1', due: escaping, conversations: [] },
  ]);
  await assert.rejects(asked, /malformed/);
  await stop();
});
