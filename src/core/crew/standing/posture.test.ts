import assert from 'node:assert/strict';
import { test } from 'node:test';
import { QUIET_WITNESSES } from '../../../../test/standins/quietOwners.ts';
import { ReportingCrew } from '../../../../test/standins/reportingCrew.ts';
import { WorkPostures, workPostureOf } from './posture.ts';

test('a posture says what goes on, and else whom the work waits for', (t) => {
  const crew = new ReportingCrew(t);
  const { world, inbox, crewmate } = crew;
  const { service } = world.tasks;
  // Both the account hold and the cut-off below read this variable through closures, so assigning
  // it later switches them on together.
  let cutOff: { readonly class: 'no_headroom'; readonly since: number } | undefined;
  const postures = new WorkPostures({
    tasks: service,
    cards: world.cards,
    inbox,
    backgroundWork: crew.backgroundWork,
    runtimeOf: () => crewmate,
    owners: QUIET_WITNESSES,
    isAccountHeld: () => cutOff !== undefined,
    accounts: { cutOff: () => cutOff, get: () => ({ providerId: 'xai' }) },
  });
  // Fetches the record anew on each call. The reading is also kept inside `postures`, and that is
  // what `refresh` compares against.
  const posture = () => {
    const { state, reason } = postures.workPosture(world.tasks.task('t1'));
    return `${state} ${reason}`;
  };
  assert.equal(posture(), 'active turn');
  crew.end('Done.');
  service.turns.markIdle('t1', world.tasks.now);
  assert.equal(posture(), 'idle inactive');
  crew.isJobRunning = true;
  assert.equal(posture(), 'active job');
  crew.isJobRunning = false;
  // No posture may be read between the job's end and `refresh`: the last reading must still say
  // `job`, or there would be no difference to announce.
  const told = world.tasks.changes.length;
  postures.refresh();
  assert.equal(world.tasks.changes.length, told + 1, "a job's end is shown although no record says it");
  assert.equal(posture(), 'idle inactive');

  service.placement.setHold('t1', { kind: 'at-time', until: world.tasks.now + 1 });
  assert.equal(posture(), 'active timed-wait');
  // The timed hold is still set here. A question to the captain is checked before a timer, so it
  // takes over the reason.
  world.emit();
  assert.equal(posture(), 'idle captain');
  world.cards.close('card-t1-1', { actor: 'crewmate', taskId: 't1' }, 'Old');
  service.placement.setHold('t1', null);

  world.tasks.file('t2', { status: 'active' });
  service.graph.link('t2', 't1', 'blocks', 'steerwright');
  assert.equal(posture(), 'idle dependency');
  // The link from `t2` stays, but queued guidance ranks above a dependency.
  inbox.enqueue('t1', 'Mind the tests.', 't1');
  assert.equal(posture(), 'active guidance');
  // The message has to be in flight before it can be released as failed. That failure counts as an
  // outage, and with no turn running the posture reports it as `retrying`.
  inbox.markDelivered(inbox.pending('t1').map(({ id }) => id));
  inbox.releaseAfterProviderFailure(inbox.inFlight('t1').map(({ id }) => id));
  assert.equal(postures.workPosture(world.tasks.task('t1')).atProvider, 'retrying');

  // The account must be on the task, since a hold is described only for a task with an account.
  // `access` ranks above guidance and dependency, so neither needs clearing first.
  service.turns.goOnWith('t1', { model: 'xai/grok', accountId: 'a1' });
  cutOff = { class: 'no_headroom', since: 1 };
  const { hold, ...paused } = postures.workPosture(world.tasks.task('t1'));
  assert.deepEqual([paused.reason, hold?.accountId], ['access', 'a1']);
});

test('a program runs as its script does, and waits with what holds it', (t) => {
  const { world, inbox } = new ReportingCrew(t);
  const { service } = world.tasks;
  const postures = new WorkPostures({
    ...{ tasks: service, cards: world.cards, inbox },
    backgroundWork: () => [],
    // Without a runtime there is no crewmate's turn to see, so `turn` below can come only from the
    // program's own activity.
    runtimeOf: () => undefined,
    owners: QUIET_WITNESSES,
    isAccountHeld: () => false,
    accounts: { cutOff: () => undefined, get: () => undefined },
  });
  world.tasks.file('p', { status: 'active', shape: { program: { script: 'return 1', bound: 1 } } });
  const reason = () => postures.workPosture(world.tasks.task('p')).reason;
  service.turns.setActivity('p', 'running');
  assert.equal(reason(), 'turn');
  // The activity still says `running`, but a script doesn't count as running while its task has a
  // gate, so the timer shows.
  service.placement.setHold('p', { kind: 'at-time', until: world.tasks.now + 1 });
  assert.equal(reason(), 'timed-wait');
  service.placement.setHold('p', null);
  // With the hold gone, the activity would make it `turn` again; it has to be marked idle to read
  // as inactive.
  service.turns.markIdle('p');
  assert.equal(reason(), 'inactive');
});

test("the check of a project's batch is told with where it is, and only while checks are waited for", () => {
  const nothing = {
    jobsRunning: false,
    guidanceDue: false,
    deliverable: false,
    pendingSettle: false,
    timedWait: false,
  };
  // All other movement is off, because a running job or a due settlement would be named before the
  // checks.
  const still = { ...nothing, mergeInLine: false, waitsOnUnderway: false, accountHeld: false };
  const facts = {
    ...{ decisionCardOpen: false, finishedCardUp: false, answerReady: false, heldForCaptain: false },
    ...{ turnRunning: false, guidanceQueued: false, waitsOnUnstarted: false, batch: 'in-batch' as const },
    moving: { ...still, outOfReach: false, checksWatched: true },
  };
  assert.deepEqual(workPostureOf(facts), { state: 'active', reason: 'checks', batch: 'in-batch' });
  // The batch is still among the facts, yet must be missing from the result: strict `deepEqual`
  // would fail on an extra key.
  assert.deepEqual(workPostureOf({ ...facts, moving: { ...facts.moving, checksWatched: false } }), {
    state: 'idle',
    reason: 'inactive',
  });
});
