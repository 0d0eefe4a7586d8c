import assert from 'node:assert/strict';
import { test } from 'node:test';
import { WatchedBrowsers } from './watchedBrowsers.ts';

test('a picture reaches the windows that watch its task, whose home hears of the first and the last of them', async () => {
  const asked: string[] = [];
  const browsers = new WatchedBrowsers(async (channel, [task]) => {
    asked.push(`${channel.split(':').at(-1)} ${task}`);
    return { watching: true };
  });
  const window = () => {
    const [frames, gone]: [string[], (() => void)[]] = [[], []];
    const show = (frame: unknown) => void frames.push((frame as { picture: string }).picture);
    return {
      frames,
      close: () => gone.map((tell) => tell()),
      show,
      onGone: (tell: () => void) => gone.push(tell),
    };
  };
  const [one, other] = [window(), window()];
  await browsers.watch('T1', one);
  await browsers.watch('T1', other);
  await browsers.watch('T2', other);
  const show = (taskId: string, picture: string) => browsers.show({ taskId, picture, width: 1, height: 1 });
  show('T1', 'a');
  show('T2', 'b');
  await browsers.unwatch('T1', one);
  show('T1', 'c');
  assert.deepEqual([one.frames, other.frames], [['a'], ['a', 'b', 'c']]);
  // At this point T1 and T2 are both watched by the second window alone, so each is asked for once
  // more.
  browsers.again();
  // Closing leaves both tasks without a window, which accounts for the two unwatch entries that
  // end the log.
  other.close();
  show('T2', 'd');
  assert.equal(other.frames.length, 3);
  assert.deepEqual(asked, [
    ...['watch T1', 'watch T1', 'watch T2', 'watch T1', 'watch T2'],
    ...['unwatch T1', 'unwatch T2'],
  ]);
});
