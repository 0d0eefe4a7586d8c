/*
 * One scenario drives a RunWatcher with a hand-moved clock, a fake Bitbucket and a real inbox
 * store on the test database. It follows three pipelines to their three endings: unreadable,
 * failed, and still going on when the time is up. What counts is the whole list of rendered wakes
 * after each look, so a wake told twice would show.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { BitbucketCloud } from '../../../../test/standins/bitbucket/bitbucketCloud.ts';
import { repositoriesFolder } from '../../../../test/standins/gitRepos.ts';
import { WEB } from '../../../../test/standins/hostedRepo.ts';
import { TestTasks } from '../../../../test/standins/testTasks.ts';
import { BitbucketForge } from '../../forge/bitbucket/bitbucketForge.ts';
import { InboxStore } from '../../storage/inbox/inboxStore.ts';
import { renderWake } from '../../wakes/renderWake.ts';
import { RunWatcher } from './runWatcher.ts';

repositoriesFolder();

const MINUTE_MS = 60_000;

test('a crewmate hears once how each run ended that it started', async (t) => {
  const bitbucket = await BitbucketCloud.start(t);
  const web = bitbucket.make('acme/web', { members: { ada: 'write' } });
  const key = bitbucket.account('ada');
  const forge = new BitbucketForge(
    { kind: 'bitbucket', owner: 'acme', name: 'web', dir: '' },
    { token: async () => key, onSignInRejected() {}, apiBaseUrl: 'https://api.bitbucket.org/2.0' },
  );
  const tasks = new TestTasks();
  tasks.addRepo('web', 'WEB');
  tasks.file('a', { repoId: 'web' });
  const inbox = new InboxStore(tasks.db, () => tasks.now);
  const watcher = new RunWatcher({
    ...{ tasks: tasks.service, inbox, now: () => tasks.now },
    ...{ repoOf: () => WEB, forgeOf: () => forge },
    crew: {
      steer: {
        // Stands in for the crew: the wake goes into the same inbox that the watcher asks through
        // woken, so its key works here as well.
        keep: (taskId, wake) => {
          assert(typeof wake !== 'string' && wake.once !== undefined);
          inbox.enqueueSteerOnce(taskId, { ...wake, once: wake.once });
          return async () => 'mid-turn';
        },
      },
    },
  });
  const look = async () => {
    // The first look falls exactly on nextAt, one minute after the watch began, and a watch is due
    // when nextAt <= now.
    tasks.now += MINUTE_MS;
    await watcher.look('a', tasks.now);
    return inbox.allFor('a').map(renderWake);
  };
  web.pipelines.push({ number: 57 }, { number: 58 });
  assert.equal(watcher.watchRun('a', 57), 'The app watches pipeline 57.');
  watcher.watchRun('a', 58);
  // The fake host has no pipeline 59, so reading it fails for good and is told at the first look,
  // without another try.
  watcher.watchRun('a', 59);
  const [gone = '', ...others] = await look();
  assert.match(gone, /could not read the pipeline 59 that you started/);
  assert.deepEqual(others, []);
  for (const pipeline of web.pipelines) if (pipeline.number === 57) pipeline.result = 'FAILED';
  assert.match((await look())[1] ?? '', /^The pipeline 57 that you started ended: failed\./);
  assert.equal((await look()).length, 2);
  // With the four single minutes of the looks, pipeline 58 has been watched for 124 minutes, which
  // is past the bound.
  tasks.now += 120 * MINUTE_MS;
  assert.match((await look())[2] ?? '', /pipeline 58 that you started still goes on after 2h/);
  // Once the last watch is gone the field is undefined, not an empty list.
  assert.equal(tasks.task('a').delivery?.runWatches, undefined);
});
