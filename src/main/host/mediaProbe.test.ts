/*
 * Plays a whole video, a GIF and a video cut short in an installed browser, and compares the size
 * and length that come back.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MP4 } from '../../../test/standins/smallMedia.ts';
import { browserProbe } from './mediaProbe.ts';

/** Two frames of half a second, 2 × 3. */
const GIF = Buffer.from(
  'R0lGODlhAgADAPAAAP8AAAAAACH5BAAyAAAAIf8LTkVUU0NBUEUyLjADAQAAACwAAAAAAgADAAACAoRfACH5BAAyAAAALAAAAAACAAMAgAAA/wAAAAIChF8AOw==',
  'base64',
);

test('a recording is known by what a player shows of it', async () => {
  const probe = browserProbe(process.env, process.platform) ?? assert.fail('no browser');
  const play = (bytes: Buffer, contentType: string) => probe({ bytes, contentType });
  assert.deepEqual(await play(MP4, 'video/mp4'), { width: 64, height: 36, durationMs: 2_000 });
  assert.deepEqual(await play(GIF, 'image/gif'), { width: 2, height: 3, durationMs: 1_000 });
  // The first 200 bytes alone can't be played; the failure comes out as an error that has some
  // text in it.
  await assert.rejects(play(MP4.subarray(0, 200), 'video/mp4'), /\w/);
  assert.equal(browserProbe({ PATH: '', AMBROVEX_BROWSER: '/nowhere' }, 'linux'), undefined);
});
