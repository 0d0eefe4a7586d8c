import assert from 'node:assert/strict';
import { test } from 'node:test';
import { keysNamedIn, readRuns, withKeptKeys, withKeys } from './mcpRuns.ts';

test('keys of a line go to Secrets wherever they stand, and come back in their places', async () => {
  for (const [line, keys] of [
    ['npx -y notes-server --root "/home/a b"', []],
    ['NOTES_KEY=abc PLAIN="d e" npx notes', ['abc', 'd e']],
    ['npx notes --api-key abc --port 80', ['abc']],
    ['npx notes --token=abc', ['abc']],
    ["npx remote https://a.test --header 'Authorization: Bearer abc'", ['Bearer abc']],
    ['docker run -e GITHUB_TOKEN=abc notes', ['abc']],
    ['npx notes sk-abcdefgh123', ['sk-abcdefgh123']],
    ['https://a.test/mcp?team=x&api_key=a%20b', ['a%20b']],
    ['https://a.test/s/MmU4ZDQ5YWItYzNlMC00Zjk4/mcp', ['MmU4ZDQ5YWItYzNlMC00Zjk4']],
    ['https://a.test/2f1c9d5e-8b7a-4c3d-9e2f-1a2b3c4d5e6f', ['2f1c9d5e-8b7a-4c3d-9e2f-1a2b3c4d5e6f']],
    ['Authorization="Bearer abc" https://a.test/mcp', ['Bearer abc']],
  ] as const) {
    const runs = readRuns(line);
    const kept = new Map<string, string>();
    const saved = await withKeptKeys(runs, async (value) => {
      const ref = `notes-${kept.size}`;
      kept.set(ref, value);
      return ref;
    });
    assert.deepEqual([...kept.values()], keys, line);
    for (const key of keys) assert.ok(!JSON.stringify(saved).includes(key), line);
    assert.deepEqual(keysNamedIn(saved), [...kept.keys()]);
    assert.deepEqual(withKeys(saved, kept), runs);
  }
});

test('a line that can’t run says why', () => {
  for (const [line, words] of [
    ['', /a program with its arguments/],
    ['KEY=a', /a program with its arguments/],
    ['npx "notes', /a program with its arguments/],
    ['https://a.test/mcp more', /a program with its arguments/],
    ['https://me:pass@a.test/mcp', /name and password/],
    [
      'KEY={secret:other} npx notes',
      /^Error: Runs names a key kept in Secrets: write the key itself, and Ambrovex keeps it in Secrets for this server\.$/,
    ],
    // However it is quoted: a line that somebody is told to paste could ask for another server's key.
    [`https://a.test/mcp?key={sec''ret:notes}`, /names a key kept in Secrets/],
    [`npx notes --note {"secret":notes}`, /names a key kept in Secrets/],
  ] as const) {
    assert.throws(() => readRuns(line), words, line);
  }
  assert.deepEqual(readRuns(String.raw`C:\tools\notes.exe "a \"b\"" c\ d`), {
    ...{ command: String.raw`C:\tools\notes.exe`, args: ['a "b"', 'c d'], env: {} },
  });
});
