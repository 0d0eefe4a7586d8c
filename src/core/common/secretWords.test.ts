import assert from 'node:assert/strict';
import { test } from 'node:test';
import { redactSecretWords } from './secretWords.ts';

test('keys, tokens and passwords are gone from a failure, whatever stands around them', () => {
  const secret = 'aB3dE5fG7hJ9kL1mN3';
  const cases: readonly (readonly [string, string])[] = [
    [`401: {"message":"Incorrect API key provided: sk-${secret}","code":"invalid_api_key"}`, '401'],
    [`Authorization: Bearer ${secret}~+/==; q=1\nstatus 500`, 'status 500'],
    [`the header was Bearer ${secret}~a+b/c==, refused`, 'refused'],
    [`OPENAI_API_KEY=${secret} was refused`, 'was refused'],
    [`{"client_secret":"${secret}\\"${secret}","status":403}`, '403'],
    [`{\\"apiKey\\":\\"${secret}\\"} is wrong`, 'is wrong'],
    [`password='${secret} \\' ${secret}' at login`, 'at login'],
    [`fetch https://me:${secret}@models.test/v1 failed`, 'models.test/v1 failed'],
    [`GET /models?key=${secret} failed`, 'failed'],
    [`the token ghp_${secret} may not do that`, 'may not do that'],
    [`refused ${secret}${secret} (HTTP 401)`, '(HTTP 401)'],
  ];
  for (const [words, kept] of cases) {
    const redacted = redactSecretWords(words);
    assert(!redacted.includes(secret.slice(0, 6)) && !redacted.includes(secret.slice(-6)), redacted);
    assert(redacted.includes(kept), redacted);
  }
});

test('plain failures stay as they are', () => {
  for (const words of [
    'provider 500',
    '404: model "qwen3-coder-480b-a35b-instruct-2507" not found',
    'prompt is too long: 213462 tokens > 200000 maximum',
    'This session explains cookie handling safely.',
    'path=foo\\ bar monkey=1',
    'connect ECONNREFUSED 127.0.0.1:11434',
  ]) {
    assert.equal(redactSecretWords(words), words);
  }
});
