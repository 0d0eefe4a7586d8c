/*
 * Takes one custom connection through a whole test core, from saved with an unchecked model to
 * checked, and reads the first-run view through the dispatcher before and after.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ModelServer } from '../../../test/standins/modelServer.ts';
import { passChecks } from '../../../test/standins/ownEndpoint.ts';
import { testCore } from '../../../test/standins/testCore.ts';

test('a steerwright whose own model only needs a check is not asked for a subscription', async (t) => {
  const server = await ModelServer.start();
  t.after(() => server.close());
  passChecks(server, 'Aye.');
  const core = await testCore(t);
  const { customConnections, accounts, settings } = core.services;
  const view = async () => {
    const { gateOpen, freshCheck } = await core.dispatch('amx:app:first-run', []);
    return [gateOpen, freshCheck?.label, freshCheck?.models];
  };
  const { draftId = '' } = await customConnections.prepare({
    label: 'Harbour',
    baseUrl: `${server.url}/v1`,
    protocol: 'openai-completions',
    credential: { kind: 'bearer', key: 'k' },
    headers: [],
    models: [{ id: 'm1', context: 64_000, output: 4_000 }],
  });
  const id = await customConnections.save(draftId, true);
  // The view finds a connection to check only through an enabled account of the provider that the
  // steerwright's model names, so this step and the model setting must both precede the first
  // look.
  accounts.setEnabled(id, true);
  const provider = accounts.get(id)?.providerId ?? '';
  settings.setSteerwrightModel({ provider, id: 'm1' });
  assert.deepEqual(await view(), [true, 'Harbour', ['m1']]);
  // Once the gate is closed the view carries no `freshCheck`, hence the two undefined values.
  await core.dispatch('amx:accounts:custom:recheck', [id]);
  assert.deepEqual(await view(), [false, undefined, undefined]);
});
