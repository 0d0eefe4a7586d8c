import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathSegment } from '../../src/core/common/pathSegment.ts';

export interface SavedAccount {
  readonly id: string;
  readonly providerId: string;
  /** Its key; with `refresh` the access of a subscription's sign-in. */
  readonly key: string;
  readonly refresh?: string;
  /** Whom the sign-in belongs to, as the provider names them. */
  readonly owner?: string;
}

/** The folder of an account in a data folder. */
export function accountFolder(
  folder: string,
  { id, providerId }: Pick<SavedAccount, 'id' | 'providerId'>,
): string {
  return join(folder, 'accounts', pathSegment(providerId), pathSegment(id));
}

/** Writes accounts into a data folder, as an earlier run of the app left them. Each is named by its id. */
export function saveAccounts(folder: string, accounts: readonly SavedAccount[]): void {
  for (const account of accounts) {
    const { providerId, key, refresh, owner } = account;
    const store = accountFolder(folder, account);
    mkdirSync(store, { recursive: true });
    const credential = refresh
      ? { type: 'oauth', access: key, refresh, expires: Date.now() + 86_400_000, accountId: owner }
      : { type: 'api_key', key };
    writeFileSync(join(store, 'auth.json'), JSON.stringify({ [providerId]: credential }));
  }
  const rows = accounts.map(({ id, providerId, refresh }, place) => ({
    id,
    providerId,
    label: id,
    kind: refresh ? 'subscription_oauth' : 'api_key',
    enabled: true,
    createdAt: place,
  }));
  const registry = { version: 1, accounts: rows, pins: {} };
  writeFileSync(join(folder, 'accounts', 'registry.json'), JSON.stringify(registry));
}
