/*
 * Checks the pure lookups behind model names and the provider catalog: translating names there and
 * back, and answering what a provider may be used for. The cases lean on names that are retired,
 * inherited from Object or malformed, where a lookup must fail quietly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  modelOfKey,
  offeringKey,
  quotaEntryForPiProvider,
  quotaModelOf,
  servedModelKey,
  servedModelOf,
} from './modelNames.ts';
import {
  isCustomApiProvider,
  isOfferedProvider,
  isSensedProvider,
  PROVIDER_CATALOG,
  providerServesRole,
  sellsCredits,
  takesSavedReset,
} from './providers.ts';

test('a model has one name for sessions and one for allowances, and each leads to the other', () => {
  // The last two rows have no other name for allowances and must pass through unchanged; toString
  // would fail if the lookup reached inherited properties.
  const names = [
    ['codex', 'openai-codex'],
    ['claude', 'anthropic-claude'],
    ['grok', 'xai'],
    ['copilot', 'github-copilot'],
    ['openrouter', 'openrouter'],
    ['toString', 'toString'],
  ] as const;
  for (const [quota, served] of names) {
    assert.deepEqual(servedModelOf({ provider: quota, id: 'm' }), { provider: served, id: 'm' });
    assert.deepEqual(quotaModelOf({ provider: served, id: 'm' }), { provider: quota, id: 'm' });
    assert.equal(servedModelKey({ provider: quota, id: 'm' }), servedModelKey({ provider: served, id: 'm' }));
  }
  assert.deepEqual(quotaEntryForPiProvider('openai-codex'), { quotaId: 'codex' });
  assert.equal(quotaEntryForPiProvider('openrouter'), undefined);
  // The id holds a slash of its own and must come back whole, not cut at it.
  const nested = { provider: 'openrouter', id: 'moon/shot-2' };
  assert.deepEqual(modelOfKey(offeringKey(nested)), nested);
  assert.equal(modelOfKey('nothing'), undefined);
});

test("a provider is offered, or the person's own", () => {
  assert.ok(isOfferedProvider('kimi-coding') && !isOfferedProvider('cursor'));
  assert.ok(!providerServesRole('cursor', 'steerwright') && providerServesRole('xai', 'steerwright'));
  for (const hostile of ['../../etc', '__proto__', 'constructor', '']) assert.ok(!isOfferedProvider(hostile));
  // The valid one ends in exactly 16 hex digits.
  assert.ok(isCustomApiProvider('zw-custom-0123456789abcdef') && !isCustomApiProvider('zw-custom-../x'));
  // Filtering the whole catalog also catches a flag set on a second provider by mistake.
  assert.deepEqual(
    PROVIDER_CATALOG.filter(({ id }) => takesSavedReset(id)).map(({ id }) => id),
    ['openai-codex'],
  );
  assert.ok(sellsCredits('anthropic-claude') && !sellsCredits('xai'));
  assert.ok(isSensedProvider('xai') && !isSensedProvider('amazon-bedrock'));
});
