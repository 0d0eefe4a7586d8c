/*
 * Checks the pure half of the connection form: the round trip from a saved connection to a draft,
 * how long an approval lasts, where failures are placed, and how typed limits are read. Nothing is
 * drawn and no home is asked.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CustomApiView } from '../../../../shared/records/customApi.ts';
import { draftOf, formOf, isApproved, placeCustomApiFailure, tokensOf } from './connectionForm.ts';

/**
 * The secret header has no value, and the zero output stands for an unset limit: both must survive
 * the trip through text fields.
 */
const SAVED: CustomApiView = {
  accountId: 'a1',
  providerId: 'zw-custom-0123456789abcdef',
  label: 'Harbour',
  enabled: true,
  baseUrl: 'http://models.corp/v1',
  protocol: 'openai-completions',
  mode: 'private',
  credential: { kind: 'bearer' },
  headers: [
    { name: 'X-Team', value: 'crew' },
    { name: 'X-Secret', secret: true },
  ],
  httpApproved: true,
  models: [{ id: 'm1', context: 64_000, output: 0, cost: { input: 3, output: 15 }, checked: true }],
};

test('a saved connection goes through the form unchanged, and its secrets stay at home', () => {
  const seed = { saved: SAVED };
  // The saved bearer key comes back as "saved", the secret header still without a value, and the
  // model's check result is dropped.
  assert.deepEqual(draftOf(formOf(seed), seed), {
    label: 'Harbour',
    baseUrl: 'http://models.corp/v1',
    protocol: 'openai-completions',
    credential: { kind: 'saved' },
    headers: [
      { name: 'X-Team', value: 'crew' },
      { name: 'X-Secret', secret: true },
    ],
    httpApproved: true,
    models: [{ id: 'm1', context: 64_000, output: 0, cost: { input: 3, output: 15 } }],
    replaces: 'a1',
  });
});

test('an approval is for the address and the key that were there when it was given', () => {
  const { label, protocol, baseUrl } = SAVED;
  const definition = { label, protocol, baseUrl, headers: [], models: [] };
  // Opens the saved connection together with a file entry that differs from it in the address at
  // most.
  const again = (address: string) =>
    formOf({ saved: SAVED, file: { name: 'harbour', definition: { ...definition, baseUrl: address } } });
  assert(isApproved(again(baseUrl), 'http'));
  assert(!isApproved(again('http://elsewhere.corp/v1'), 'http'));
  const form = { ...formOf({}), key: 'old', approvals: { http: 'old' } };
  assert(isApproved(form, 'http'));
  // The approval was given for "old", so typing "new" withdraws it without anything having to
  // clear it.
  assert(!isApproved({ ...form, key: 'new' }, 'http'));
});

test('a failure is told beside what mends it', () => {
  assert.equal(placeCustomApiFailure('key-rejected', true), 'key');
  assert.equal(placeCustomApiFailure('incompatible', true), 'model');
  assert.equal(placeCustomApiFailure('not-found', false), 'address');
  assert.equal(placeCustomApiFailure('server-fault', false), 'save');
});

test('limits are read as people write them', () => {
  // Separators are dropped, while empty text and words both give 0.
  for (const [text, tokens] of [
    ['128,000', 128_000],
    ['32 768', 32_768],
    ['', 0],
    ['many', 0],
  ] as const) {
    assert.equal(tokensOf(text), tokens);
  }
});
