import assert from 'node:assert/strict';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { testCore, testFolder } from '../../../test/standins/testCore.ts';
import { AgentPrograms } from '../processes/agentPrograms.ts';
import { runKeptJobHere } from '../running/keptJobHere.ts';
import { KeptJobs } from './keptJobs.ts';
import { KeptRunning } from './keptRunning.ts';

test("a kept job's life: checked, not removed, forgotten or gone with its files", async (t) => {
  const keptRoot = join(testFolder(t), 'kept');
  const agentPrograms = new AgentPrograms();
  t.after(() => agentPrograms.close());
  const jobs = new KeptJobs(keptRoot);
  const of = { account: 'sam', at: 1, key: 'K-1', task: 't1' };
  const job = (id: string, remove: string) => ({
    ...{ id, label: `job ${id}`, check: 'test -e timer', remove, folder: join(keptRoot, `t1-${id}`) },
  });
  const keep = (...kept: ReturnType<typeof job>[]) => jobs.recordHere(kept, of);
  keep(job('s1', 'rm timer'), job('s2', 'exit 3'));
  keep(job('s1', 'rm timer'));
  let meanwhile = () => {};
  const kept = new KeptRunning({
    jobs,
    nameOf: () => 'Home',
    async run(computer, order) {
      const outcome = await runKeptJobHere({ keptRoot, agentPrograms }, order);
      meanwhile();
      return computer === null ? outcome : 'unreachable';
    },
    ...{ changed: () => {}, now: () => 5 },
  });
  const ids = () => kept.list().jobs.map(({ id }) => id);
  const said: string[] = [];
  const say = (words: string) => void said.push(words);
  assert.deepEqual(ids(), ['t1-s1', 't1-s2']);
  assert.deepEqual((await kept.check('t1-s1')).checked, { at: 5, outcome: 'not-running' });
  writeFileSync(join(keptRoot, 't1-s1', 'timer'), '');
  meanwhile = () => keep(job('s3', 'true'));
  assert.equal((await kept.check('t1-s1')).checked?.outcome, 'running');
  assert.equal(ids().length, 3, 'one that was kept while the command ran is still there');
  assert.throws(() => kept.forget('t1-s2', say), /not in the list/);

  const failed = await kept.remove('t1-s2', say);
  assert.deepEqual(failed.job?.removeFailed, { at: 5, outcome: 'failed', exitCode: 3 });
  const both = [kept.remove('t1-s1', say), kept.remove('t1-s1', say), kept.check('t1-s1')];
  const [first, ...late] = await Promise.allSettled(both);
  assert.deepEqual(first, { status: 'fulfilled', value: { id: 't1-s1', removed: true } });
  for (const one of late) assert.match(String(one.status === 'rejected' && one.reason), /not in the list/);
  kept.forget('t1-s2', say);
  assert.deepEqual(
    ['s1', 's2'].map((id) => existsSync(join(keptRoot, `t1-${id}`))),
    [false, true],
  );
  assert.deepEqual(ids(), ['t1-s3']);
  assert.match(
    said.join('\n'),
    /stays under Kept running.*\nRemoved.*job s1.*\nForgot the kept job "job s2".*may still run on Home/,
  );
  writeFileSync(join(keptRoot, 'jobs.json'), 'torn');
  assert.throws(() => kept.list(), /can't be read now/, 'that is no empty list');
  assert.throws(() => keep(job('s4', 'true')), /can't be read now/);
  assert.equal(readFileSync(join(keptRoot, 'jobs.json'), 'utf8'), 'torn');
});

test('Activity says what became of a kept job', async (t) => {
  const { services, dispatch } = await testCore(t);
  services.tasks.create({ id: 't1', title: 'Back up', prompt: '', repoId: null });
  const folder = join(services.paths.userData, 'kept', 't1-s1');
  const job = { id: 's1', label: 'backup', check: 'true', remove: 'exit 3', folder };
  services.keepJobs('t1', [job]);
  const { jobs } = await dispatch('amx:automation:kept', []);
  const [{ id = '', key = '' } = {}] = jobs;
  assert.deepEqual([id, key], ['t1-s1', services.tasks.get('t1')?.key ?? '']);
  await dispatch('amx:automation:kept-check', [id]);
  await dispatch('amx:automation:kept-remove', [id]);
  await dispatch('amx:automation:kept-forget', [id]);
  const lines = (await dispatch('amx:feed:recent', [])).map(({ text }) => text);
  assert.match(lines.join('\n'), /checked backup: running/);
  assert.match(lines.join('\n'), /^Could not remove the kept job "backup" .*stays under Kept running\.$/m);
  assert.match(lines.join('\n'), /^Forgot the kept job "backup"\. It may still run on /m);
});
