import { isCustomApiProvider } from '../../shared/providers.ts';
import type { ModelRuntime } from '../pi/modelRuntime.ts';
import type { SessionBinding } from '../session/contract.ts';
import type { AccountVault } from './accountVault.ts';

export interface BindingGround {
  readonly accounts: Pick<AccountVault, 'binding' | 'runtimeFor'>;
  /** The in-process runtime of no account. */
  readonly baseRuntime: () => Promise<ModelRuntime>;
}

/** What a conversation on the account runs on; without one, what serves the provider without any. */
export async function sessionBinding(
  { accounts, baseRuntime }: BindingGround,
  accountId: string | null,
  providerId: string,
): Promise<SessionBinding> {
  if (accountId !== null) {
    if (accounts.binding(accountId)?.via === 'default-login') return { backend: 'claude', accountId };
    return { backend: 'pi', runtime: await accounts.runtimeFor(accountId), accountId };
  }
  if (isCustomApiProvider(providerId)) {
    throw new Error('This custom model needs its checked connection; it cannot use another account.');
  }
  return { backend: 'pi', runtime: await baseRuntime() };
}
