/*
 * Pins the sentences that decisionWords makes for the three effects, with and without an operation
 * and a note.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { decisionWords } from './secretWords.ts';

test('what the captain decided about a secret is one sentence', () => {
  // Spread into the rows that concern a named run; the note, not the operation, is what shows in
  // the sentence.
  const run = { operation: 'digest', note: 'the deploy' };
  const told = [
    [{ effect: 'never', ...run }, 'Never give NPM to the deploy.'],
    [{ effect: 'never' }, 'Never give NPM to anyone.'],
    [{ effect: 'allow', operation: 'digest' }, 'Always give NPM to one exact run.'],
    [{ effect: 'ask', ...run }, 'Ask before giving NPM to the deploy.'],
    [{ effect: 'ask' }, 'Ask before giving NPM to anyone.'],
  ] as const;
  // The rule's secret is 'npm' while the name passed is 'NPM', so a sentence built from the rule
  // itself would fail.
  for (const [decision, words] of told) {
    assert.equal(decisionWords({ id: '1', secret: 'npm', ...decision }, 'NPM'), words);
  }
});
