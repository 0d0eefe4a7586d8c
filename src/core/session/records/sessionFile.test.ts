/*
 * Checks how session files are recognised, read and listed, using short files in a temporary
 * folder. Two first lines serve as samples, one for each dialect, and the tests build their files
 * around them. What counts is the content: a file's name must not decide its dialect, and a line
 * that cannot be parsed must not become an entry.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import {
  CLIENT_INTERRUPT_NOTICE,
  CLIENT_NOTICE,
  readSession,
  sessionDialect,
  sessionFilesIn,
  sidecarPathOf,
} from './sessionFile.ts';

const folder = mkdtempSync(join(tmpdir(), 'session-files-'));
after(() => rmSync(folder, { recursive: true, force: true }));

const header = JSON.stringify({ type: 'session', version: 3, id: 's1' });
/**
 * This dialect carries the session's id as sessionId, where the header above has it as id.
 */
const queued = JSON.stringify({ type: 'queue-operation', sessionId: 'c1' });

function file(name: string, text: string): string {
  const path = join(folder, name);
  writeFileSync(path, text);
  return path;
}

test('a first line tells who wrote the file, and a line of no session tells nothing', () => {
  assert.equal(sessionDialect(header), 'pi');
  assert.equal(sessionDialect(queued), 'claude');
  // Neither other JSON nor a header cut off after 12 characters may pass for a session, and none
  // of these lines may make the call throw.
  for (const line of ['{"kind":"contract","at":1}', header.slice(0, 12), '', '[1]', '"type"']) {
    assert.equal(sessionDialect(line), null, line);
  }
});

test('a file is read by its content, whatever its name, and a torn line is no entry', async () => {
  // The name used below hints at claude while the header is of pi, so a reader that went by the
  // name would fail. The torn third line stays in the text but is missing from the entries.
  const text = `${header}\n{"type":"message","id":"m1","message":{"role":"user","content":"hi"}}\n{"type":"mess`;
  const session = await readSession(file('0b1d0f6e-claude-like.jsonl', text));
  assert.deepEqual([session?.dialect, session?.sessionId, session?.text], ['pi', 's1', text]);
  assert.deepEqual(
    session?.entries.map(({ type }) => type),
    ['session', 'message'],
  );
  assert.equal(await readSession(file('stamps.served.jsonl', '{"kind":"contract"}\n')), undefined);
});

test("the app's tools read by their own names in either dialect", async () => {
  const names = ['mcp__ambrovex__crew_status', 'mcp__steerwright__crew_status', 'Bash'];
  // The id keeps the full name, while the pattern below picks out only the name fields.
  const blocks = names.map((name) => ({ type: 'tool_use', id: name, name, input: {} }));
  const entry = JSON.stringify({ type: 'assistant', message: { content: blocks } });
  const session = await readSession(file('tools.jsonl', `${queued}\n${entry}\n`));
  assert.deepEqual([session?.dialect, session?.sessionId], ['claude', 'c1']);
  // The queue line is entry 0, so the assistant's message is found in entry 1.
  const read = JSON.stringify(session?.entries[1]?.message);
  assert.deepEqual(read.match(/"name":"\w+"/g), [
    '"name":"crew_status"',
    '"name":"crew_status"',
    '"name":"Bash"',
  ]);
});

test('a folder lists its sessions without the stamps beside them', async () => {
  const own = mkdtempSync(join(folder, 'own-'));
  const session = join(own, 'b.jsonl');
  // The sidecar and the text file must be left out, and the sessions come back in order of name
  // although b is written first.
  for (const path of [session, join(own, 'a.jsonl'), sidecarPathOf(session), join(own, 'notes.txt')]) {
    writeFileSync(path, '');
  }
  assert.deepEqual(await sessionFilesIn(own), [join(own, 'a.jsonl'), session]);
  // A folder that does not exist gives an empty list instead of an error.
  assert.deepEqual(await sessionFilesIn(join(own, 'missing')), []);
});

test("the client's own lines are told from what a person wrote", () => {
  const notices = [
    CLIENT_INTERRUPT_NOTICE,
    '[Request interrupted by user for tool use]',
    '<command-name>/model</command-name>',
  ];
  for (const words of notices) assert.match(words, CLIENT_NOTICE);
  // A person may quote a notice in the middle of a sentence, or use similar words in another tag,
  // without the text being taken for the client's.
  for (const words of ['Why was the [Request interrupted by user]?', '<b>command-name</b>']) {
    assert.doesNotMatch(words, CLIENT_NOTICE);
  }
});
