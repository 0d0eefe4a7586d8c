import type { AccountView, ProviderView } from '../../../shared/records/account.ts';
import { type HeldSetting, useSettingSave } from '../settingRows/useSettingSave.ts';

export interface Accounts {
  readonly accounts: readonly AccountView[];
  readonly providers: readonly ProviderView[];
}

export interface HeldAccounts extends HeldSetting<Accounts> {
  /** Changes an account, and shows all of them as they are then; false when it was refused. */
  readonly change: (request: () => Promise<unknown>) => Promise<boolean>;
}

/** The person's accounts and the providers that can be connected, kept in step with the home. */
export function useAccounts(): HeldAccounts {
  const setting = useSettingSave(readAccounts, {
    follow: ({ refresh }) => ambrovex.models.onChanged(() => void refresh()),
  });
  return {
    ...setting,
    change: (request) =>
      setting.save(async () => {
        await request();
        return readAccounts();
      }),
  };
}

async function readAccounts(): Promise<Accounts> {
  const [accounts, providers] = await Promise.all([ambrovex.accounts.list(), ambrovex.accounts.providers()]);
  return { accounts, providers };
}
