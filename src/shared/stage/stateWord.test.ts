/*
 * Checks, with one frame of a real orbit, which word stands under whom and when it counts as
 * taught, then how a summary follows the pointer. A loop steps the word through 20 seconds and
 * feeds back what was taught; the test of an unread word takes its steps by hand.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CrewOrbit } from './orbit/crewOrbit.ts';
import { NO_STATE_WORD, type StateWordInputs, stepStateWord } from './stateWord.ts';
import { summaryStep } from './summaryStep.ts';

const orbit = new CrewOrbit(0);
orbit.spawn('a', 'idle', 0, true);
orbit.spawn('b', 'working', 0, true);
const { crew } = orbit.update(0);

/** Steps the word for a while, and answers what it showed and taught. */
function watch(inputs: Partial<StateWordInputs>, ms = 20_000): readonly string[] {
  // A copy of its own, since each word taught is marked in it for the next step; spread last
  // below, it wins over the caller's.
  const taught = { working: false, idle: false, ...inputs.taught };
  const seen: string[] = [];
  let state = NO_STATE_WORD;
  for (let now = 0; now < ms; now += 200) {
    const usual = { now, crew, isVisible: true, summaryOf: undefined, prefersReducedMotion: false };
    const step = stepStateWord(state, { ...usual, ...inputs, taught });
    const { view } = step.state;
    // A step without news hands back the same view object, so comparing identity notes each change
    // once.
    if (view && view !== state.view) seen.push(`${view.id} ${view.word} ${view.on ? 'on' : 'off'}`);
    if (step.taught) {
      seen.push(`taught ${step.taught}`);
      taught[step.taught] = true;
    }
    state = step.state;
  }
  return seen;
}

test('the crew’s two words are taught one after the other, each once', () => {
  const working = ['b working on', 'b working off', 'taught working'];
  const idle = ['a idle on', 'a idle off', 'taught idle'];
  // Working shows from 0, goes off at 5000 and is taught at 5800; idle follows at 7400, after the
  // rest.
  assert.deepEqual(watch({}), [...working, ...idle]);
  assert.deepEqual(watch({ prefersReducedMotion: true }), [...working, ...idle]);
  assert.deepEqual(watch({ taught: { working: true, idle: false } }), idle);
  assert.deepEqual(watch({ isVisible: false }), []);
  // Only b is working, so while its summary shows nobody can carry that word.
  assert.deepEqual(watch({ summaryOf: 'b' }), idle, 'a summary tells more');
});

test('a word that nobody could read yet is not taught', () => {
  const shown = stepStateWord(NO_STATE_WORD, {
    ...{ now: 0, crew, taught: { working: false, idle: true }, isVisible: true },
    ...{ summaryOf: undefined, prefersReducedMotion: true },
  });
  const inputs = {
    crew,
    taught: { working: false, idle: true },
    summaryOf: undefined,
    prefersReducedMotion: true,
  };
  // Covered after 400 ms, short of the 2000 that count as read; with reduced motion the next step
  // drops it without a fade.
  const covered = stepStateWord(shown.state, { ...inputs, now: 400, isVisible: false });
  assert.deepEqual([covered.state.view?.on, covered.state.wasRead], [false, false]);
  assert.equal(stepStateWord(covered.state, { ...inputs, now: 600, isVisible: false }).taught, undefined);
});

test('a summary waits for whoever only passes, and moves over for whoever reads on', () => {
  const quiet = { shown: undefined, pointed: undefined, sinceGoneMs: 9000, moves: true };
  // 9000 ms lies past FOLLOW_MS, 100 within it.
  const cases = [
    [{ ...quiet }, 'keep'],
    [{ ...quiet, pointed: 'a' }, 'wait'],
    [{ ...quiet, pointed: 'a', sinceGoneMs: 100 }, 'show'],
    [{ ...quiet, pointed: 'b', shown: 'a' }, 'show'],
    [{ ...quiet, pointed: 'a', shown: 'a' }, 'keep'],
    [{ ...quiet, shown: 'a' }, 'fade'],
    [{ ...quiet, shown: 'a', moves: false }, 'gone'],
  ] as const;
  for (const [news, step] of cases) assert.equal(summaryStep(news), step, JSON.stringify(news));
});
