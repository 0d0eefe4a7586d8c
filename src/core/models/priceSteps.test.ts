/*
 * Runs priceSteps over accounts and models held in memory, so that one result shows which
 * accounts, models and lengths are left out.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AccountRecord } from '../../shared/records/account.ts';
import { priceSteps } from './priceSteps.ts';

/**
 * The flat model has no steps, and claude/haiku is missing on purpose, so that the runtime knows
 * nothing of it. The 32,000 step is dropped because conversations can't be summarised at that
 * length.
 */
const TIERS: Readonly<Record<string, readonly number[]>> = {
  'xai/grok': [200_000],
  'qwen/plus': [32_000, 128_000, 256_000],
  'openai/flat': [],
};

function accountOf(id: string): AccountRecord {
  return { id, providerId: 'xai', kind: 'api_key', label: id, enabled: true, createdAt: 0 };
}

test('the price steps are those at which a conversation can be summarised, under the names of the levels', async () => {
  const steps = await priceSteps({
    accounts: {
      list: () => ['works', 'unreadable', 'claude'].map(accountOf),
      // The claude account is dropped by its binding before a runtime is asked for. The unreadable
      // one passes this check and then rejects, which must not cost the working account its steps.
      binding: (id) =>
        id === 'claude' ? { via: 'default-login' } : { via: 'pi-runtime', authPath: '', modelsPath: '' },
      runtimeFor: async (accountId) => {
        if (accountId !== 'works') throw new Error(`${accountId} has no runtime`);
        return {
          getModel: (provider, id) => {
            const tiers = TIERS[`${provider}/${id}`];
            return tiers && { cost: { tiers: tiers.map((inputTokensAbove) => ({ inputTokensAbove })) } };
          },
        };
      },
    },
    modelSlots: {
      view: () => ({
        models: ['xai/grok', 'qwen/plus', 'openai/flat', 'claude/haiku'].map((key) => {
          const [provider = '', id = ''] = key.split('/');
          return { provider, providerLabel: provider, id, label: `The ${id}`, slots: [] };
        }),
        byName: [],
      }),
    },
  });
  assert.deepEqual(steps, [
    { name: 'The grok', tokens: 200_000 },
    { name: 'The plus', tokens: 128_000 },
    { name: 'The plus', tokens: 256_000 },
  ]);
});
