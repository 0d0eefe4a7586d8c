/*
 * Three passes over two projects show when TeamQueueLeft looks again: the first meets a passing
 * failure, the second finds a file, and the third must stay silent.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { HostedForge } from '../../../../test/standins/hostedForge.ts';
import { WEB } from '../../../../test/standins/hostedRepo.ts';
import { ForgeError } from '../../forge/failures.ts';
import { renderWake } from '../../wakes/renderWake.ts';
import { TeamQueueLeft } from './teamQueueLeft.ts';

test('what the old merge queue left in a project is told once, and its card goes', async () => {
  const forge = new HostedForge(0);
  const told: string[] = [];
  const withdrawn: string[] = [];
  const left = new TeamQueueLeft({
    // The plain git project shares the same forge, yet no card is withdrawn for it, because its
    // host takes no batches.
    projects: () => [WEB, { ...WEB, id: 'plain', host: { kind: 'git', name: 'git.test' } }],
    forgeOf: () => forge,
    notify: (wake) => void told.push(renderWake({ ...wake, text: undefined })),
    hostCards: { withdrawHostCard: (id) => void withdrawn.push(id) },
  });
  forge.teamQueueLeftovers = async () => {
    throw new ForgeError('transient', 'Away');
  };
  await left.pass();
  forge.teamQueueLeftovers = async () => ({ files: ['.github/workflows/ambrovex-queue.yml'] });
  await left.pass();
  await left.pass();
  assert.equal(told.length, 1);
  assert.match(told.join(), /"Web".*\.github\/workflows\/ambrovex-queue\.yml/);
  // The card is withdrawn in the first pass and again in the second, so a Set is compared rather
  // than the list.
  assert.deepEqual(new Set(withdrawn), new Set(['card-queue-setup-web']));
});
