/*
 * Checks how the proof of a change travels with reports, from the plan through a run with kept
 * evidence to a reviewer's verdict. The first test drives one task through that order, and its
 * steps lean on the records that earlier ones left. The second puts an accepted proof on one task
 * and lets another, which continues its branch, report until it has taken that proof over.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { write } from '../../../../test/standins/gitRepos.ts';
import { ReportingCrew } from '../../../../test/standins/reportingCrew.ts';
import type { LiveValidation } from '../../../shared/records/liveValidation.ts';
import { crewmateEvidenceDir, crewmateProofDir } from '../../common/paths.ts';
import { acceptedValidation } from '../../tasks/validation/readValidation.ts';
import { verifyKeptValidationEvidence } from '../../tools/validationEvidence.ts';
import { renderWake } from '../../wakes/renderWake.ts';
import { unreadProof } from './proofs.ts';

test('proof comes with a report or not at all, and careful work goes on with the verdict of its reviewer', async (t) => {
  const crew = new ReportingCrew(t, { shape: { rigor_ask: 'reviewed' } });
  const { tasks } = crew.world;
  const { service } = tasks;
  const delivery = () => tasks.task('t1').delivery ?? {};
  service.placement.setWorkspace('t1', { cwd: '/copy', branch: 'zw/t1', repoDir: '/repo' });
  service.delivery.recordCheckFacts('t1', { headSha: 'v1' });
  const scenarios = [{ id: 'open', drives: 'Opens the door.' }];
  await crew.report('The plan.', {
    validation: { kind: 'plan', previousRevision: 0, reason: 'It moves.', scenarios },
  });
  const run = {
    ...{ kind: 'run', id: 'one', head: 'v1', scenarioRevision: 1, completion: 'complete', verdict: 'passed' },
    observations: [{ scenario: 'open', result: 'passed' }],
    evidence: [{ path: 'log.txt', scenario: 'open' }],
  };
  // Taken before the two refused runs, so that the comparison after them shows that neither added
  // an entry.
  const before = tasks.kinds('t1');
  await assert.rejects(
    crew.report('Ran.', { validation: run }),
    /There is no log.txt in your evidence folder/,
  );
  write(join(crewmateEvidenceDir(crew.paths, 't1'), 'log.txt'), 'It opens.');
  // The file is there now, so what refuses this run is its plan: revision 1 is the only one
  // recorded.
  await assert.rejects(crew.report('Ran.', { validation: { ...run, scenarioRevision: 2 } }), /ran plan 2/);
  assert.deepEqual([tasks.kinds('t1'), delivery().liveValidation?.runs], [before, []]);
  await crew.report('Ran.', { validation: run });
  const [kept] = delivery().liveValidation?.runs ?? [];
  assert.equal(kept?.evidence[0]?.text, 'It opens.');
  await verifyKeptValidationEvidence(kept.evidence, crewmateProofDir(crew.paths, 't1'), 't1');
  assert.equal(delivery().validationHead, 'v1');
  // Run 1 at v1 waits for a reader, because the task's rigor is reviewed and no review of it is
  // open yet.
  assert.deepEqual(unreadProof(service, tasks.task('t1')), { run: 1, head: 'v1' });

  const sends = (taskId: string, effect: string) => crew.intake.consumeValidationEffect(taskId, effect);
  await assert.rejects(sends('gone', 'buy'), { message: 'The task no longer exists; nothing was sent.' });
  await assert.rejects(sends('t1', 'buy'), /has not approved buy/);
  const check = { id: 'buy', words: 'Buys one seat.' };
  service.delivery.recordAllowance('t1', { words: 'Yes', covers: 'seats', card: 'card-1' });
  // Ties the effect to card-1, the allowance recorded just above. With both on record the send
  // passes.
  const request = { kind: 'effect', id: 'ask-buy', check, allowance: 'card-1' };
  await crew.report('May I?', { validation: { kind: 'request', request } });
  await sends('t1', 'buy');
  // Allowances are looked up again at each send, so an effect that passed a moment ago is refused
  // once its allowance is gone.
  service.delivery.withdrawAllowance('t1', 'card-1');
  await assert.rejects(sends('t1', 'buy'), /needs your approval/);

  tasks.file('review', { shape: { review_of: 't1' } });
  service.delivery.recordCheckFacts('review', { headSha: 'v1' });
  // A review judges the runs recorded up to its own start, so with the clock moved on, run 1
  // belongs to this one.
  tasks.now += 1;
  service.starts.claimForDispatch('review');
  assert.equal(unreadProof(service, tasks.task('t1')), undefined);
  const review = (more: object) =>
    crew.intake.take('review', 'Pass.', undefined, {
      validation: { kind: 'review', verdict: 'pass', ...more },
    });
  // A head other than the v1 that the review was given is refused before anything is written, so
  // the verdict stays unset.
  await assert.rejects(review({ head: 'v2' }), /assigned pair/);
  assert.equal(delivery().reviewVerdict, undefined);
  const findings = [
    { what: 'The door opens inwards.', way: 'as-planned' },
    { what: 'It squeaks.', way: 'ask' },
  ];
  const told = () => crew.inbox.pending('t1').map(renderWake);
  // The first round sends the builder nothing: fixesOf wants an earlier review with findings, by
  // the same reviewer at the same head.
  await review({ verdict: 'findings', findings });
  assert.deepEqual(told(), []);
  // Now the first round is that earlier review. Of the two findings the as-planned one goes to the
  // builder; the pattern ends right after it, so the squeak can't be in the message.
  await review({ verdict: 'findings', findings });
  assert.match(told().join(), /mend this:\n- The door opens inwards.$/);
  await review({ risk: 'low' });
  const { reviewVerdict, reviewSha, reviewFrom, reviewRisk, liveValidation } = delivery();
  assert.deepEqual([reviewVerdict, reviewSha, reviewFrom, reviewRisk], ['pass', 'v1', 'review', 'low']);
  assert.equal(acceptedValidation(liveValidation, 'v1').ready, true);

  // This review judges v0 while the builder stands at v1, which is judged already. It joins the
  // list of reviews, yet the verdict on v1 stands.
  tasks.file('late', { shape: { review_of: 't1' } });
  service.delivery.recordCheckFacts('late', { headSha: 'v0' });
  service.starts.claimForDispatch('late');
  const late = { kind: 'review', verdict: 'findings' };
  await crew.intake.take('late', 'It squeaks.', undefined, { validation: late });
  assert.deepEqual(
    [delivery().reviewVerdict, delivery().reviewSha, delivery().liveValidation?.reviews.at(-1)?.head],
    ['pass', 'v1', 'v0'],
  );
});

test('work that takes over a branch has its accepted proof, as long as that is there and the version the same', async (t) => {
  const takeover = { title: 'Take over: the door', shape: { branch_from: 'origin' } };
  const crew = new ReportingCrew(t, takeover);
  const { tasks } = crew.world;
  const { delivery, placement } = tasks.service;
  tasks.file('origin');
  placement.setWorkspace('t1', { cwd: '/copy', branch: 'zw/t1', repoDir: '/repo' });
  const bytes = 'It opens.';
  const file = 'log.txt';
  const evidence = [{ path: 'log.txt', text: bytes, file, scenario: 'open' }];
  const observations = [{ scenario: 'open', result: 'passed' }];
  const scenarios = [{ id: 'open', drives: 'Opens the door.' }];
  const run = {
    ...{ id: 'one', head: 'v1', scenarioRevision: 1, completion: 'complete', verdict: 'passed' },
    ...{ observations, evidence, checkApprovals: [] },
  };
  // One passed run of plan 1 and a passing review of that run, which together make the proof
  // accepted at v1.
  const liveValidation: LiveValidation = {
    ...{ scenarioRevision: 1, scenarios, runs: [run], permissions: [], stateRevision: 3 },
    plans: [{ revision: 1, reason: 'It moves.', scenarios, at: 0 }],
    reviews: [{ head: 'v1', revision: 1, verdict: 'pass', omitted: [] }],
  };
  delivery.recordCheckFacts('origin', { headSha: 'v1', liveValidation });
  delivery.recordChangeEvidence('origin', { reviewVerdict: 'pass', reviewSha: 'v1', reviewFrom: 'r' });
  const accepted = () => acceptedValidation(tasks.task('t1').delivery?.liveValidation, 'v1').ready;
  // At v2 the origin's proof isn't accepted, so nothing is carried and the answer has no added
  // words.
  crew.head = 'v2';
  assert.equal(await crew.report('Begun.'), 'Reported.');
  // The versions match now, but log.txt is absent from the origin's proof folder. Carrying fails
  // and its words follow the answer, while the report itself is still taken.
  crew.head = 'v1';
  assert.match(
    await crew.report('Begun.'),
    /^Reported\. Kept validation proof is missing; record and review fresh/,
  );
  assert.equal(accepted(), false);
  // With the file in place the next report carries it into t1's own proof folder, together with
  // the verdict given at v1.
  write(join(crewmateProofDir(crew.paths, 'origin'), file), bytes);
  assert.equal(await crew.report('Begun.'), 'Reported.');
  await verifyKeptValidationEvidence(evidence, crewmateProofDir(crew.paths, 't1'), 't1');
  const { reviewSha, validationHead } = tasks.task('t1').delivery ?? {};
  assert.deepEqual([accepted(), reviewSha, validationHead], [true, 'v1', 'v1']);
  const notes = () =>
    tasks.service.timeline('t1').filter(({ text }) => text.startsWith('Took over the accepted'));
  assert.equal(notes().length, 1);
  // By now t1 has validation of its own, which makes takeOver return early, so no second note is
  // written.
  await crew.report('More.');
  assert.equal(notes().length, 1, 'once');
});
