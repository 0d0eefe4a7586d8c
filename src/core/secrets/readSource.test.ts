/*
 * Checks how named values are read out of a tool's output, how a label becomes a reference, and
 * how an argv is written as one line.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { commandLine } from './commandLine.ts';
import { newReference } from './newReference.ts';
import { JSON_DEPTH_MAX, readSource } from './readSource.ts';

/**
 * Flattens the map for comparing: a value becomes its string, a refused one its reason, and a
 * refused source stays undefined.
 */
const read = (text: string, ...how: [Parameters<typeof readSource>[1], string[]?]) => {
  const found = readSource(Buffer.from(text), ...how);
  return (
    found &&
    Object.fromEntries([...found].map(([name, one]) => [name, 'value' in one ? one.value : { ...one }]))
  );
};

test('a JSON source gives the exact fields of one object, or nothing at all', () => {
  // An empty object means the field wasn't found at the top level; undefined means the whole text
  // was refused. In the last case the outer object is level 1, so 64 arrays inside it reach 65.
  const cases: [string, unknown][] = [
    [String.raw`{"k\u0065y":"a\nb\ud83d\ude00","other":[1]}`, { key: 'a\nb😀' }],
    ['{"key":10}', { key: { cannot: 'not-text' } }],
    [String.raw`{"key":"\u0000"}`, { key: { cannot: 'not-text' } }],
    ['{"key":""}', { key: { cannot: 'empty' } }],
    ['{"in":{"key":"no"}}', {}],
    ['["key"]', undefined],
    ['{"key":"a"} more', undefined],
    ['{"a":[1,],"key":"a"}', undefined],
    [String.raw`{"key":"a","k\u0065y":"b"}`, undefined],
    [`{"key":"a","deep":${'['.repeat(JSON_DEPTH_MAX)}${']'.repeat(JSON_DEPTH_MAX)}}`, undefined],
  ];
  for (const [text, found] of cases) assert.deepEqual(read(text, 'json', ['key']), found, text);
});

test('lines, NUL-ended entries and a whole output are read as their tools write them', () => {
  // A # opens a comment only after a blank, and only the first = splits, so E keeps f=g.
  const env = 'A=1\n# B=2\nC="one\\ntwo\nthree" # end\nD=\'$x\'\r\nE = f=g # no\n';
  assert.deepEqual(read(env, 'lines'), { A: '1', C: 'one\ntwo\nthree', D: '$x', E: 'f=g' });
  // Only NUL ends an entry, so A keeps its line break; B is dropped as not asked for.
  assert.deepEqual(read('A=1\n2\0B=3\0', 'env0', ['A']), { A: '1\n2' });
  assert.deepEqual(read('s3cret\n', 'value', ['key']), { key: 's3cret' });
});

test('a reference comes from the label, and none comes twice', () => {
  const cases: [string, string[], string][] = [
    ['Website deployment', [], 'website-deployment'],
    ['Website deployment', ['website-deployment', 'website-deployment-2'], 'website-deployment-3'],
    ['…!', [], 'secret'],
    ['Clé d’été', [], 'cle-d-ete'],
    ['a'.repeat(100), [], 'a'.repeat(56)],
  ];
  for (const [label, taken, reference] of cases) assert.equal(newReference(label, new Set(taken)), reference);
});

test('a command reads as a shell would take it', () => {
  const argv = ['/usr/bin/tool', '', "it's", '/code/a/b.txt', '/code/ab', '--x=1'];
  // Only paths below the given folder are shortened: /code/ab merely begins with the same letters.
  // Without its quotes the empty argument would vanish.
  assert.equal(commandLine(argv, '/code/a'), String.raw`/usr/bin/tool '' 'it'\''s' b.txt /code/ab --x=1`);
});
