/*
 * Checks both sides of the hold sentences: which holds an override may name, with the exact
 * refusal otherwise, and how those sentences are taken out again for a person. The second test
 * builds its lines with the same functions that withoutHoldWords searches by.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { fixedHoldWords, overrideRefusal, softHoldWords, withoutHoldWords } from './holds.ts';

test('an override names holds that there are and that words can pass', () => {
  assert.equal(overrideRefusal(['checks', 'waits', 'asks-first', 'decisions']), undefined);
  // Refusals keep the order of the names given, and 'checks' adds nothing because it can be
  // passed.
  assert.equal(
    overrideRefusal(['checks', 'review', 'live-proof']),
    'review is a retired hold: nothing holds on it now, so leave it out. ' +
      'live-proof is a retired hold: nothing holds on it now, so leave it out.',
  );
  assert.equal(
    overrideRefusal(['kept-write']),
    'Override refused: nothing was recorded. Soft hold kept-write: it passes when the captain clicks the button that ' +
      'sends it, or github_write names as its allowance a yes that still stands and covers it: a project direction ' +
      "heard from the captain by its d: id, a card on the task's Already allowed list, or standing for the captain's " +
      'standing override.',
  );
  // Every plain object inherits toString, so a lookup that accepted inherited keys could take it
  // for a hold.
  assert.match(overrideRefusal(['toString']) ?? '', /^toString is no hold/);
});

test('a person reads a refusal without the words for its model', () => {
  const merge = 'The checks of this version failed.';
  // A sentence goes together with one space beside it, so no double space is left. The last line
  // holds no complete hold sentence and keeps even its two spaces.
  const cases = [
    [`${merge} ${softHoldWords('checks', 'steerwright')}`, merge],
    [`${merge} ${fixedHoldWords('recorded-path')}`, merge],
    [`${softHoldWords('kept-write', 'crewmate')} ${merge}`, merge],
    [`${merge} ${softHoldWords('waits', 'crewmate')} Look again.`, `${merge} Look again.`],
    [`${merge}  A Soft hold on the door.`, `${merge}  A Soft hold on the door.`],
  ] as const;
  for (const [line, shown] of cases) assert.equal(withoutHoldWords(line), shown);
});
