/*
 * Checks, on real files in a test folder, that what is sent with a message survives on disk. One
 * test folds pasted texts into the words and compares the written files with the input; the other
 * keeps a picture, loads it, then spoils its copy and deletes it.
 */
import assert from 'node:assert/strict';
import { readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { test } from 'node:test';
import { testFolder } from '../../test/standins/testCore.ts';
import { createMessageFiles, type MessageFile } from './messageFiles.ts';
import { AttachmentUnavailableError, createMessagePictures } from './messagePictures.ts';

test('pasted files are folded into the words in order, and kept byte for byte', (t) => {
  const { withPastedFiles } = createMessageFiles(testFolder(t));
  const written: MessageFile[] = [];
  const files = [{ name: 'log.txt', text: 'one\r\ntwo\r\n' }, { text: 'é'.repeat(10_000) }];
  const [words, first, second] = withPastedFiles('see', files, written).split('\n\n');
  assert.equal(words, 'see');
  // The preview loses the `\r\n` at its end but keeps the inner one, while the file checked below
  // keeps both.
  assert.match(first ?? '', /^\[attached file: log\.txt\]\none\r\ntwo\n\[full text: .+\.txt\]$/);
  assert.ok((second ?? '').length < 1_000);
  assert.deepEqual(
    written.map(({ path }) => readFileSync(path, 'utf8')),
    files.map(({ text }) => text),
  );
  // The mask picks the group and other bits: 0o600 passes, 0o644 leaves 0o044 and fails.
  assert.ok(written.every(({ path }) => (statSync(path).mode & 0o077) === 0));
});

test('a picture reads back as it was sent, or its message says which one is not available', (t) => {
  const { keepImages, loadImages, attachmentPath } = createMessagePictures(testFolder(t));
  const images = [
    { name: 'shot.png', mimeType: 'image/png', data: Buffer.from('pixels').toString('base64') },
  ];
  const refs = keepImages(images);
  assert.deepEqual(loadImages(refs), images);
  const [ref] = refs;
  assert.ok(ref);
  const refused = {
    name: AttachmentUnavailableError.name,
    message: /^The picture "shot\.png" is not available/,
  };
  // The copy is still readable here, so its changed digest is what makes loading throw.
  writeFileSync(attachmentPath(ref), 'other pixels');
  assert.throws(() => loadImages(refs), refused);
  rmSync(attachmentPath(ref));
  assert.throws(() => loadImages(refs), refused);
});
