/*
 * Checks that fenced words from outside reach the overflow file whole, and that nothing is written
 * there twice.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { fencedAnswer } from '../../shared/outsideWords.ts';
import { CapturedOutput } from './capturedOutput.ts';

test('words from outside lie in the file with both their marks while their command still runs', () => {
  let file = '';
  const output = new CapturedOutput({
    path: () => '/jobs/1.txt',
    append: (_, text) => {
      file += text;
    },
  });
  const answer = fencedAnswer('google-data', '0123456789abcdef', 0, 'A mail. '.repeat(9_000));
  const printed = `Reading:\n${answer}\nBuilding:\n`;
  // The fifth piece brings 40,000 characters, over the cap of 38,000, so the first cut falls
  // inside the fenced answer.
  for (let at = 0; at < printed.length; at += 8_000) output.append(printed.slice(at, at + 8_000));
  assert.ok(file.includes(answer));
  const rest = 'built\n'.repeat(9_000);
  output.append(rest);
  output.read();
  assert.equal(file, printed + rest);
});
