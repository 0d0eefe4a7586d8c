/*
 * Builds a throwaway working copy on disk, passes card bodies through the verifier, and checks
 * both the rewritten body and the directory of kept copies. The helper makes the files once per
 * call and returns closures bound to them, so tests share nothing but constant bytes. Refusals are
 * checked together with an empty directory, because nothing may be copied when one file fails. The
 * last test covers the writing of a kept file by itself.
 */
import assert from 'node:assert/strict';
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { JPEG, MP4, WEBP } from '../../../test/standins/smallMedia.ts';
import { keepContentFile } from '../common/keepContentFile.ts';
import type { MediaProbe } from '../media/mediaProbe.ts';
import { verifyCardImages } from './cardPictures.ts';

const PNG = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);
const GIF = Buffer.from('R0lGODlhAQABAIAAAAAAAP///ywAAAAAAQABAAACAUwAOw==', 'base64');

/** A working copy with pictures and a recording in it, and files beside it that are nobody's to show. */
function workingCopy(
  t: TestContext,
  probe: MediaProbe = async () => ({ width: 64, height: 36, durationMs: 2_300 }),
) {
  // The working copy and the kept directory are siblings under one temporary home, so a test can
  // delete the first and still read the second. Removing home afterwards clears both.
  const home = mkdtempSync(join(tmpdir(), 'card-pictures-'));
  t.after(() => rmSync(home, { recursive: true }));
  const [cwd, picturesDir] = [join(home, 'copy'), join(home, 'kept')];
  mkdirSync(join(cwd, 'shots'), { recursive: true });
  // At 48 × 27, wide.png has the same shape as the 64 × 36 recording (48 × 36 and 64 × 27 are both
  // 1728), so it can be its poster.
  const files = { 'a.png': PNG, 'b.jpg': JPEG, 'c.webp': WEBP, 'wide.png': png(48, 27), 'demo.mp4': MP4 };
  // Each of these is refused for a reason of its own. The first 40 bytes of cut.png still hold a
  // whole header, so reading the size alone would not expose it.
  const others = {
    'tall.png': png(40, 40),
    'fake.png': 'a text',
    'cut.png': PNG.subarray(0, 40),
    'anim.gif': GIF,
  };
  for (const [name, bytes] of Object.entries({ ...files, ...others }))
    writeFileSync(join(cwd, 'shots', name), bytes);
  // The links are inside the working copy but their targets are not, so a check of the written
  // path alone would let them through.
  for (const name of ['outside.png', 'outside.mp4']) {
    writeFileSync(join(home, name), name.endsWith('png') ? PNG : MP4);
    symlinkSync(join(home, name), join(cwd, 'shots', name));
  }
  const verify = (body: string) =>
    verifyCardImages(body, { taskId: 't1', workingCopy: () => cwd, picturesDir, probe });
  // Nothing here creates the kept directory, and reading a missing one throws, so its absence
  // counts as no copies.
  const kept = () => (readdirSync(home).includes('kept') ? readdirSync(picturesDir) : []);
  return { cwd, home, picturesDir, verify, kept };
}

/**
 * A PNG header holds its width at byte 16 and its height at byte 20, both big-endian. The header's
 * checksum is not recomputed, so these files suit only a reader that does not verify it.
 */
function png(width: number, height: number): Buffer {
  const sized = Buffer.from(PNG);
  sized.writeUInt32BE(width, 16);
  sized.writeUInt32BE(height, 20);
  return sized;
}

const image = (path: string, alt = 'x') => `<img src="shots/${path}" alt="${alt}">`;
/**
 * The name parameter lets a test write the demo attribute in the other spelling that the app
 * accepts.
 */
const demo = (poster: string, path = 'shots/demo.mp4', name = 'data-amx-demo') =>
  `<figure ${name}="${path}">${image(poster)}<figcaption>It opens.</figcaption></figure>`;

test("a card's body names the app's own copies, which stay when the working copy is gone", async (t) => {
  const { cwd, picturesDir, verify, kept } = workingCopy(t);
  // The accented letter and the CRLF stand before the images, so edits placed by wrong offsets
  // would tear the markup. The two data: images must neither be listed nor refused.
  const body = `<p>Café</p>\r\n<figure class="wide zw-pictures">${image('a.png')}${image('b.jpg', 'after')}</figure>
    ${image('c.webp')}<details>${demo('wide.png', undefined, 'data-zw-demo')}</details><img alt=i src='data:image/png;base64,AA'>
    <svg><image href='data:image/png;base64,AA'/></svg>`;
  const shown = await verify(body);
  // Deleted before anything is compared, so whatever is read from here on can come only from the
  // kept copies.
  rmSync(cwd, { recursive: true });
  assert.doesNotMatch(shown.body, /shots/);
  // The first two pictures share group 0 through their figure. The poster gets a group of its own,
  // because a demo's figure does not gather pictures.
  assert.deepEqual(
    shown.pictures.map(({ alt, width, height, group, demo: recording }) => [
      alt,
      width,
      height,
      group,
      recording?.kind,
    ]),
    [
      ['x', 1, 1, 0, undefined],
      ['after', 8, 5, 0, undefined],
      ['x', 8, 5, 1, undefined],
      ['x', 48, 27, 2, 'mp4'],
    ],
  );
  // The recording's address stands in two attributes, so the names are reduced to a set before
  // they are compared with the directory.
  const named = [...shown.body.matchAll(/app-frame:\/\/(?:images|media)\/(t1-[0-9a-f]{32}\.\w+)/g)].map(
    ([, name]) => name,
  );
  assert.deepEqual([...new Set(named)].sort(), kept().sort());
  const copy = shown.pictures[1]?.id ?? '';
  assert.deepEqual(readFileSync(join(picturesDir, `${copy}.jpg`)), JPEG);
  assert.match(shown.body, /data-zw-demo-duration="2300"/);
  assert.match(shown.body, /data-amx-demo="(app-frame:[^"]+)".* data-zw-demo="\1"/);
  // Width and height are inserted at the same offset, and the later insertion lands in front,
  // which puts height first. The second alternative accepts either order.
  assert.match(shown.body, /<img height="27" width="48" src=|<img (?=[^>]*width="48")(?=[^>]*height="27")/);

  // A revision may say again what the card shows already.
  const again = await verify(shown.body.replace('Café', 'Tea'));
  // With the working copy gone, this works only if the app's own addresses are resolved from the
  // kept files. The count stays at five: four pictures and one recording.
  assert.deepEqual(again.pictures, shown.pictures);
  assert.equal(kept().length, 5);
});

test('one file that can not be shown refuses the card, and nothing is copied', async (t) => {
  const { home, verify, kept } = workingCopy(t);
  // A path that leads outside and finds nothing is reported as not found, while one that leads to
  // a real file outside must stay inside. The last address has the app's form but belongs to task
  // t2, so for t1 it counts as an ordinary path.
  const refused: readonly (readonly [body: string, words: string])[] = [
    ['<img src="shots/a.png">', 'needs alt text'],
    [image('a.png', ' '), 'needs alt text'],
    [`<img alt="x" src="${home}/outside.png">`, 'must be relative'],
    ['<img alt="x" src="https://example.com/a.png">', 'must be relative'],
    ['<img alt="x" src="../outside.png">', 'stay inside'],
    ['<img alt="x" src="../../nowhere.png">', 'file not found'],
    [image('outside.png'), 'stay inside'],
    [image('missing.png'), 'file not found: shots/missing.png'],
    ['<img alt="x" src="shots">', 'file not found: shots'],
    [image('fake.png'), 'structurally valid PNG, JPEG or WebP'],
    [image('cut.png'), 'structurally valid PNG, JPEG or WebP'],
    [image('anim.gif'), 'shots/anim.gif is a GIF; a GIF moves, so it is a demo'],
    [demo('wide.png', 'shots/outside.mp4'), 'stay inside'],
    [demo('wide.png', `${home}/outside.mp4`), 'must be relative'],
    [demo('wide.png', '../outside.mp4'), 'stay inside'],
    [demo('wide.png', 'shots/a.png'), 'shots/a.png is'],
    [demo('tall.png'), 'its poster is 40 × 40, which is not the shape of shots/demo.mp4 (64 × 36)'],
    ['<figure data-amx-demo="shots/demo.mp4"></figure>', 'has no poster'],
    [`<figure data-amx-demo="shots/demo.mp4">${demo('wide.png')}</figure>`, 'one demo stands within another'],
    [`<div data-amx-demo="shots/demo.mp4">${image('wide.png')}</div>`, "can't show a file in <div>"],
    ['<video src="shots/demo.mp4"></video>', "can't show a file in <video>"],
    ['<svg><image href="shots/a.png"/></svg>', "can't show a file in <image>"],
    ['<img alt="x">', 'names no file'],
    [`<img alt="x" src="app-frame://images/t2-${'0'.repeat(32)}.png">`, 'must be relative'],
  ];
  // A good picture stands before each bad one, so a verifier that copied as it went would leave a
  // file behind and fail the final check.
  for (const [body, words] of refused) {
    await assert.rejects(
      verify(image('a.png') + body),
      ({ message }: Error) => message.includes(words),
      body,
    );
  }
  assert.deepEqual(kept(), []);
});

test('a recording is shown only where a player finds what the file states', async (t) => {
  // The first probe agrees on the size but reports 900 ms where the file states 2300, so length
  // alone is enough to refuse.
  const found: readonly (readonly [probe: MediaProbe, words: RegExp])[] = [
    [async () => ({ width: 64, height: 36, durationMs: 900 }), /plays as 64 × 36 for 900 ms/],
    [() => Promise.reject(new Error('no decoder')), /can't be played/],
  ];
  t.mock.method(console, 'error', () => {});
  for (const [probe, words] of found) {
    await assert.rejects(workingCopy(t, probe).verify(demo('wide.png')), words);
  }
  const { cwd, picturesDir } = workingCopy(t);
  // Called directly, because the helper's verify always passes a probe and this case needs none.
  await assert.rejects(
    verifyCardImages(demo('wide.png'), { taskId: 't1', workingCopy: () => cwd, picturesDir }),
    /nothing that plays recordings/,
  );
});

test('a kept file is written once, and mended whole', async (t) => {
  const { home } = workingCopy(t);
  const path = join(home, 'faces', 'a.woff2');
  await keepContentFile(path, PNG);
  // Zeroing bytes in a copy of the buffer keeps the length, so a comparison of sizes would miss
  // the damage. The directory must then hold just the one name, with no temporary file left over.
  const damaged = Buffer.from(PNG).fill(0, 9, 12);
  writeFileSync(path, damaged);
  await keepContentFile(path, PNG);
  assert.deepEqual([readFileSync(path), readdirSync(join(home, 'faces'))], [PNG, ['a.woff2']]);
});
