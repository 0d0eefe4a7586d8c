/*
 * Runs small modules from a shared temporary folder through `nodeChild`, as real processes, and
 * checks what reaches them, what comes back and how their end is told. `childOf` starts one with
 * no limits on its files; `exitOf` gathers the exits it hears of in a list, so that a second one
 * would show.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { nodeChild } from './nodeChild.ts';

const folder = mkdtempSync(join(tmpdir(), 'ambrovex-child-'));
after(() => rmSync(folder, { recursive: true, force: true }));

function childOf(name: string, source: string) {
  const file = join(folder, name);
  writeFileSync(file, source);
  return nodeChild(pathToFileURL(file), { env: {} }).spawn();
}

test('a child has the environment and the files that it is given, and no others', async () => {
  // Set in this process alone: the child lists the names it finds, and this one must not be among
  // them. Names that start with `NODE_` are left out of that list.
  process.env.AMBROVEX_TEST_KEY = 'secret';
  const module = join(folder, 'reach.mjs');
  writeFileSync(join(folder, 'given'), 'given');
  writeFileSync(
    module,
    `import { readFileSync } from 'node:fs';
    import { spawnSync } from 'node:child_process';
    const tried = (work) => { try { return String(work()); } catch (error) { return error.code; } };
    process.send([
      Object.keys(process.env).filter((name) => !name.startsWith('NODE_')).join(),
      tried(() => readFileSync(${JSON.stringify(join(folder, 'given'))})),
      tried(() => readFileSync('/etc/hostname')),
      tried(() => spawnSync('true').status),
    ]);`,
  );
  const child = nodeChild(pathToFileURL(module), {
    env: { GIVEN: '1' },
    may: { read: [folder], write: [], threads: false },
  }).spawn();
  // Once for a file outside `folder`, and once for starting a program, which `permissionFlags`
  // never allows.
  const denied = 'ERR_ACCESS_DENIED';
  assert.deepEqual(await new Promise((resolve) => child.onMessage(resolve)), [
    'GIVEN',
    'given',
    denied,
    denied,
  ]);
});

function exitOf(child: ReturnType<typeof childOf>): Promise<(number | undefined)[]> {
  const exits: (number | undefined)[] = [];
  return new Promise((resolve) => {
    child.onExit((code) => {
      exits.push(code);
      // Waits one more turn of the event loop, so that a second exit right after the first is
      // still counted.
      setImmediate(() => resolve(exits));
    });
  });
}

test('a child answers messages, prints lines that are all heard, and ends once', async () => {
  const child = childOf(
    'echo.mjs',
    `process.on('message', (message) => {
      process.send({ heard: message.at instanceof Date && message.words });
      process.stdout.write('one\\ntwo');
      process.exitCode = 3;
      process.disconnect();
    });`,
  );
  const lines: string[] = [];
  child.onOutput?.((line, stream) => lines.push(`${stream} ${line}`));
  const answer = new Promise((resolve) => child.onMessage(resolve));
  // A `Date` arrives as one only through the advanced serialization; JSON would make it a string,
  // and `heard` would be false.
  child.postMessage({ at: new Date(), words: 'hello' });
  assert.deepEqual(await answer, { heard: 'hello' });
  assert.deepEqual(await exitOf(child), [3]);
  // The second line has no newline at its end and is heard all the same.
  assert.deepEqual(lines, ['stdout one', 'stdout two']);
  // The channel is closed by now, so the message is dropped without an error.
  child.postMessage({ words: 'too late' });
});

test('a killed child and one that never started tell their end once, the killed one without a code', async () => {
  const busy = childOf('busy.mjs', `process.send('busy'); for (;;);`);
  await new Promise((resolve) => busy.onMessage(resolve));
  const exit = exitOf(busy);
  busy.kill();
  busy.kill();
  // For a process that a signal ended, Node.js gives null as the code, which is told as undefined.
  assert.deepEqual(await exit, [undefined]);
  const missing = nodeChild(pathToFileURL(join(folder, 'missing.mjs')), { env: {} }).spawn();
  // Here the process does start: Node.js finds no such module and exits with 1.
  assert.deepEqual(await exitOf(missing), [1]);
});
