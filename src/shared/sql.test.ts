/*
 * Compares pairs of query answers and refusals, and expects sameness only where a reader would
 * learn nothing new.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sameSqlAnswer } from './sql.ts';

test('an answer is news when its rows, its columns or its refusal are others', () => {
  const answer = { columns: ['key'], rows: [['A-1']], truncated: false };
  const refusal = { refused: 'sql_not_readonly', message: 'No.' };
  // The clone shows that contents count, not identity. Two undefined values are equal, yet neither
  // is an answer, so they don't count as the same.
  const cases: readonly (readonly [one: unknown, other: unknown, same: boolean])[] = [
    [answer, structuredClone(answer), true],
    [answer, { ...answer, truncated: true }, false],
    [answer, { ...answer, rows: [['A-2']] }, false],
    [answer, { ...answer, columns: ['title'] }, false],
    [refusal, { ...refusal }, true],
    [refusal, { ...refusal, message: 'Never.' }, false],
    [refusal, answer, false],
    [undefined, undefined, false],
  ];
  for (const [one, other, same] of cases)
    assert.equal(sameSqlAnswer(one, other), same, JSON.stringify(other));
});
