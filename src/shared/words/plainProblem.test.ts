import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';
import { englishOf } from '../i18n/said.ts';
import {
  isRunawayProviderError,
  PLAIN_PROBLEM_FALLBACK,
  plainProblem,
  plainProblemFact,
} from './plainProblem.ts';

test('a problem the app does not know is never passed on', () => {
  const unknown = [
    undefined,
    null,
    '',
    'boom',
    "TypeError: Cannot read properties of undefined (reading 'timeout')",
    'ReferenceError: slots is not defined\n    at run (/app/main.js:401:12)',
    'sk-ant-0123456789 went missing after 500 steps',
  ];
  for (const problem of unknown)
    assert.equal(plainProblem(problem), PLAIN_PROBLEM_FALLBACK(), problem ?? 'none');
});

test('a known problem says what happened and what to do', () => {
  for (const [problem, words] of [
    ['Connection error.', /^The connection dropped/],
    ['TypeError: fetch failed', /^The connection dropped/],
    ['read ECONNRESET', /^The connection dropped/],
    ['upstream 529', /too busy/],
    ['429 {"error":{"type":"rate_limit_error"}}', /too busy/],
    ['429 You exceeded your current quota', /allowance/],
    ["You've hit your session limit · resets 4pm", /allowance/],
    ["You've hit your 5-hour limit · resets 10:15am (UTC)", /allowance/],
    [
      '401 {"type":"error","error":{"type":"authentication_error","message":"invalid x-api-key"}}',
      /sign in again/,
    ],
    ['provider 500', /fault of its own/],
    ['Model One cannot read pictures. Send the words alone.', /can't read pictures/],
    ['Request timed out after 300 seconds', /took too long/],
    ['prompt is too long: 210000 tokens > 200000 maximum', /too long for the model/],
    ['The model `gpt-9` does not exist', /pick another one/],
    ['ENOSPC: no space left on device, write', /no room left/],
  ] as const) {
    assert.match(plainProblem(problem), words, problem);
    assert.equal(englishOf(plainProblemFact(problem)), plainProblem(problem));
  }
});

test('words that were made plain once stay as they are', () => {
  const source = new URL('../i18n/sources/problem/en.json', import.meta.url);
  const messages: Readonly<Record<string, string>> = JSON.parse(readFileSync(source, 'utf8'));
  for (const message of Object.values(messages)) {
    const words = message.replace('{hereFirst}', 'This computer').replace('{here}', 'this computer');
    assert.equal(plainProblem(words), words);
  }
});

test('a model that ran away is told from an ordinary fault', () => {
  for (const error of [
    'Grok grok-4.6: Response incomplete: max_time_limit',
    'Error Code null: Internal error during token generation',
    'Turn timed out after 8 minutes',
    'Request timed out after 300 seconds',
  ]) {
    assert.equal(isRunawayProviderError(error), true, error);
  }
  for (const error of ['Connection error.', 'upstream 529'])
    assert.equal(isRunawayProviderError(error), false);
});
