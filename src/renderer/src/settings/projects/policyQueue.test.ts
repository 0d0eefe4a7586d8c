/*
 * Checks that choices for a repository are held, merged and sent as one patch, that leaving sends
 * what still waits, and which words a closed project row shows. The queue runs against a fake
 * `configure` that records each patch before it answers or throws, so `sent` holds refused patches
 * as well. Time is moved by hand in the batching test, while the leaving test needs no clock.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { RepoPatch, RepoView } from '../../../../shared/records/repo.ts';
import { projectRowWords } from '../../../../shared/words/projectRowWords.ts';
import { POLICY_BATCH_MS, PolicyQueue } from './policyQueue.ts';

/**
 * Has no `noChecks`, `disclosure` or `batchGap`, so when one of these is shown for it, a choice
 * put it there.
 */
const WEB: RepoView = {
  id: 'web',
  name: 'Web',
  path: '/fleet/Web',
  projectId: 'proj-web',
  setupKind: 'clone',
  kind: 'project',
  origin: 'https://github.com/acme/web',
  host: { kind: 'github', name: 'github.com' },
  delivery: 'direct-pr',
  autonomy: false,
  rigor: 'standard',
  costLimit: null,
  runsOn: null,
  scope: null,
};

function queueOf(configure: (patch: RepoPatch) => RepoView = () => WEB) {
  const sent: (readonly [string, RepoPatch])[] = [];
  const refused: string[] = [];
  const queue = new PolicyQueue({
    configure: async (id, patch) => {
      sent.push([id, patch]);
      return configure(patch);
    },
    changed: () => {},
    saved: () => {},
    refused: (id) => refused.push(id),
  });
  return { queue, sent, refused };
}

test('choices show at once, and go out together for each repository', async (t) => {
  // `setImmediate` stays real, which the wait near the end of this test relies on.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { queue, sent } = queueOf();
  queue.choose('web', { autonomy: true });
  t.mock.timers.tick(POLICY_BATCH_MS - 1);
  queue.choose('web', { requireChecks: false });
  queue.choose('api', { rigor: 'quick' });
  queue.choose('queue', { batchGap: 60_000 });
  assert.equal(queue.shown({ ...WEB, id: 'queue' }).batchGap, 60_000);
  queue.choose('queue', { batchGap: null });
  // A chosen null beats the saved 5, because destructuring defaults replace only undefined; the
  // null then leaves the key out.
  assert.equal(queue.shown({ ...WEB, id: 'queue', batchGap: 5 }).batchGap, undefined);
  const { autonomy, noChecks, rigor } = queue.shown(WEB);
  assert.deepEqual([autonomy, typeof noChecks?.at, rigor], [true, 'number', 'standard']);
  // The second choice for `web` began its 500 ms anew: 998 ms after the first one, still nothing
  // has gone out.
  t.mock.timers.tick(POLICY_BATCH_MS - 1);
  assert.deepEqual(sent, []);
  t.mock.timers.tick(1);
  assert.deepEqual(sent, [
    ['web', { autonomy: true, requireChecks: false }],
    ['api', { rigor: 'quick' }],
    ['queue', { batchGap: null }],
  ]);
  // Lets the answers settle, so the sent patches are dropped and `shown` falls back to the
  // repository it is given.
  await new Promise(setImmediate);
  assert.deepEqual(queue.shown(WEB), WEB, 'what is saved is the home’s to say');
});

test('whoever leaves has everything sent, whatever is refused', async () => {
  const { queue, sent, refused } = queueOf(() => {
    throw new Error('Locked.');
  });
  queue.choose('web', { autonomy: true });
  queue.choose('api', { rigor: 'quick' });
  await queue.leave();
  // Sends nothing twice, since an entry stops waiting before its patch goes out.
  await queue.leave();
  assert.deepEqual(
    [sent.map(([id]) => id), refused],
    [
      ['web', 'api'],
      ['web', 'api'],
    ],
  );
});

test('a closed row says only what is not as in a new project', () => {
  const words = (facts: Partial<RepoView>) => projectRowWords({ ...WEB, ...facts }, '/fleet').join(' · ');
  assert.equal(words({}), '');
  assert.equal(words({ kind: 'personal', autonomy: true }), 'builds in place');
  assert.equal(words({ setupKind: 'adopt' }), '');
  // The path begins with the same letters as `/fleet` but lies outside it, so comparing bare
  // prefixes would fail here.
  assert.equal(words({ setupKind: 'adopt', path: '/fleet-of-old/Web' }), 'linked');
  assert.equal(
    words({ setupKind: 'adopt', path: '/code/Web', autonomy: true, rigor: 'reviewed', noChecks: { at: 1 } }),
    'linked · merges on its own · careful rigor · no checks',
  );
  assert.equal(words({ delivery: 'local-only', noChecks: { at: 1 } }), 'merges locally');
});
