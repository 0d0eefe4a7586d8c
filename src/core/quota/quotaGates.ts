/*
 * Tells whether something a task waits for can come back, and whether it is back now. Both
 * questions first resolve the reference into accounts, with models when it names a level; the
 * second then tests these against connection, service and the latest reading. Nothing is cached,
 * so each call sees the accounts, levels and reading of that moment.
 */
import { allowanceSpent } from '../../shared/allowance/bands.ts';
import { servedProviderOf } from '../../shared/modelNames.ts';
import { type Slot, slotSchema } from '../../shared/records/modelSlotsView.ts';
import type { AccountReader } from '../accounts/accountReader.ts';
import type { AccountVault } from '../accounts/accountVault.ts';
import type { ModelRef } from '../session/contract.ts';
import { allowanceOf } from './modelsCatalog.ts';
import type { Quota, QuotaGates } from './quota.ts';

const LEVEL_PREFIX = 'bucket:';

export interface QuotaGatesOptions {
  readonly accounts: Pick<AccountReader<unknown>, 'list' | 'connectedSync' | 'servesSync'> &
    Pick<AccountVault, 'modelsOf'>;
  /** The models that need no account, and serve always. */
  readonly unbound: () => readonly ModelRef[];
  readonly levels: () => (model: ModelRef) => readonly Slot[];
  readonly quota: Pick<Quota, 'latest'>;
  readonly now: () => number;
}

/** An account with the model that a scope asks of it; any model where the scope is a provider. */
interface ScopedAccount {
  /** None for a model that needs none. */
  readonly accountId?: string;
  readonly modelId?: string;
}

/** What tasks wait for that go on once an allowance is back. */
export function createQuotaGates({ accounts, unbound, levels, quota, now }: QuotaGatesOptions): QuotaGates {
  const inScope = (ref: string): readonly ScopedAccount[] => {
    // Disabled accounts count for neither question. Disconnected ones still make a reference
    // valid, since connection is tested only in `serves`.
    const usable = accounts.list().filter(({ enabled }) => enabled);
    if (!ref.startsWith(LEVEL_PREFIX)) {
      const provider = servedProviderOf(ref);
      return usable.flatMap(({ id, providerId }) => (providerId === provider ? { accountId: id } : []));
    }
    // A name that the schema refuses yields an empty scope, so the reference is invalid and never
    // clears.
    const level = slotSchema.safeParse(ref.slice(LEVEL_PREFIX.length)).data;
    if (level === undefined) return [];
    const levelsOf = levels();
    const isThere = (model: ModelRef) => levelsOf(model).includes(level);
    return [
      ...unbound()
        .filter(isThere)
        .map((model) => ({ modelId: model.id })),
      ...usable.flatMap(({ id }) =>
        accounts
          .modelsOf(id)
          .filter(isThere)
          .map((model) => ({ accountId: id, modelId: model.id })),
      ),
    ];
  };
  const serves = ({ accountId, modelId }: ScopedAccount): boolean => {
    // A model that needs no account has no allowance to run out of, so it clears its level at
    // once.
    if (accountId === undefined) return true;
    if (!accounts.connectedSync(accountId) || !accounts.servesSync(accountId)) return false;
    const row = quota.latest()?.providers.find((one) => one.accountId === accountId);
    // An account without a row counts as not spent: a task isn't held back for want of a reading.
    return row === undefined || !allowanceSpent(allowanceOf(row, modelId, now()));
  };
  return {
    quotaGateRefValid: (ref) => inScope(ref).length > 0,
    // `some` is false for an empty scope.
    quotaGateCleared: (ref) => inScope(ref).some(serves),
  };
}
