/*
 * Checks which of several things that hold one task at once shows as its gate. Both tests file an
 * active task, then open and close a card, set a hold or declare a wait through the service,
 * reading the gate back after each step.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestCards } from '../../../test/standins/testCards.ts';
import { liftSignInGates, signInGate } from './signInGate.ts';

test('a card that asks goes before a hold, which stands again once the card has left', (t) => {
  const world = new TestCards(t);
  const { service } = world.tasks;
  const gate = () => world.tasks.task('t1').gate;
  const waits = signInGate({ host: 'host.test', place: 'Host' });
  world.tasks.file('t1', { status: 'active' });

  for (const hold of [{ kind: 'at-time', until: 9e12, reason: 'tomorrow' }, waits]) {
    service.placement.setHold('t1', hold);
    assert.deepEqual(gate(), hold);
    world.emit();
    assert.deepEqual(gate(), { kind: 'captain', ref: 'card-t1-1' });
    service.placement.setHold('t1', null);
    assert.equal(gate()?.ref, 'card-t1-1');
    // The open card still decides the gate, so this hold is stored beneath it and shows once the
    // card closes.
    service.placement.setHold('t1', hold);
    world.cards.close('card-t1-1', { actor: 'crewmate', taskId: 't1' }, 'Old');
    assert.deepEqual(gate(), hold);
  }
  // The loop ends on the sign-in hold, which is what this lifts.
  liftSignInGates(service, 'host.test');
  assert.equal(gate(), null);
});

test('what a crewmate waits for on its card ends with that card, and without one with its next turn', (t) => {
  const world = new TestCards(t);
  const { placement, delivery, turns } = world.tasks.service;
  const gate = () => world.tasks.task('t1').gate;
  world.tasks.file('t1', { status: 'active' });
  const declare = (cardId?: string) => {
    delivery.recordCourse('t1', { captainWait: { at: 1, reason: 'the port', ...(cardId && { cardId }) } });
    placement.settleGate('t1');
  };
  world.emit();
  declare('card-t1-1');
  assert.deepEqual(gate(), { kind: 'captain', ref: 'card-t1-1', reason: 'the port' });
  world.cards.close('card-t1-1', { actor: 'crewmate', taskId: 't1' }, 'Old');
  // The wait named the closed card, so settling drops the wait as well; otherwise its reason alone
  // would still hold the task.
  assert.equal(gate(), null);
  declare();
  assert.deepEqual(gate(), { kind: 'captain', reason: 'the port' });
  turns.setActivity('t1', 'running');
  assert.deepEqual([gate(), world.tasks.task('t1').delivery?.captainWait], [null, undefined]);
});
