import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { NO_SHELL } from '../../../test/standins/noShell.ts';
import { startPiWorld } from '../../../test/standins/piWorld.ts';
import { testFolder } from '../../../test/standins/testCore.ts';

test("a crewmate's file tools take plain files wherever they lie, and nothing that never ends", async (t) => {
  const [cwd, elsewhere] = [testFolder(t), testFolder(t)];
  writeFileSync(join(cwd, 'a.txt'), 'one\n');
  writeFileSync(join(elsewhere, 'b.txt'), 'two\n');
  // Reading through this link would never reach an end.
  symlinkSync('/dev/zero', join(cwd, 'zero'));
  // An ordinary open of a pipe waits until somebody opens its other end, and here nobody does.
  execFileSync('mkfifo', [join(cwd, 'pipe')]);
  const { factory, binding, model, server } = await startPiWorld(t, testFolder(t));
  const session = await factory.open({
    ...{ binding, model, cwd, sessionsDir: testFolder(t), tools: [], commands: NO_SHELL },
    ...{ role: 'crewmate', owner: 't1', instructions: { base: 'You are crew.' } },
  });
  t.after(() => session.dispose());
  const edits = [{ oldText: 'one', newText: 'three' }];
  const calls = [
    { name: 'read', args: { path: join(elsewhere, 'b.txt') } },
    { name: 'edit', args: { path: 'a.txt', edits } },
    { name: 'write', args: { path: 'new/c.txt', content: 'four' } },
    ...['zero', 'pipe'].flatMap((path) => [
      { name: 'read', args: { path } },
      { name: 'edit', args: { path, edits } },
      { name: 'write', args: { path, content: '' } },
    ]),
    // More of them than the process has threads to read files with.
    ...Array(6).fill({ name: 'read', args: { path: 'pipe' } }),
  ];
  server.answer({ calls }, 'Done.');
  await session.prompt('Go on');
  // The last request carries the whole conversation, so it holds the answer to each call, in call
  // order.
  const answers = server.requests.at(-1)?.turns.filter(({ role }) => role === 'tool') ?? [];
  const [read, , , ...refused] = answers.map(({ text }) => text);
  assert.equal(read, 'two\n');
  assert.deepEqual(
    ['a.txt', 'new/c.txt'].map((path) => readFileSync(join(cwd, path), 'utf8')),
    ['three\n', 'four'],
  );
  // Two paths with three tools each make 6, and the further reads of the pipe make 12.
  assert.equal(refused.length, 12);
  // ENXIO is what the system gives for opening a pipe to write, without waiting, when nobody reads
  // it.
  for (const words of refused) assert.match(words, /no plain file|ENXIO/);
});
