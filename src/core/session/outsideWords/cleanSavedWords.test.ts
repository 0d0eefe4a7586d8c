/*
 * Cleans real files in temporary folders and compares the bytes that are left. The first test
 * makes each case twice with one function, with the fenced words and with the note that replaces
 * them, so all around them must agree. The second makes the cleaning fail at the client's file and
 * looks whether the copy was left alone.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { fencedAnswer } from '../../../shared/outsideWords.ts';
import { cleanConversation } from './cleanConversation.ts';
import { cleanSavedWords } from './cleanSavedWords.ts';
import { REMOVED_WORDS_NOTE } from './scrub.ts';

const WORDS = fencedAnswer('google-data', '0123456789abcdef', 0, 'old "words"\n');
const CUT = WORDS.slice(0, WORDS.indexOf('words'));
const DUE = { since: 0, rules: [{ rule: { labels: ['google-data'], keptDays: 0 }, at: 1 }], files: [] };
const result = (content: string, more = '') =>
  `{"message":{"role":"user","content":[{"type":"tool_result","tool_use_id":"t","content":${JSON.stringify(content)}}]}${more}}`;

test('what stands around the words keeps its bytes, whatever file it is', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'cleaned-'));
  t.after(() => rmSync(folder, { recursive: true }));
  // Each é takes two bytes in UTF-8, so this is 1,400,000 bytes: longer than one read of
  // 1,000,000, and the line has to be put together from several.
  const long = 'é'.repeat(700_000);
  const cases: Readonly<Record<string, (words: string, cut: string) => string>> = {
    // An older program wrote it, in one byte for each character.
    'prices.csv': (words) => `caf\xe9;7\n${words}\n\xe9nd`,
    'data.json': (words, cut) =>
      `{\n  "id": 12345678901234567890,\n  "cut": ${JSON.stringify(cut)},\n  "whole": ${JSON.stringify(`a\\"${words}`)},\n  "after": 1.0\n}\n`,
    // A crash cut a character in two.
    'torn.jsonl': (words) =>
      `${result('before')}\n{"torn":"\xc3\n${result(words)}\n{"odd": "\\u4e2d\xff", "a":${JSON.stringify(words)}}\n`,
    'list.jsonl': (_, cut) => `[1.0, ${JSON.stringify(cut)}]\n`,
    'long.jsonl': (words) => `${long}\n${result(words)}\n${long}\n${long}${long}\n${result('end')}`,
  };
  const bytesOf = (name: string, text: string) =>
    Buffer.from(text, name === 'long.jsonl' ? 'utf8' : 'latin1');
  for (const [name, make] of Object.entries(cases)) {
    writeFileSync(join(folder, name), bytesOf(name, make(WORDS, CUT)));
  }
  assert.equal(await cleanSavedWords([folder], DUE), true);
  for (const [name, make] of Object.entries(cases)) {
    const left = bytesOf(name, make(REMOVED_WORDS_NOTE, REMOVED_WORDS_NOTE));
    assert.equal(
      readFileSync(join(folder, name), 'latin1'),
      left.toString('latin1').replace('{"odd": "', '{"odd":"').replace(', "a"', ',"a"'),
      name,
    );
  }
  // No temporary file may stay beside the cleaned ones.
  assert.equal(readdirSync(folder).length, Object.keys(cases).length);
  assert.equal(await cleanSavedWords([folder], DUE), false);
});

test("a copy stays as it is where the client's own file can't be cleaned, so that both go on alike", async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'copied-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const conversations = join(folder, 'sessions');
  mkdirSync(conversations);
  const copy = join(conversations, 's.jsonl');
  // No name is left for what would take its place.
  const own = join(folder, `${'s'.repeat(240)}.jsonl`);
  for (const path of [copy, own]) writeFileSync(path, `${result(WORDS)}\n`);
  const client = { keptOf: async () => [own] };
  // The name has 246 characters and its temporary one 41 more, past the 255 that common file
  // systems allow, so opening that fails. This is no StillWrittenError, so it rejects instead of
  // answering 'waiting'.
  await assert.rejects(cleanConversation({ conversations, folders: [conversations] }, DUE, client));
  assert.equal(readFileSync(copy, 'utf8'), readFileSync(own, 'utf8'));
});
