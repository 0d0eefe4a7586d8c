/*
 * Checks how model ids are grouped into families, which generation leads each, and when a family
 * counts as gone.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { catalogDigest, familyHeads, listedIds, vanishedFamilies } from './modelListing.ts';

const of =
  (provider: string) =>
  (...ids: readonly string[]) =>
    ids.map((id) => ({ provider, id }));
const codex = of('openai-codex');
const claude = of('anthropic-claude');

test('a list has one row for each family, at its newest generation', () => {
  // Served ids, then the expected heads. Versions compare as numbers, so 4-11 beats 4-3, and an
  // undated id beats its dated snapshots.
  const cases = [
    ['gpt-5.7-sol gpt-6.1-sol gpt-6-sol gpt-6-luna', 'gpt-6.1-sol gpt-6-luna'],
    ['claude-haiku-4-5-20251001 claude-haiku-5-5 claude-haiku-4-5', 'claude-haiku-5-5'],
    ['claude-opus-4-5-20251101 claude-opus-4-5 claude-opus-4-5-20260101', 'claude-opus-4-5'],
    ['grok-4.6 grok-4.7 grok-4 grok-build-0.1', 'grok-4.7 grok-build-0.1'],
    ['gpt-4-3 gpt-4-11 gpt-4-1', 'gpt-4-11'],
    ['gpt-4o-2024-08-06 gpt-4o gpt-4o-2024-11-20', 'gpt-4o'],
  ] as const;
  for (const [served, listed] of cases) {
    // A map keeps a key's first place when its value is replaced, so heads come in the order their
    // families first appeared.
    const heads = [...familyHeads(codex(...served.split(' '))).values()];
    assert.equal(heads.map(({ id }) => id).join(' '), listed);
  }
  // The provider is part of the family, so 4.7 from one doesn't displace 4.6 from another.
  const both = [...codex('grok-4.6'), ...of('xai')('grok-4.7')];
  assert.deepEqual([...listedIds(both)], ['openai-codex/grok-4.6', 'xai/grok-4.7']);
});

test('a family is gone only when no generation of it is left', () => {
  const before = claude('claude-opus-4-8', 'claude-opus-5', 'claude-mythos-5');
  // Opus 5.5 keeps its family alive although both earlier ids are gone.
  assert.deepEqual(vanishedFamilies(before, claude('claude-opus-5-5')), claude('claude-mythos-5'));
  assert.equal(catalogDigest(before), catalogDigest([...before, ...before].toReversed()));
});
