/*
 * Writes real files and other entries into a test folder and checks how they are classified. The
 * first test is about content, which decides over the file's ending; the second is about entries
 * that aren't regular files, and compares the answer for a picked path with the one for a dropped
 * path.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { testFolder } from '../../../test/standins/testCore.ts';
import { ATTACHMENT_MAX_BYTES, chosenFileSchema } from '../../shared/records/attachment.ts';
import { importChosenFile, inspectPath } from './chosenFiles.ts';

test('a file is what its content says, and only a picture or a text is read whole', async (t) => {
  const folder = testFolder(t);
  const png = Buffer.from('89504e470d0a1a0a01', 'hex');
  const base64 = (bytes: Buffer | string) => Buffer.from(bytes).toString('base64');
  // Each entry pairs a file's content with the fields its answer must have. The limit is
  // inclusive: `full.txt` has exactly the most bytes and is read, one byte more is too big.
  // `paper.pdf` fails as text at its byte ff. `cut.txt` holds half of a two-byte character, which
  // is noticed only when the decoder is closed after the last block.
  const files: Readonly<Record<string, readonly [content: Buffer | string, chosen: object]>> = {
    'words.png': ['ünïcode\r\n', { kind: 'text', data: base64('ünïcode\r\n') }],
    'picture.txt': [png, { kind: 'image', mimeType: 'image/png', data: base64(png) }],
    'empty.md': ['', { kind: 'text', data: '' }],
    'paper.pdf': [
      Buffer.from('2550444600ff', 'hex'),
      { kind: 'unsupported', path: join(folder, 'paper.pdf') },
    ],
    'cut.txt': [Buffer.from('é').subarray(0, 1), { kind: 'unsupported', path: join(folder, 'cut.txt') }],
    'full.txt': ['a'.repeat(ATTACHMENT_MAX_BYTES), { kind: 'text' }],
    'more.txt': ['a'.repeat(ATTACHMENT_MAX_BYTES + 1), { kind: 'too-big', image: false }],
    'large.png': [Buffer.concat([png, Buffer.alloc(ATTACHMENT_MAX_BYTES)]), { kind: 'too-big', image: true }],
    [`${'n'.repeat(130)}.txt`]: ['x', { kind: 'text', name: 'n'.repeat(120) }],
    'there.lnk': [Buffer.from('4c00000001140200000000004600', 'hex'), { kind: 'shortcut' }],
  };
  for (const [name, [content, expected]] of Object.entries(files)) {
    writeFileSync(join(folder, name), content);
    const chosen = chosenFileSchema.parse(await importChosenFile(join(folder, name)));
    // Laying the expected fields over the answer must change nothing, so fields that an entry
    // leaves out, such as the data of `full.txt`, aren't checked.
    assert.deepEqual({ ...chosen, ...expected }, chosen, name.slice(0, 20));
  }
});

test('what is no file of its own is named as what it is', async (t) => {
  const folder = testFolder(t);
  const at = (name: string) => join(folder, name);
  writeFileSync(at('file'), 'x');
  mkdirSync(at('folder'));
  symlinkSync(at('file'), at('link'));
  // Nobody writes to this pipe, so a plain blocking open for reading would hang. It is sorted out
  // by its stats, before anything opens it.
  execFileSync('mkfifo', [at('pipe')]);
  // Each row holds the name, the kind when picked and the answer when dropped. For `missing` the
  // stats call fails, and both functions turn that failure into an answer.
  const cases = [
    ['file', 'text', { kind: 'regular', path: at('file') }],
    ['folder', 'folder', { kind: 'folder', path: at('folder') }],
    ['link', 'shortcut', { kind: 'shortcut' }],
    ['pipe', 'unreadable', { kind: 'other' }],
    ['missing', 'unreadable', { kind: 'other' }],
  ] as const;
  for (const [name, chosen, place] of cases) {
    assert.equal((await importChosenFile(at(name))).kind, chosen, name);
    assert.deepEqual(await inspectPath(at(name)), place, name);
  }
});
