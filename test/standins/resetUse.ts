import { startCore } from '../../src/core/index.ts';
import { testHost } from './testCore.ts';

/** As a program of its own: an app whose captain asks for a saved reset of an account. */
const [folder, accountId] = process.argv.slice(2);
if (import.meta.main && folder && accountId) {
  const core = await startCore(testHost(folder));
  await core.dispatch('amx:accounts:use-saved-reset', [accountId]);
}
