/*
 * Runs the event screen against a fake decision model, which takes its verdict from a title and
 * records each question. That lets the test check both which events come through and how many were
 * asked about.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DecisionAnswer, Decisions } from '../decisions/decision.ts';
import { createEventScreen } from './eventScreen.ts';

/** Answers about an event by its title's first word. */
function answering(isOn: boolean): { readonly decisions: Decisions; readonly asked: string[] } {
  const asked: string[] = [];
  const decisions = {
    allowsUse: () => isOn,
    async decide(_caller: unknown, { facts }: { readonly facts: { readonly event: string } }) {
      asked.push(facts.event);
      const value = facts.event.split(' ')[0] ?? '';
      // The screen looks at `value` alone, so a failed answer lets its event through because it
      // isn't 'misses'.
      const outcome = value === 'unsure' ? 'failed' : 'answered';
      return { fits: { value, outcome, source: 'adapted/v1', version: 'q1' } satisfies DecisionAnswer };
    },
  } as unknown as Decisions;
  return { decisions, asked };
}

test('only what clearly misses the condition is passed over, and of many events the newest are weighed', async () => {
  const events = ['misses old', 'meets a', 'misses b', 'unsure c'].map((title) => ({ id: title, title }));
  // Makes 21 events, one more than the screen weighs.
  const many = [...events, ...Array.from({ length: 17 }, (_, id) => ({ id: String(id), title: 'meets x' }))];
  const passed = async (isOn: boolean, all = many) => {
    const { decisions, asked } = answering(isOn);
    const left = await createEventScreen(decisions)(all, 'it is on main');
    return [left.slice(0, 3).map(({ title }) => title), asked.length] as const;
  };
  // 'misses old' stays because, as the oldest of 21, it was never weighed; 'misses b' was weighed
  // and dropped.
  assert.deepEqual(await passed(true), [['misses old', 'meets a', 'unsure c'], 20]);
  // With four events all are weighed, so both misses go.
  assert.deepEqual(await passed(true, events), [['meets a', 'unsure c'], 4]);
  // Turned off, the screen returns all four unasked; the cut to three titles hides 'unsure c'.
  assert.deepEqual(await passed(false, events), [['misses old', 'meets a', 'misses b'], 0]);
  assert.deepEqual(await createEventScreen(undefined)(events, 'it is on main'), events);
});
