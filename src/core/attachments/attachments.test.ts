/*
 * Follows two pictures through keeping and loading, then spoils the copies one way after another.
 * A swapped copy, a deleted one and a path that leads out of the folder must each be refused, as
 * must a message in which one attachment is no picture.
 */
import assert from 'node:assert/strict';
import { copyFileSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { testFolder } from '../../../test/standins/testCore.ts';
import { AttachmentUnavailableError, initAttachmentsDir } from './attachments.ts';

/**
 * The PNG signature with a differing end: enough to be recognised as a picture, and a different
 * digest for each ending.
 */
const png = (ending: string) => Buffer.from(`89504e470d0a1a0a${ending}`, 'hex').toString('base64');

test("a message's pictures are read back only as they were sent", async (t) => {
  const folder = join(testFolder(t), 'attachments');
  const attachments = initAttachmentsDir(folder);
  // The first claims to be a JPEG but comes back as PNG, because the type is read from the bytes.
  // The second has no name and is called by its position, index 1 + 1 = "2".
  const images = [
    { name: 'shot.png', mimeType: 'image/jpeg', data: png('01') },
    { mimeType: 'image/png', data: png('02') },
  ];
  const refs = await attachments.keepImages(images);
  const [first, second] = refs;
  assert(first && second);
  assert.deepEqual(await attachments.loadImages(refs), [
    { name: 'shot.png', mimeType: 'image/png', data: png('01') },
    { name: '2', mimeType: 'image/png', data: png('02') },
  ]);

  const refusal = {
    name: 'AttachmentUnavailableError',
    message: /^The picture "shot\.png" is not available/,
  };
  // The copy is still a valid PNG, so only its digest gives the swap away.
  copyFileSync(attachments.attachmentPath(second), attachments.attachmentPath(first));
  await assert.rejects(attachments.loadImages([first]), refusal);
  rmSync(attachments.attachmentPath(first));
  await assert.rejects(attachments.loadImages(refs), refusal);
  assert.throws(
    () => attachments.attachmentPath({ ...first, file: '../../secret' }),
    AttachmentUnavailableError,
  );

  const text = { name: 'notes.png', mimeType: 'image/png', data: Buffer.from('words').toString('base64') };
  await assert.rejects(attachments.keepImages([...images, text]), /"notes\.png" is not available/);
  // Two copies were kept and one was deleted, which leaves 1. The refused message adds none, since
  // all its pictures are checked before the first is written.
  assert.equal(readdirSync(folder).length, 1, 'nothing of a refused message is kept');
});
