/*
 * Checks figures that a page measures of the music: loudness and peak for each style at each crew
 * level, and the connections that notes leave behind. Both tests share one page, opened once as
 * the module loads and closed after the last test.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { z } from 'zod';
import { PageStage } from '../../../../test/standins/page.ts';
import { fieldNames } from '../../../shared/common/fieldNames.ts';
import { AMBIENT_STYLES } from '../../../shared/looks/ambientStyles.ts';

const MOST_APART_DB = 2;
const TEN_MINUTES_S = 600;

const stage = new PageStage();
const opened = stage.open('music-gallery');
after(() => stage.close());

test('all music is equally loud at each crew level, and none of it is cut off', async () => {
  const { person } = await opened;
  const measured = z.array(z.object({ loudness: z.number(), peak: z.number() }));
  const styles: (readonly number[])[] = [];
  for (const id of fieldNames(AMBIENT_STYLES)) {
    const levels = measured.parse(
      await person.read(`musicMeasures.levels('${id}', { seconds: 30, sampleRate: 8000, seed: 2 })`),
    );
    for (const { peak } of levels) assert.ok(peak < 0.95, `${id} reaches ${peak}`);
    styles.push(levels.map(({ loudness }) => loudness));
  }
  for (const level of [0, 1, 2]) {
    // A missing level becomes NaN, which carries through to `apart`. As `NaN <= 2` is false, the
    // test then fails instead of passing over the gap.
    const loudness = styles.map((levels) => levels[level] ?? Number.NaN);
    const apart = Math.max(...loudness) - Math.min(...loudness);
    assert.ok(apart <= MOST_APART_DB, `level ${level}: ${loudness.map((one) => one.toFixed(1)).join(' ')}`);
  }
});

test('ten minutes of notes leaves nothing connected', async () => {
  const { person } = await opened;
  const counted = z.object({ most: z.number(), made: z.number(), left: z.number() });
  const { most, made, left } = counted.parse(
    await person.read(`musicMeasures.connections('cold-sleep', ${TEN_MINUTES_S}, 3000)`),
  );
  // Notes must be let go along the way, not just at the end: with 30 connections at most at once,
  // more than 600 must have been made.
  assert.ok(made > 20 * most, `${most} of ${made} connections at once`);
  assert.equal(left, 0);
});
