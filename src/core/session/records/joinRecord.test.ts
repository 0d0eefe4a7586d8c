/*
 * Writes small records to a temporary folder, joins them with joinRecord and reads the result back
 * line by line. Entries are named by single letters, so a shared beginning such as 'ab' stands for
 * the turns from before two copies parted. The tests look at which lines are appended, in what
 * order, and how the appended ones name each other.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { joinRecord } from './joinRecord.ts';

const folder = mkdtempSync(join(tmpdir(), 'join-record-'));
after(() => rmSync(folder, { recursive: true, force: true }));

const header = { type: 'session', version: 3, id: 'c1', timestamp: '2030-01-01T00:00:00.000Z' };

/** A chain of entries named by single letters, each with what it adds. */
function chain(names: string, extra: Readonly<Record<string, object>> = {}) {
  return [...names].map((id, index) => ({
    type: 'message',
    id,
    parentId: names[index - 1] ?? null,
    ...extra[id],
  }));
}

/**
 * The end replaces the closing line break, which lets a test leave a torn last line behind.
 */
function record(name: string, entries: readonly object[], end = '\n'): string {
  const path = join(folder, name);
  writeFileSync(path, [header, ...entries].map((entry) => JSON.stringify(entry)).join('\n') + end);
  return path;
}

function linesOf(path: string): { id?: string; parentId?: string | null; targetId?: string }[] {
  return readFileSync(path, 'utf8')
    .split('\n')
    .flatMap((line) => {
      try {
        return [JSON.parse(line)];
      } catch {
        // Drops torn lines and the empty piece after the last line break, but keeps the header.
        return [];
      }
    });
}

test("the other copy's turns follow as they are, once", () => {
  const own = record('own', chain('ab'));
  const before = readFileSync(own, 'utf8');
  const other = record('other', chain('abcd'), '\n{"type":"message","id":"e","par');
  assert.equal(joinRecord(own, other), 'continued');
  const joined = readFileSync(own, 'utf8');
  assert(joined.startsWith(before));
  assert.deepEqual(linesOf(own), [header, ...chain('abcd')]);
  // Joining again finds d as the last shared entry, so nothing is left to add and the file must
  // stay the same to the byte.
  assert.equal(joinRecord(own, other), 'continued');
  assert.equal(readFileSync(own, 'utf8'), joined);
});

test('turns of both copies stay, with the own ones again behind the others', () => {
  // The copies part at b: c is appended as it is, then x and y once more under new ids, which
  // makes the answer 'rejoined'.
  const own = record('parted', chain('abxy', { y: { type: 'context_edit', targetId: 'x' } }));
  assert.equal(joinRecord(own, record('parted-other', chain('abc'))), 'rejoined');
  const [again, edit] = linesOf(own).slice(-2);
  assert.deepEqual(
    linesOf(own).map((line) => line.id),
    ['c1', 'a', 'b', 'x', 'y', 'c', again?.id, edit?.id],
  );
  assert.equal(again?.parentId, 'c');
  assert.equal(edit?.parentId, again?.id);
  assert.equal(edit?.targetId, again?.id, 'a copy names the copy, not the entry that lies off its path');
  assert(!['a', 'b', 'c', 'x', 'y'].includes(String(again?.id)));
});

test('copies that share no entry part at the header', () => {
  const own = record('strangers', chain('xy'));
  assert.equal(joinRecord(own, record('strangers-other', chain('ab'))), 'rejoined');
  // After the header, x and y come a and b, at places 3 and 4, followed by the copies of x and y.
  assert.deepEqual(
    linesOf(own).slice(3, 5),
    chain('ab'),
    'the first entry of the other copy still names none before it',
  );
});

test('an entry appended behind a torn last line is not lost with it', () => {
  // The torn c does not count as an own entry, so c is taken from the other copy. Without a line
  // break put before it, it would be glued to the torn text and neither could be parsed.
  const own = record('torn', chain('ab'), '\n{"type":"message","id":"c","mess');
  assert.equal(joinRecord(own, record('torn-other', chain('abc'))), 'continued');
  assert.deepEqual(linesOf(own), [header, ...chain('abc')]);
});
