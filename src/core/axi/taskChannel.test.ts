/*
 * Tests the channel from a task's commands into the app with a real listener process, key files on
 * disk and the client that the commands use. Most tests open a channel, grant a task some ops and
 * ask with the environment that the grant returned. The commands that outlast their shell are
 * tried through the channel and also directly, where the time left can be set by hand. The last
 * test starts a whole core and runs the commands from a bare shell.
 */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import { promisify } from 'node:util';
import { decode } from '@toon-format/toon';
import { makePages } from '../../../scripts/pages.ts';
import { SecretStore } from '../../../test/standins/secretStore.ts';
import { testCore, testFolder, testHost } from '../../../test/standins/testCore.ts';
import { askChannel } from '../../axi/channelClient.ts';
import { nodeChild } from '../../main/host/nodeChild.ts';
import type { ChannelAnswer } from '../../shared/axi/channel.ts';
import type { HostChildProcess } from '../host.ts';
import { OutlastingCommands } from './outlastingCommands.ts';
import { AxiChannel, type ServesOps } from './taskChannel.ts';

const spawner = nodeChild(new URL('./child/listener.ts', import.meta.url), { env: {} });

function openChannel(t: TestContext, folder = testFolder(t)) {
  const keysDir = join(folder, 'task-channel');
  const channel = AxiChannel.open({ spawner, keysDir, binDir: '/commands', version: '1' });
  // Runs also after a test that has closed the channel itself, so closing twice must do no harm.
  t.after(() => channel.close());
  return { channel, keysDir };
}

/**
 * Gives back the task that the channel found for the key, so a test sees whose key was used.
 */
const echo: ServesOps = async ({ op, task, input }) => ({ data: { op, task, ...input } });

test('a key opens its own task in this run, and nothing else', async (t) => {
  const folder = testFolder(t);
  mkdirSync(join(folder, 'task-channel'));
  // Stands for a key left by a run that was killed; opening the channel must clear it away.
  writeFileSync(join(folder, 'task-channel', 'killed.key'), '{}');
  const { channel, keysDir } = openChannel(t, folder);
  // The mask drops the file type bits. The folder existed before with default rights, so 0o700
  // shows that opening narrows them.
  assert.deepEqual([readdirSync(keysDir), statSync(keysDir).mode & 0o777], [[], 0o700]);
  const one = await channel.grant('T1', { echo });
  const two = await channel.grant('T2', {});
  assert.deepEqual(one.path, ['/commands']);
  const path = one.env.AMBROVEX_AXI_KEY ?? '';
  assert.deepEqual([readdirSync(keysDir).length, statSync(path).mode & 0o777], [2, 0o600]);
  const ask = (env: Readonly<Record<string, string>>, op = 'echo.a') => askChannel('say', op, { a: 1 }, env);
  assert.deepEqual(await ask(one.env), {
    kind: 'answer',
    answer: { data: { op: 'echo.a', task: 'T1', a: 1 } },
  });
  const codes = [];
  // Three ways to fail: a task that was granted no ops, a family that exists only as an inherited
  // property of every object, and a shell without a key.
  for (const reply of [await ask(two.env), await ask(one.env, 'constructor.a'), await ask({})]) {
    codes.push(reply.kind === 'failed' && reply.code);
  }
  assert.deepEqual(codes, ['REFUSED', 'REFUSED', 'NO_CHANNEL']);
  const again = await channel.grant('T1', { echo });
  assert.equal((await ask(again.env)).kind, 'answer');
  channel.withdraw('T1');
  assert.equal((await ask(again.env)).kind, 'failed');
  channel.close();
  assert.equal(existsSync(keysDir), false);
  channel.close();
});

test('a listener that can not start is tried again with the next task, and not round and round', async (t) => {
  let spawned = 0;
  const failing: typeof spawner = {
    spawn: () => {
      spawned += 1;
      // The first three children end at once, and the fourth is a real listener.
      if (spawned > 3) return spawner.spawn();
      const none = () => {};
      // The end comes a turn of the event loop later, as with a real process, and not inside the
      // call that registers for it.
      const onExit = (ended: () => void) => void setImmediate(ended);
      return { onExit, onMessage: none, postMessage: none, kill: none } as unknown as HostChildProcess;
    },
  };
  const options = { keysDir: join(testFolder(t), 'task-channel'), binDir: '/commands', version: '1' };
  const channel = AxiChannel.open({ spawner: failing, ...options });
  t.after(() => channel.close());
  const first = await channel.grant('T1', { echo });
  await wait(100);
  // Still one spawn after the wait: a listener that ended is not started again by itself.
  assert.equal(spawned, 1);
  for (const task of ['T2', 'T3', 'T4']) await channel.grant(task, { echo });
  // T2, T3 and T4 bring the count to four, and the fourth spawn works. The key that T1 got while
  // nothing listened is good from then on.
  assert.equal((await askChannel('say', 'echo.a', {}, first.env)).kind, 'answer');
});

test('a command that its shell gives up calls its work off', async (t) => {
  const { channel } = openChannel(t);
  const called = Promise.withResolvers<AbortSignal>();
  const { env } = await channel.grant('T1', {
    slow: ({ signal }) => {
      called.resolve(signal);
      // Never settles, so only the loss of the shell can end this call.
      return new Promise(() => {});
    },
  });
  // A process of its own, because it has to be killed in the middle of its request. The kernel
  // then closes its socket, and the listener reports the request as gone.
  const child = execFile(
    process.execPath,
    [
      '-e',
      `import('${new URL('../../axi/channelClient.ts', import.meta.url)}').then((c) => c.askChannel('a', 'slow.a'))`,
    ],
    { env: { ...env } },
  );
  const signal = await called.promise;
  child.kill('SIGKILL');
  // Registered in the same tick as the kill, so the abort can't slip by before anyone listens.
  await new Promise((resolve) => signal.addEventListener('abort', resolve));
});

test('what outlasts its shell goes on once, and its answer comes with the next command of its task', async (t) => {
  const { channel } = openChannel(t);
  const done = Promise.withResolvers<ChannelAnswer>();
  const ran: string[] = [];
  const commands = new OutlastingCommands({
    serve: ({ command }) => {
      // Notes what really ran, to tell it apart from commands that were only answered.
      ran.push(command);
      return command === 'click' ? done.promise : here;
    },
    limitMs: 60_000,
    tooLong: (command) => `${command} took too long`,
  });
  // Declared after the function that uses it, which works because `serve` runs only once a command
  // is asked.
  const here = Promise.resolve({ text: 'here' });
  const { env } = await channel.grant('T1', { page: commands.serves });
  const other = await channel.grant('T2', { page: commands.serves });
  // The shell began 2,500 ms ago and may take 3,000, so at most about 500 ms are left. That is far
  // below `limitMs`, so the click is answered with "running" while its work goes on.
  const shell = { AMBROVEX_SHELL_STARTED_MS: String(Date.now() - 2_500), AMBROVEX_SHELL_CAP_MS: '3000' };
  const ask = (word: string, more = {}) => askChannel(word, 'page.do', {}, { ...env, ...more });
  assert.deepEqual(await ask('click', shell), { kind: 'running', command: 'click' });
  assert.deepEqual(await ask('look'), { kind: 'busy', command: 'click' });
  // What is kept is kept by task, so T1's unfinished click doesn't make T2 wait.
  assert.equal((await askChannel('look', 'page.do', {}, other.env)).kind, 'answer');
  done.resolve({ text: 'clicked' });
  await done.promise;
  // This look gets the click's answer and is not run itself; the next one finds nothing kept and
  // runs.
  assert.deepEqual(await ask('look'), { kind: 'earlier', command: 'click', answer: { text: 'clicked' } });
  assert.deepEqual(await ask('look'), { kind: 'answer', answer: { text: 'here' } });
  // T1 asked for three looks, but only its last ran. The other entry is T2's.
  assert.deepEqual(ran, ['click', 'look', 'look']);
});

test('a command that never ends holds its task up no longer than any other may take', async () => {
  const commands = new OutlastingCommands({
    serve: async ({ command }) => (command === 'stuck' ? new Promise<never>(() => {}) : {}),
    ...{ limitMs: 50, tooLong: (command) => `${command} took too long` },
  });
  const call = {
    task: 'T1',
    op: 'page.do',
    input: {},
    cwd: '/',
    pid: 1,
    signal: new AbortController().signal,
  };
  // Without `timeLeft` the limit of 50 ms applies and the call rejects. With 0 it is answered with
  // "running" at once, and the 50 ms then count for the kept command.
  const ask = (command: string, timeLeft?: number) => commands.serves({ ...call, command, timeLeft });
  await assert.rejects(ask('stuck'), /^Error: stuck took too long$/);
  assert.deepEqual(await ask('stuck', 0), { kind: 'running', command: 'stuck' });
  // Well past the 50 ms, so the kept command has its failure as reply by now; asked earlier, the
  // look would get "busy".
  await wait(200);
  const { kind, text } = (await ask('look')) as { kind: string; text?: string };
  assert.deepEqual([kind, text?.includes('stuck took too long')], ['failed', true]);
});

test("a task's shell runs the secrets command with nothing but a search path", async (t) => {
  await makePages();
  const store = new SecretStore();
  const folder = testFolder(t);
  const { services, dispatch } = await testCore(t, testHost(folder, { secretCustody: () => store }));
  services.tasks.create({ id: 'T1', title: 'Deploy', prompt: '', repoId: null });
  // The label "Deploy token" becomes the ref "deploy-token", by which the commands below name it.
  await dispatch('amx:secrets:put', [{ label: 'Deploy token', value: 'value-1234' }]);
  const { env, path } = await services.taskCommands.shellOf('T1');
  const run = async (command: string) => {
    // The given environment replaces that of the test process, so nothing else leaks in. PATH
    // comes after the spread and therefore wins.
    const shell = { env: { ...env, PATH: `${path[0]}:/usr/bin:/bin`, HOME: folder }, cwd: folder };
    const ran = promisify(execFile)('sh', ['-c', command], shell);
    // A command with a non-zero exit rejects, and its error carries `stdout` and `code`. A success
    // has no `code`, hence the default of 0.
    const { stdout, code = 0 } = (await ran.catch((error: { stdout: string; code: number }) => error)) as {
      stdout: string;
      code?: number;
    };
    return [code, decode(stdout)] as const;
  };
  const name = 'ambrovex-secrets-axi';
  const [listed, list] = await run(name);
  assert.equal(listed, 0);
  assert.match(JSON.stringify(list), /"ref":"deploy-token"/);
  // Without a reason the command ends with 2 and puts up no card; the single card counted below is
  // from the complete request.
  assert.equal((await run(`${name} inject --id a --env TOKEN=deploy-token -- true`))[0], 2);
  assert.equal((await run(`${name} bring x --id a --reason b --from '{}'`))[0], 2);
  const [asked, receipt] = await run(`${name} inject --id a --reason b --env TOKEN=deploy-token -- true`);
  // Exit 0 with "waiting": the command returns while its card is still open.
  assert.deepEqual([asked, (receipt as { state: string }).state], [0, 'waiting']);
  assert.equal(services.cards.snapshot().length, 1);
  assert.match(JSON.stringify(await run(`${name} cancel a`)), /cancelled/);
  // This shell is the test's own, and not the crewmate's.
  const heavy = await run('ambrovex-load-axi --cpu 1 --memory 1GB -- true');
  // The leading 1 is the exit code, as `run` returns it before the output.
  assert.match(JSON.stringify(heavy), /^\[1,.*own can declare a run/);
  // The cancel took the card away, and the refused load command added none.
  assert.equal(services.cards.snapshot().length, 0);
});
