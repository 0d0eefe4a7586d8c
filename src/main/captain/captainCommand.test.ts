import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { type TestContext, test } from 'node:test';
import { decode } from '@toon-format/toon';
import { ModelServer } from '../../../test/standins/modelServer.ts';
import { TalkingHome } from '../../../test/standins/talkingHome.ts';
import { testFolder } from '../../../test/standins/testCore.ts';
import { createCoreEventBus } from '../../core/events.ts';
import { startConnection } from '../link/startConnection.ts';
import { CommandDoor } from './commandDoor.ts';

const PROGRAM = join(import.meta.dirname, 'captainProgram.ts');

/** The schema library takes longer to load than the whole command runs. */
const WITHOUT_SCHEMAS = `data:text/javascript,${encodeURIComponent(`import { registerHooks } from 'node:module';
registerHooks({ resolve(name, context, next) { if (name === 'zod') throw new Error(name); return next(name, context); } });`)}`;

/** Runs the command as a script of the captain's does: with hardly anything in its environment. */
function command(folder: string, words: readonly string[], env: NodeJS.ProcessEnv = {}) {
  // This env replaces the inherited environment instead of adding to it. What the caller passes is
  // spread last and wins, and a value of undefined leaves its variable out.
  const child = spawn(process.execPath, [PROGRAM, ...words], {
    env: {
      ...{ PATH: process.env.PATH, HOME: folder, AMBROVEX_USER_DATA_DIR: folder },
      // Only spares it reading the same sources at each start.
      NODE_COMPILE_CACHE: process.env.NODE_COMPILE_CACHE,
      ...env,
    },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const ended = Promise.withResolvers<number | null>();
  // The code is null when a signal ended the process, as it does for the watch killed below.
  child.on('close', ended.resolve);
  // The output is read while the process runs: a child that fills the pipe with nobody reading
  // would never end.
  const answer = Promise.all([ended.promise, text(child.stdout)]).then(([code, out]) => ({ code, out }));
  // The process hangs on the promise itself, so a caller can await the answer or kill the command
  // midway.
  return Object.assign(answer, { child });
}

async function home(t: TestContext) {
  const server = await ModelServer.start();
  server.isOllama = false;
  t.after(() => server.close());
  const folder = testFolder(t);
  const talking = await TalkingHome.start(folder, `${server.url}/v1`);
  const connection = await startConnection(talking.core, { userDataDir: folder, packaged: false });
  t.after(async () => {
    // The connection was started on the core, so it is closed before the core goes.
    await connection.close();
    await talking.core.dispose();
  });
  const run = (...words: readonly string[]) => command(folder, words);
  return { ...talking, home: talking, core: talking.core, folder, connection, run, server };
}

test('the captain speaks and works from a terminal while they allow it, and no agent of the crew does', async (t) => {
  const { core, home: talking, folder, connection, run } = await home(t);
  const { services, dispatch } = core;
  // Runs before the sign-in below, while the switch is still off, so even the question of what is
  // allowed is refused.
  const off = await run('allowance');
  assert.equal(off.code, 1);
  assert.match(off.out, /ambrovex-axi is off in Settings → Integrations/);
  assert.doesNotMatch(off.out, /notes/);

  // Signing in to the inbox turns the command on here; the runs after this one get through.
  await dispatch('amx:integrations:sign-in', ['inbox']);
  const work = { prompt: '', repoId: null, startPolicy: 'on-request' } as const;
  const first = services.tasks.create({ id: 't1', title: 'Mend the mast', ...work });
  // Blocked by the first task, which gives the refused start below its reason.
  const second = services.tasks.create({ id: 't2', title: 'Set sail', blockedBy: [first.id], ...work });
  services.cards.put({
    ...{ id: 'card-1', author: 'steerwright', priority: 30, meta: '', title: 'Which way?', body: '' },
    actions: [{ id: 'north', label: 'North' }],
  });
  // Covers the different outcomes in one go: an answer and a list, a refusal by the app with exit
  // code 1, and words that the command doesn't take with exit code 2.
  const [said, listed, refused, invalid] = await Promise.all([
    run('say', 'How do the tides run?', '--wait', '--task', first.key),
    run('task', '--lane', 'backlog', '--fields', 'key,title', '--json'),
    run('task', 'start', second.key),
    run('task', 'list', '--lane', 'sea', '--json'),
  ]);
  // By itself: one turn could answer both messages at once.
  const replied = await run('say', 'Not south', '--card', 'card-1');
  assert.equal(replied.code, 0);
  const [line] = services.cards.thread('card-1').messages;
  assert.deepEqual([line?.text, line?.through], ['Not south', 'command']);
  assert.deepEqual(
    [said.code, decode(said.out)],
    [0, { you: 'How do the tides run?', reply: { text: 'Aye.' } }],
  );
  const [round] = (await talking.rounds()).filter((one) => one.kind === 'message');
  assert.equal(round?.through, 'command');
  assert.equal(JSON.parse(listed.out).total, 2);
  assert.equal(refused.code, 1);
  assert.match(refused.out, new RegExp(`waits.*${first.key}`));
  assert.equal(services.tasks.get(second.id)?.status, 'open');
  assert.equal(invalid.code, 2);
  assert.match(JSON.parse(invalid.out).usage, /task \[list \[--lane waiting\|working/);
  // The first task was never started, so the command refuses by itself, before it asks the core
  // for an interrupt.
  assert.match((await run('task', 'interrupt', first.key)).out, /nothing to interrupt/);

  // With the environment that an agent of this task gets, the drop has to fail and leave the task
  // open.
  const { env } = await services.agentPrograms.begin(first.id);
  const agents = await command(folder, ['task', 'drop', first.key], env);
  assert.deepEqual([agents.code, services.tasks.get(first.id)?.status], [1, 'open']);

  // The app of another home doesn't know this one's agents.
  const own = { AMBROVEX_USER_DATA_DIR: undefined, ...env };
  // isAgentsShell says yes only where no folder was named, hence the folder variable set to
  // undefined above.
  assert.match((await command(folder, ['allowance'], own)).out, /belongs to an agent of the crew/);

  // Both watches are left waiting: one is killed from outside, the other must end with exit code 1
  // when the connection closes.
  const waiting = run('watch');
  const gone = run('watch');
  // Five files, one more than a message takes. Flattening turns the pairs into a plain list of
  // words.
  const files = Array(5)
    .fill(['--file', join(folder, 'saved-data-format.json')])
    .flat();
  // The source holds U+009B, a single character that opens a terminal control sequence and must
  // not be printed raw. The long note is one character over its limit, which is invalid use, while
  // the folder that can't be written is a failure with exit code 1.
  const [looked, many, huge, unwritten] = await Promise.all([
    run('note', 'Build 17 is red', '--id', 'b17', '--source', 'ci \u009b2J'),
    run('say', 'Look', ...files),
    run('note', 'a'.repeat(20_001), '--json'),
    run('setup', 'skill', '--dir', join(folder, 'steerwright.db'), '--json'),
  ]);
  assert.deepEqual([looked.code, looked.out.includes('\u009b')], [0, false], 'a code that a terminal obeys');
  assert.deepEqual([many.code, /Too much in \\"files\\": 4 at most/.test(many.out)], [2, true]);
  const tooLong = { error: 'Too much in "text": 20000 characters at most.', code: 'INVALID' };
  assert.deepEqual([huge.code, JSON.parse(huge.out)], [2, tooLong]);
  assert.deepEqual([unwritten.code, JSON.parse(unwritten.out).code], [1, 'FAILED']);
  // A watcher that vanishes must not keep the connection from closing.
  gone.child.kill('SIGKILL');
  await connection.close();
  const cut = await waiting;
  assert.equal(cut.code, 1);
  // The hook throws on any import of zod, so the right answer here also shows that the command
  // gets this far without loading it.
  const closed = await command(folder, ['task'], { NODE_OPTIONS: `--import=${WITHOUT_SCHEMAS}` });
  assert.deepEqual([closed.code, /Ambrovex is not running/.test(closed.out)], [1, true]);
});

test('a watch gets exactly what came after its cursor, and reads anew what passed while the switch was off', async () => {
  const events = createCoreEventBus();
  let isOn = true;
  const door = new CommandDoor({ events, isOn: () => isOn, now: () => 1_000 });
  // The name ends up in the payload, where the check below uses it to tell one push from another.
  const push = (name: string) =>
    events.emit('amx:integrations', { integrations: [], addable: [], signingIn: { name } });
  const { signal } = new AbortController();
  const start = door.cursor;
  // Begun before anything is pushed, so an event has to wake it. How much of the burst it then
  // brings is left open.
  const waiting = door.watch(start, signal);
  push('a');
  events.emit('amx:event', { type: 'steerwright_note', text: 'not watched' });
  push('b');
  const heard = await waiting;
  assert.ok('changes' in heard && heard.changes.length > 0);
  // Asking again from the same cursor brings both pushes, in order and without the note between
  // them: a watch uses nothing up.
  const both = await door.watch(start, signal);
  assert.deepEqual(
    'changes' in both && both.changes.map(({ payload }) => JSON.stringify(payload).includes('"a"')),
    [true, false],
  );
  isOn = false;
  push('c');
  assert.ok('reloaded' in (await door.watch(both.cursor, signal)));
  isOn = true;
  push('d');
  // Turning the switch on again doesn't mend the old cursor: handing out only d would hide that c
  // was missed.
  const after = await door.watch(both.cursor, signal);
  assert.ok('reloaded' in after);
  // The cursor that came with the reload works as usual again, so e arrives as a change.
  push('e');
  assert.ok('changes' in (await door.watch(after.cursor, signal)));
  assert.ok('reloaded' in (await door.watch(start - 5, signal)), 'a cursor of an earlier run');
  door.dispose();
});
