import type { TestContext } from 'node:test';
import { grokHere } from './grokHere.ts';
import { saveAccounts } from './savedAccounts.ts';
import { TalkingHome } from './talkingHome.ts';
import { Vendors } from './vendors.ts';

/** A home that runs on one Grok account, "Harbour", with most of its allowance left and its models known. */
export async function harbourHome(t: Pick<TestContext, 'after'>) {
  const { folder, server } = await grokHere(t);
  const vendors = await Vendors.start(t);
  vendors.accounts.set('key-harbour', { left: [90] });
  saveAccounts(folder, [{ id: 'Harbour', providerId: 'xai', key: 'key-harbour' }]);
  const home = await TalkingHome.start(folder);
  t.after(() => home.core.dispose());
  await home.until(() => home.core.services.accounts.modelsOf('Harbour').length > 0);
  return { home, server, folder };
}
