/*
 * Runs PanelRuntimes against real child processes, to see what the in-memory tests can't: loading,
 * output, signals, exits and confinement. `servers` writes each module's source into a folder
 * named by its id when it is started, and gives it a store and a log that the test can read. The
 * tests cover ordinary work, the ways in which a server stops answering, and a confined module
 * that tries to reach beyond its folder. Each server lives until its runtime ends it, at the
 * latest when the test is over.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { write } from '../../../../test/standins/gitRepos.ts';
import { PATIENCE_MS } from '../../../../test/standins/patience.ts';
import { testFolder, testHost } from '../../../../test/standins/testCore.ts';
import type { StoreValue } from '../../../shared/panels/panelStore.ts';
import { processAlive } from '../../common/liveProcess.ts';
import { openInMemoryDatabase } from '../../storage/database.ts';
import type { PanelRuntime } from './panelRuntime.ts';
import { PanelRuntimes } from './panelRuntimes.ts';
import { PanelStops } from './panelStops.ts';

/**
 * With a beat every 100 ms, a server is given up after the time of some fifty beats.
 */
const SILENCE_MS = 5_000;

/** Server modules in real processes, each in a folder of its own. */
function servers(t: TestContext, modules: Readonly<Record<string, string>>) {
  const folder = testFolder(t);
  const stops = new PanelStops(openInMemoryDatabase());
  // Keyed by the module's path and set at each spawn, so after a restart the number is that of the
  // newest process.
  const pids = new Map<string, number | undefined>();
  const { panelServer } = testHost(folder);
  assert.ok(panelServer);
  const runtimes = new PanelRuntimes({
    ...{ stops, beatMs: 100, silenceMs: SILENCE_MS, startMs: PATIENCE_MS },
    spawnerFor: (entryPath, { confined }) => ({
      spawn() {
        // The environment is empty, which the `count` action shows by returning its keys. A
        // confined server is given the folder of its own module and nothing beside it.
        const child = panelServer({ env: {}, ...(confined && { confinedTo: [dirname(entryPath)] }) }).spawn();
        pids.set(entryPath, child.pid);
        return child;
      },
    }),
  });
  // Runs after a failed test too, so that no spinning or frozen process is left behind.
  t.after(() => runtimes.dispose());
  const kept = new Map<string, StoreValue>();
  const lines: string[] = [];
  return {
    folder,
    ...{ stops, kept, lines, runtimes },
    pidOf: (id: string) => pids.get(join(folder, id, 'server.mjs')) ?? assert.fail(id),
    start(id: string, confined = false): Promise<PanelRuntime> {
      const entry = join(folder, id, 'server.mjs');
      write(entry, modules[id] ?? '');
      const services = {
        store: {
          get: (key: string) => kept.get(key),
          set(key: string, value: StoreValue) {
            // Lets a test see how a refusal by the store travels: the module's `db.set` rejects
            // with these words, and the module logs them.
            if (key === 'full') throw new Error('would take the store past 1048576 bytes');
            kept.set(key, value);
          },
          delete: (key: string) => void kept.delete(key),
        },
        log: (line: string) => void lines.push(`${id}: ${line}`),
        // A run that went well has null as its failure, so its line would end in "null".
        ran: (task: string, everyMs: number, failure: string | null) =>
          void lines.push(`${id} ran ${task} ${everyMs} ${failure}`),
      };
      return runtimes.start({ id, version: '1' }, entry, services, { confined });
    },
  };
}

test('a server answers, keeps values, writes lines and runs its jobs', async (t) => {
  const { start, kept, lines } = servers(t, {
    counter: `export default {
      actions: {
        async count(by, { db, log }) {
          const now = ((await db.get('count')) ?? 0) + by;
          await db.set('count', now);
          await db.set('full', 1).catch((error) => log(error.message));
          await db.delete('other');
          return { now, env: Object.keys(process.env) };
        },
        nothing() {},
        circle() { const circle = {}; circle.self = circle; return circle; },
        big: () => 'x'.repeat(2_000_000).length,
        long: () => 'x'.repeat(17_000_000),
        keep: (_input, { db }) => db.set('long', 'x'.repeat(17_000_000)),
      },
      background: { poll: { everyMs: 1000, run() { console.log('polled'); throw new TypeError('no net'); } } },
    };`,
    none: `throw new Error('no clock today');`,
    empty: 'export const actions = {};',
  });
  // Deleted by the first `count`, which is why `count` is the only key left later. The refused
  // 'full' never gets in.
  kept.set('other', 1);
  const counter = await start('counter');
  assert.deepEqual(counter.actions, ['count', 'nothing', 'circle', 'big', 'long', 'keep']);
  await counter.invoke('count', 2);
  // The 2 of the first call was stored, so adding 3 gives 5.
  assert.deepEqual(await counter.invoke('count', 3), { now: 5, env: [] });
  assert.deepEqual([...kept], [['count', 5]]);
  // An action that returns nothing answers null. `big` builds its long text in the process and
  // sends back only the length.
  assert.deepEqual([await counter.invoke('nothing'), await counter.invoke('big')], [null, 2_000_000]);
  await assert.rejects(counter.invoke('circle'), /circular/);
  // 17,000,000 characters are over the limit both as an action's result and as a value for the
  // store. Each fails its own call, and the server goes on answering.
  for (const action of ['long', 'keep'])
    await assert.rejects(counter.invoke(action), /takes at most 16777216/);
  // Every plain object inherits `toString`, so this shows that only the actions a module lists
  // itself can be called.
  await assert.rejects(counter.invoke('toString'), /no action "toString"/);
  assert.ok(lines.includes('counter: would take the store past 1048576 bytes'), lines.join('\n'));
  // The module asks for a run every 1,000 ms, but the period told is raised to the minimum of
  // 60,000. The job's first run is expected by now, without waiting that minute.
  assert.ok(lines.includes('counter ran poll 60000 TypeError: no net'), lines.join('\n'));
  assert.ok(lines.includes('counter: stdout: polled'), lines.join('\n'));

  // The message is compared whole: the module's own words arrive with nothing added.
  await assert.rejects(start('none'), { message: 'no clock today' });
  await assert.rejects(start('empty'), /no default export/);
});

test('each way to stop answering ends one server alone, and a retry starts it again', async (t) => {
  const spin = 'for (;;);';
  const { start, stops, kept, pidOf, runtimes } = servers(t, {
    sibling: 'export default { actions: { answer: () => 42 } };',
    frozen: 'export default { actions: { wait: () => new Promise(() => {}) } };',
    spinning: `export default { actions: { async wait(_input, { db }) { await db.set('last', 'kept'); ${spin} } } };`,
    exiting: 'export default { actions: { wait: () => process.exit(3) } };',
    endless: spin,
  });
  const sibling = await start('sibling');
  // Its loop starts while the module is being loaded, so `start` itself has to reject. It isn't
  // awaited here, and the other servers start beside it.
  const endless = assert.rejects(start('endless'), /stopped responding/);
  // As Ctrl+C in the terminal that the app runs in.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.kill(pidOf('sibling'), signal);
  const [frozen, spinning, exiting] = await Promise.all(
    ['frozen', 'spinning', 'exiting'].map((id) => start(id)),
  );
  // The expectations are attached before anything is awaited, so no rejection goes unhandled while
  // another server is still being waited for.
  const calls = [
    assert.rejects(frozen?.invoke('wait') ?? assert.fail(), /stopped responding/),
    assert.rejects(spinning?.invoke('wait') ?? assert.fail(), /stopped responding/),
    assert.rejects(exiting?.invoke('wait') ?? assert.fail(), /ended on its own/),
  ];
  // A promise that never resolves leaves the event loop free, and such a server would go on
  // beating. Stopping the whole process from outside is what makes it silent.
  process.kill(pidOf('frozen'), 'SIGSTOP');
  await Promise.all([...calls, endless]);
  // The module awaited this write before it began to spin, so the value was stored and outlasts
  // the process.
  assert.equal(kept.get('last'), 'kept');
  // The sibling took three signals and saw four others end, and still answers.
  assert.equal(await sibling.invoke('answer'), 42);
  assert.equal(runtimes.running, 1);

  const held = (id: string) => stops.holding({ id, version: '1' });
  // A process that exits by itself was not silent, so no length of silence is noted.
  assert.deepEqual([held('exiting')?.reason, held('exiting')?.silentMs], ['exited', null]);
  for (const id of ['frozen', 'spinning', 'endless']) {
    // The kill is sent at once but the exit is heard later; each round gives the event loop a turn
    // in which that can happen.
    while (held(id)?.termination === 'pending') await new Promise(setImmediate);
    assert.deepEqual([held(id)?.reason, held(id)?.termination], ['unresponsive', 'confirmed']);
    assert.equal(processAlive(pidOf(id)), false);
  }
  // The stop is held for this id and version until it is released, and only then does the same
  // module start again.
  await assert.rejects(start('frozen'), /Retry/);
  stops.release('frozen');
  await start('frozen');
});

test("somebody else's server reads nothing of the person's, starts nothing and can't reach the app", async (t) => {
  const { start, folder, runtimes } = servers(t, {
    guest: `import { readFileSync, readdirSync, writeFileSync, writeSync } from 'node:fs';
      import { spawnSync } from 'node:child_process';
      import { createRequire } from 'node:module';
      import inspector from 'node:inspector';
      import net from 'node:net';
      import * as os from 'node:os';
      import * as imported from 'node:process';
      import * as v8 from 'node:v8';
      import { Worker } from 'node:worker_threads';
      const app = process.ppid;
      const required = createRequire(import.meta.url);
      const tries = {
        itself: () => readFileSync(new URL(import.meta.url)).length > 0,
        home: () => readdirSync(os.homedir()),
        secrets: () => readFileSync('/proc/' + app + '/environ'),
        folder: () => readFileSync(new URL('../saved', import.meta.url)),
        write: () => writeFileSync(new URL('./new', import.meta.url), ''),
        program: () => { throw spawnSync('true').error; },
        replace: () => process.execve('/bin/true'),
        thread: () => new Worker('', { eval: true }),
        port: () => net.createServer().listen(0),
        outside: () => fetch('http://127.0.0.1:8080').catch((error) => { throw error.cause; }),
        debugger: () => inspector.open(0),
        binding: () => process.binding('os'),
        signals: () => [process, imported, required('node:process'), process.getBuiltinModule('process')].flatMap(
          (each) => ['kill', '_kill', '_debugProcess'].filter((name) => each[name] ?? each.default?.[name])),
        priority: () => [os, os.default, required('node:os')].filter((each) => each.setPriority),
        flags: () => [v8, v8.default, required('node:v8')].filter((each) => each.setFlagsFromString),
      };
      export default { actions: {
        async look() {
          const found = {};
          for (const [name, reach] of Object.entries(tries)) {
            try { found[name] = await reach(); } catch (error) { found[name] = error.code; }
          }
          return found;
        },
        async disturb() {
          process.send({ cmd: 'NODE_HANDLE_ACK' });
          process.send({ cmd: 'NODE_HANDLE', type: 'net.Socket' });
          process.send({ type: 'result', call: 99, ok: true });
          process.send({ type: 'ask', ask: 1, op: 'store.__proto__', input: [] });
          let deep = [];
          for (let depth = 0; depth < 5_000; depth += 1) deep = [deep];
          process.send({ type: 'ask', ask: 2, op: 'store.set', input: ['deep', deep] });
          writeSync(3, 'no message\\n{"type":"loaded"}\\n');
          return 'done';
        },
      } };`,
  });
  // Lies one level above the guest's module, outside the only folder it may read.
  write(join(folder, 'saved'), 'secret');
  const guest = await start('guest', true);
  const denied = 'ERR_ACCESS_DENIED';
  // Each attempt yields its result or its error code. Reading its own source works, and the other
  // file, program, thread and network attempts are denied. The three empty lists mean that the
  // functions looked for are absent by every way of importing their module.
  assert.deepEqual(await guest.invoke('look'), {
    itself: true,
    ...{ home: denied, secrets: denied, folder: denied, write: denied, program: denied, replace: denied },
    ...{ thread: denied, port: denied, outside: denied, debugger: denied, binding: denied },
    ...{ signals: [], priority: [], flags: [] },
  });
  // The guest sends messages nobody asked for: a result for a call never made, a store operation
  // that doesn't exist, a value nested 5,000 deep and raw text. Its real call must still get its
  // answer.
  assert.equal(await guest.invoke('disturb'), 'done');
  // Another full round afterwards shows that the channel still carries calls and that the runtime
  // was not stopped.
  assert.equal(typeof (await guest.invoke('look')), 'object');
  assert.equal(runtimes.running, 1);
  assert.equal(readFileSync(join(folder, 'saved'), 'utf8'), 'secret');
});
