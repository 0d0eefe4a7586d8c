/*
 * Starts cores one after another on the same folder and checks how launches that end early add up
 * until panels are held off. The second test checks that the note of a launch that lived survives
 * a locked database. Both replace the global setTimeout before the first core starts, since the
 * launch timer is set during the start.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { type TestContext, test } from 'node:test';
import { write } from '../../../test/standins/gitRepos.ts';
import { testCore, testFolder, testHost } from '../../../test/standins/testCore.ts';
import { CAPTAIN } from '../actor.ts';
import type { Core } from '../index.ts';
import { DATABASE_FILE } from '../storage/database.ts';
import { EARLY_LAUNCH_MS } from './workspace/launchWatch.ts';

test('a third launch after two that closed early has no panels, until the captain turns them on again', async (t) => {
  const folder = testFolder(t);
  // However slow the computer is, each of these launches ends early.
  withoutLivedLaunches(t);
  const frames = (core: Core) =>
    core.services.personalExtensions.snapshot.extensions.map(({ frame }) => frame !== null);
  const first = await testCore(t, testHost(folder));
  await first.services.panelBuilding.workspaceProject();
  write(
    join(first.services.paths.personalWorkspaceDir, 'clock/panel.tsx'),
    'export default () => <p>now</p>;',
  );
  await first.services.personalExtensions.refresh();
  assert.deepEqual(frames(first), [true]);
  await first.dispose();
  await (await testCore(t, testHost(folder))).dispose();

  // From a settled record the launches count 0, 1 and 2, and 2 reaches the limit for safe mode.
  const third = await testCore(t, testHost(folder));
  await third.services.personalExtensions.refresh();
  assert.deepEqual(frames(third), []);
  const { panels } = await third.dispatch('amx:shell:preferences', [], CAPTAIN);
  assert.deepEqual(panels, { enabled: false, offReason: 'safe-mode' });
  const feed = await third.dispatch('amx:feed:recent', [], CAPTAIN);
  assert.match(feed.at(-1)?.text ?? '', /^Your panels are off/);
  const { promise, resolve } = Promise.withResolvers<void>();
  // Subscribed before the switch is turned on, so that the refresh it sets off can't be missed.
  third.services.personalExtensions.subscribe(({ extensions }) => extensions[0]?.frame && resolve());
  await third.dispatch('amx:settings:panels:set', [true], CAPTAIN);
  await promise;

  await third.dispatch('amx:settings:panels:set', [false], CAPTAIN);
  await third.dispose();
  // This launch also follows early ends, but the switch is already off by the captain's choice, so
  // safe mode isn't given as the reason.
  const fourth = await testCore(t, testHost(folder));
  assert.deepEqual(fourth.services.panelsSwitch.get(), { enabled: false, offReason: null });
});

test('a launch that lived is noted later where another program writes the record just then', async (t) => {
  const folder = testFolder(t);
  const lived = withoutLivedLaunches(t);
  const { services } = await testCore(t, testHost(folder));
  const other = new DatabaseSync(join(folder, DATABASE_FILE));
  // Takes SQLite's write lock at once, so the settling write below can't go through until the
  // commit.
  other.exec('BEGIN IMMEDIATE');
  for (const note of lived) note();
  assert.equal(services.settings.getLaunchRecord().settled, false);
  other.exec('COMMIT');
  other.close();
  // Any other write takes along what waits.
  services.cards.hostCards.raiseHostCard({
    id: 'any',
    title: 'Any',
    meta: '',
    body: '<p>Any</p>',
    actions: [],
  });
  assert.equal(services.settings.getLaunchRecord().settled, true);
});

/** No launch has lived long enough until the test runs what is answered. */
function withoutLivedLaunches(t: TestContext): readonly (() => void)[] {
  const lived: (() => void)[] = [];
  // The real function is taken before it is mocked; otherwise the replacement would call itself
  // without end.
  const { setTimeout } = globalThis;
  t.mock.method(globalThis, 'setTimeout', (run: () => void, delay?: number) => {
    if (delay !== EARLY_LAUNCH_MS) return setTimeout(run, delay);
    lived.push(run);
    // Hands back a real timer that does nothing, so that clearing it on dispose still works.
    return setTimeout(() => {}, delay);
  });
  return lived;
}
