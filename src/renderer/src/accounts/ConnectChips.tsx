/*
 * Draws a chip for each provider, either as a button that connects an account or as the account
 * already connected. The accounts decide which of the two it is, and the shared connecting step
 * decides whether a button is busy. A press only starts the connecting; the steps after it are
 * drawn elsewhere from that same shared state.
 */
import type { ReactNode } from 'react';
import {
  accountsAddAnother,
  accountsConnecting,
  accountsConnectProvider,
  accountsWays,
} from '../../../shared/i18n/messages.ts';
import { wordSaid } from '../../../shared/i18n/said.ts';
import { CLAUDE_PROVIDER_ID, providerOf } from '../../../shared/providers.ts';
import type { AccountView, ProviderView } from '../../../shared/records/account.ts';
import { PlusGlyph, useRestWords } from '../design/index.ts';
import { ConnectedAccount } from './ConnectedAccount.tsx';
import { connecting, useConnectStep } from './pageConnecting.ts';
import { whyUnavailable } from './whyUnavailable.ts';
import './ConnectChips.css';

export interface ConnectChipsProps {
  readonly providers: readonly ProviderView[];
  readonly accounts: readonly AccountView[];
  /** A connected provider keeps its chip's place and takes no further account. */
  readonly firstOnly?: boolean;
  /** Further ways to something that thinks, after the providers. */
  readonly children?: ReactNode;
}

/** One button for each provider, which connects an account of it. */
export function ConnectChips({ providers, accounts, firstOnly = false, children }: ConnectChipsProps) {
  return (
    <ul className="connect-chips" aria-label={accountsWays()}>
      {providers.map((provider) => {
        // Accounts that aren't connected don't count, so their provider still offers a first
        // connection. With several connected, the first in the list stands for the provider.
        const account = accounts.find(({ providerId, connected }) => connected && providerId === provider.id);
        // A computer has one Claude login, and so one account.
        const isWhole = firstOnly || provider.id === CLAUDE_PROVIDER_ID;
        return (
          <li key={provider.id}>
            {account && isWhole ? (
              <ConnectedAccount providerId={provider.id} {...whyUnavailable(account, firstOnly)} />
            ) : (
              <ConnectChip provider={provider} isAnother={account !== undefined} />
            )}
          </li>
        );
      })}
      {children}
    </ul>
  );
}

function ConnectChip({
  provider,
  isAnother,
}: {
  readonly provider: ProviderView;
  readonly isAnother: boolean;
}) {
  const { id, name, unavailable } = provider;
  const { signIn } = useConnectStep();
  const { trigger, words } = useRestWords<HTMLButtonElement>(unavailable?.detail);
  // Only a running sign-in makes the chip busy; after a failure or an expired code it can be
  // pressed again.
  const isConnecting = signIn?.state === 'running' && signIn.target.providerId === id;
  // A provider without any way to sign in keeps its chip, but the chip does nothing.
  const isOff = provider.signIn.length === 0;
  // Why a provider is unavailable goes before its usual note, and the usual note is left out once
  // an account is connected.
  const note = unavailable?.note ?? (isAnother ? undefined : noteOf(id));
  const label = isAnother
    ? accountsAddAnother({ provider: name })
    : accountsConnectProvider({ provider: name });
  return (
    <>
      <button
        {...trigger}
        type="button"
        className="connect-chip"
        data-connect-provider={id}
        aria-disabled={isOff || isConnecting}
        onClick={() => {
          // aria-disabled leaves the button focusable, so its words can still be reached, but it
          // doesn't stop clicks. This check does.
          if (!isOff && !isConnecting) connecting.connect(provider);
        }}
      >
        <PlusGlyph size={14} />
        <span className="connect-chip-words">
          <span>{isConnecting ? accountsConnecting() : label}</span>
          {note && <small>{note}</small>}
        </span>
      </button>
      {words}
    </>
  );
}

/**
 * Gives undefined for an unknown provider as well as for one without a note, and then no small
 * line is drawn.
 */
function noteOf(providerId: string): string | undefined {
  const note = providerOf(providerId)?.signInNote;
  return note && wordSaid({ m: note });
}
