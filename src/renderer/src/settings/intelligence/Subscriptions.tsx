/*
 * Lists the connected model accounts with their allowance readings, and offers ways to add one or
 * read the allowances again. Accounts and quota come from two separate sources and are joined by
 * account id, so an account row can be drawn before its reading exists. A refresh puts its
 * snapshot into the held quota and then tells the parent. The area for connecting opens when there
 * is no account, when the person asks for it, or when a new connection is already under way.
 */
import { useState } from 'react';
import {
  designRetry,
  settingsSubscriptions,
  settingsSubscriptionsAdd,
  settingsSubscriptionsEmpty,
  settingsSubscriptionsRefresh,
  settingsSubscriptionsRefreshing,
  settingsSubscriptionsRetrying,
} from '../../../../shared/i18n/messages.ts';
import { isCustomApiProvider } from '../../../../shared/providers.ts';
import type { QuotaSnapshotView } from '../../../../shared/records/quota.ts';
import { ConnectAside } from '../../accounts/ConnectAside.tsx';
import { ConnectChips } from '../../accounts/ConnectChips.tsx';
import { CustomApiChip } from '../../accounts/customApi/CustomApiChip.tsx';
import { useConnectStep } from '../../accounts/pageConnecting.ts';
import { useAccounts } from '../../accounts/useAccounts.ts';
import { failureWords } from '../../common/failureWords.ts';
import { Button, PlusGlyph } from '../../design/index.ts';
import { SettingError } from '../../settingRows/SettingError.tsx';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';
import { useSettingSave } from '../../settingRows/useSettingSave.ts';
import { AccountRow } from './AccountRow.tsx';
import './Subscriptions.css';

export interface SubscriptionsProps {
  readonly steerwrightAccount: string | null;
  /** A model of the person's own answers, which needs no account. */
  readonly isServed: boolean;
  /** Every allowance was read again, and with it what the accounts offer. */
  readonly onRefreshed: () => void;
}

/** The person's model accounts, and the way to connect another. */
export function Subscriptions({ steerwrightAccount, isServed, onRefreshed }: SubscriptionsProps) {
  const { value, error, change, refresh } = useAccounts();
  const [isAdding, setAdding] = useState(false);
  // Snapshots pushed by the main side are applied directly, so the meters move without a new read.
  const quota = useSettingSave(ambrovex.quota.snapshot, {
    follow: ({ apply }) => ambrovex.quota.onSnapshot(apply),
  });
  const { signIn, choosing } = useConnectStep();
  // The person's own servers have a group of their own.
  const accounts = value?.accounts.filter(({ providerId }) => !isCustomApiProvider(providerId)) ?? [];
  // The accounts list is empty both before reading and when there are none, so value is checked
  // too. Custom API accounts are left out of this list, but they still hold back the empty words,
  // which look at value.accounts.
  const isEmpty = value !== null && accounts.length === 0;
  // A sign-in that names an account renews that account, and one to a code host adds no model
  // account. With no sign-in at all this is true as well, which is why the next line tests signIn
  // for null.
  const signsInAnew = signIn?.target.accountId === undefined && signIn?.target.type !== 'code-host';
  const addsNew = choosing !== null || (signIn !== null && signsInAnew);
  return (
    <SettingGroup
      title={settingsSubscriptions()}
      aside={
        <div className="subscriptions-controls">
          {quota.value && accounts.length > 0 && (
            <Refresh
              onRead={(snapshot) => {
                // The snapshot is applied first, so this list is already up to date when the
                // parent reads the seat again.
                quota.apply(snapshot);
                onRefreshed();
              }}
            />
          )}
          {accounts.length > 0 && (
            <Button size="sm" aria-expanded={isAdding} onClick={() => setAdding(!isAdding)}>
              <PlusGlyph size={12} />
              {settingsSubscriptionsAdd()}
            </Button>
          )}
        </div>
      }
    >
      {accounts.map((account) => (
        <AccountRow
          key={account.id}
          account={account}
          reading={quota.value?.providers.find(({ accountId }) => accountId === account.id)}
          seatsSteerwright={account.id === steerwrightAccount}
          change={change}
        />
      ))}
      {value && (isEmpty || isAdding || addsNew) && (
        <div ref={isEmpty ? undefined : scrollToNew} className="subscriptions-add">
          {value.accounts.length === 0 && !isServed && <p>{settingsSubscriptionsEmpty()}</p>}
          <ConnectChips accounts={accounts} providers={value.providers}>
            <CustomApiChip />
          </ConnectChips>
          {addsNew && <ConnectAside />}
        </div>
      )}
      {error && (
        <div className="subscriptions-add">
          <SettingError error={error} surface="subscriptions" />
          {value === null && <Retry onRetry={refresh} />}
        </div>
      )}
    </SettingGroup>
  );
}

/** What the person asked for may open under the window's end. */
function scrollToNew(element: HTMLElement | null): void {
  // With 'nearest' the page moves only as far as needed, and not at all if the element is in view.
  // React also calls a ref with null on removal, hence the optional call. Being a module function,
  // it keeps its identity between renders; an inline one would run, and scroll, on each render.
  element?.scrollIntoView({ block: 'nearest' });
}

/** Reads the accounts again, which could not be read. */
function Retry({ onRetry }: { readonly onRetry: () => Promise<void> }) {
  // Local to the button, so the label can tell a retry in progress from the failure before it.
  const [isRunning, setRunning] = useState(false);
  const retry = async () => {
    setRunning(true);
    await onRetry();
    setRunning(false);
  };
  return (
    <Button size="sm" disabled={isRunning} onClick={() => void retry()}>
      {isRunning ? settingsSubscriptionsRetrying() : designRetry()}
    </Button>
  );
}

/** Has every allowance read again. */
function Refresh({ onRead }: { readonly onRead: (snapshot: QuotaSnapshotView) => void }) {
  const [isRunning, setRunning] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const refresh = async () => {
    // The button is marked with aria-disabled only, which doesn't stop clicks, so a second click
    // during a read is dropped here.
    if (isRunning) return;
    setRunning(true);
    setError(null);
    try {
      // The callback runs inside the try, so an error it throws is shown like a failed read.
      onRead(await ambrovex.quota.refresh());
    } catch (failure) {
      setError(failureWords(failure));
    } finally {
      // Runs after success and failure alike; otherwise one failed read would leave the button
      // blocked by the check above.
      setRunning(false);
    }
  };
  return (
    <>
      <SettingError error={error} surface="subscriptions" />
      <Button size="sm" variant="ghost" aria-disabled={isRunning} onClick={() => void refresh()}>
        {isRunning ? settingsSubscriptionsRefreshing() : settingsSubscriptionsRefresh()}
      </Button>
    </>
  );
}
