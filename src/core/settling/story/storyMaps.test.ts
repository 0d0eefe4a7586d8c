/*
 * Stages a story with one picture and one map, then renders its merge card body before and after
 * the staged files are discarded. The story object stays the same, so only what lies in the media
 * folder decides between map and picture. A map that names no place and a path that leads out of
 * the folder are both refused at staging.
 */
import assert from 'node:assert/strict';
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { JPEG } from '../../../../test/standins/smallMedia.ts';
import { testFolder } from '../../../../test/standins/testCore.ts';
import { parseHtml } from '../../../shared/common/html.ts';
import { presentationCardBody } from '../../../shared/story/storyCardBody.ts';
import { takeReleaseFile } from '../../forge/files/releaseFile.ts';
import { mapPartProblem } from '../../tools/cardData.ts';
import { discardStaged, stageChangePresentation } from './stagedStory.ts';
import { drawnMap } from './storyMaps.ts';

test("a merge card draws a story's map, and its picture once the map can't be read", async (t) => {
  const folder = testFolder(t);
  const mediaDir = join(folder, 'media');
  writeFileSync(join(folder, 'map.jpg'), JPEG);
  writeFileSync(join(folder, 'map.json'), '{"maps":{"src":{"boxes":[{"name":"web"}]}}}');
  writeFileSync(join(folder, 'broken.json'), '{"maps":{}}');
  const stage = (map: string) =>
    stageChangePresentation(
      { title: 'Move the web', views: [{ file: 'map.jpg', caption: 'How it hangs <together>', map }] },
      { taskId: 't1', takeFile: (file) => takeReleaseFile(folder, file), mediaDir, head: 'h' },
    );
  await assert.rejects(stage('broken.json'), /broken.json can't be drawn: its "maps" name no place/);
  await assert.rejects(stage('../map.json'));
  const story = await stage('map.json');
  // Rendered anew at each call, since drawnMap reads the file from disk every time; a body kept as
  // a string would still show the map after the discard.
  const body = () => presentationCardBody(story, (view) => drawnMap(view, mediaDir));
  assert.match(body(), /How it hangs &lt;together&gt;.*data-map data-packed>/s);
  assert.doesNotMatch(body(), /<img/);
  assert.equal(mapPartProblem(parseHtml(body())), undefined);

  const kept = join(mediaDir, story.views[0]?.map ?? '');
  await discardStaged(story, mediaDir);
  assert.equal(existsSync(kept), false);
  assert.match(body(), /<img [^>]*alt="How it hangs &lt;together&gt;"/);
  // A map name that leads out of the media folder gives undefined and does not throw.
  assert.equal(drawnMap({ map: '../map.json' }, mediaDir), undefined);
});
