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
  return nodeChild(pathToFileURL(file)).spawn();
}

function exitOf(child: ReturnType<typeof childOf>): Promise<(number | undefined)[]> {
  const exits: (number | undefined)[] = [];
  return new Promise((resolve) => {
    child.onExit((code) => {
      exits.push(code);
      setTimeout(() => resolve(exits), 20);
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
  child.postMessage({ at: new Date(), words: 'hello' });
  assert.deepEqual(await answer, { heard: 'hello' });
  assert.deepEqual(await exitOf(child), [3]);
  assert.deepEqual(lines, ['stdout one', 'stdout two']);
  child.postMessage({ words: 'too late' });
});

test('a killed child and one that never started tell their end once, the killed one without a code', async () => {
  const busy = childOf('busy.mjs', `process.send('busy'); for (;;);`);
  await new Promise((resolve) => busy.onMessage(resolve));
  const exit = exitOf(busy);
  busy.kill();
  busy.kill();
  assert.deepEqual(await exit, [undefined]);
  const missing = nodeChild(pathToFileURL(join(folder, 'missing.mjs'))).spawn();
  assert.deepEqual(await exitOf(missing), [1]);
});
