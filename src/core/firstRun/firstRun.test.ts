/*
 * Drives the first-run service over a settings store in memory, with facts that read one mutable
 * state object. The tests change that state between calls, as the world would between two looks,
 * and then compare the view, the counters or the reported steps. `newHome` makes a fresh store and
 * service on each call, so nothing carries over.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openInMemoryDatabase } from '../storage/database.ts';
import { SettingsStore } from '../storage/settings/settingsStore.ts';
import { FirstRunService, type FirstRunStep } from './firstRun.ts';

function newHome() {
  const settings = new SettingsStore(openInMemoryDatabase());
  const state = {
    gateOpen: true,
    usable: false,
    talked: false,
    now: 1,
    welcomes: 0,
    hasCrew: false,
    notes: 0,
    thirdDone: null as number | null,
  };
  const steps: FirstRunStep[] = [];
  const firstRun = new FirstRunService({
    settings,
    now: () => state.now,
    report: (step) => steps.push(step),
    facts: {
      gateOpen: () => state.gateOpen,
      freshCheck: () => ({ accountId: 'a', label: 'Anna', models: [] }),
      usable: () => state.usable,
      hasActivity: () => state.talked,
      // Calls `record` at once, because the stamp made there is what takes the state off
      // 'pending'; without it the next look would greet again.
      createWelcome: (record) => {
        state.welcomes += 1;
        record('welcome');
      },
      hasCrewHistory: () => state.hasCrew,
      thirdCrewmateDone: () => state.thirdDone,
      createFirstCrewmateNote: () => {
        state.notes += 1;
      },
    },
  });
  return { settings, state, steps, firstRun };
}

test('the captain is greeted once, behind the gate, as soon as the steerwright can answer', () => {
  const { state, steps, firstRun } = newHome();
  const { gateOpen, freshCheck, untouched } = firstRun.view();
  assert.deepEqual([gateOpen, freshCheck?.label, untouched, state.welcomes], [true, 'Anna', true, 0]);
  state.gateOpen = false;
  // A closed gate alone doesn't bring the welcome, since `usable` is still false. This look
  // already reports 'signed_in'.
  assert.deepEqual([firstRun.view().welcomeState, state.welcomes], ['pending', 0], 'its account only waits');
  state.usable = true;
  // The fact still offers a connection here, but the view asks for it only while the gate is open.
  const { welcomeState, welcomeCardId, welcomedAt, freshCheck: none } = firstRun.view();
  assert.deepEqual([welcomeState, welcomeCardId, welcomedAt, none], ['consumed', 'welcome', 1, undefined]);
  state.now = 2;
  firstRun.noteCaptainTurn();
  state.now = 3;
  firstRun.noteCaptainTurn();
  firstRun.noteCrewWord('idle');
  state.now = 4;
  // The first stamp wins: the turn noted at 2 outlasts the one at 3, and the idle word noted at 3
  // outlasts this one at 4.
  const view = firstRun.noteCrewWord('idle');
  assert.deepEqual(
    [view.welcomeState, view.firstTurnAt, view.idleWordAt, view.workingWordAt, view.untouched],
    ['consumed', 2, 3, null, false],
  );
  assert.deepEqual([state.welcomes, steps], [1, ['gate_shown', 'signed_in', 'first_turn']]);
});

test("an install's first crewmate is explained, and no other", () => {
  const { state, firstRun } = newHome();
  firstRun.noteCrewmateStart('a');
  // `hasCrew` is still false here, so it is the service's own flag, set by 'a', that holds back a
  // second note.
  firstRun.noteCrewmateStart('b');
  assert.equal(state.notes, 1);
  const later = newHome();
  later.state.hasCrew = true;
  later.firstRun.noteCrewmateStart('c');
  assert.equal(later.state.notes, 0);
});

test('the third crewmate that finishes is remembered, and no later one', () => {
  const { state, firstRun } = newHome();
  assert.equal(firstRun.view().thirdCrewmateDoneAt, null);
  state.thirdDone = 7;
  assert.equal(firstRun.view().thirdCrewmateDoneAt, 7);
  // The 7 was stamped into the record, and the fact is asked only while the record holds null.
  state.thirdDone = null;
  assert.equal(firstRun.view().thirdCrewmateDoneAt, 7);
});

test('whoever talks already is not greeted', () => {
  const { state, firstRun } = newHome();
  firstRun.noteCaptainTurn();
  Object.assign(state, { gateOpen: false, usable: true });
  assert.deepEqual([firstRun.view().welcomeState, state.welcomes], ['skipped', 0]);
  // No turn is noted in this home, so its record is still pending and `hasActivity` alone leads to
  // 'skipped'.
  const unstamped = newHome();
  Object.assign(unstamped.state, { gateOpen: false, usable: true, talked: true });
  assert.deepEqual([unstamped.firstRun.view().welcomeState, unstamped.state.welcomes], ['skipped', 0]);
});
