/*
 * Draws the chips for connecting an account, a custom API or a local model, and below them the
 * step that the chosen way needs. Two hooks read the accounts and the local model, and the chips
 * wait for both. What the foot shows comes from two places: the page's shared connecting state for
 * sign-ins, and a flag held here for the local model.
 */
import { type ReactNode, useState } from 'react';
import { gateOrLocal } from '../../../shared/i18n/messages.ts';
import { ConnectAside } from '../accounts/ConnectAside.tsx';
import { ConnectChips } from '../accounts/ConnectChips.tsx';
import { CustomApiChip } from '../accounts/customApi/CustomApiChip.tsx';
import { connecting, useConnectStep } from '../accounts/pageConnecting.ts';
import { useAccounts } from '../accounts/useAccounts.ts';
import { PlusGlyph } from '../design/index.ts';
import { SettingError } from '../settingRows/SettingError.tsx';
import { GateBand } from './GateBand.tsx';
import { LocalStep, useLocalModel } from './LocalStep.tsx';

export interface ConnectHereProps {
  readonly title: string;
  readonly back: ReactNode;
  /** What stands before the ways to connect something. */
  readonly first?: ReactNode;
}

/** Connects what the steerwright thinks with on this computer. The step of a sign-in takes the main message's place. */
export function ConnectHere({ title, back, first }: ConnectHereProps) {
  const { value, error } = useAccounts();
  const local = useLocalModel();
  // Cleared by closing the local step. A sign-in that starts while it is set covers that step,
  // which comes back when the sign-in ends.
  const [isLocal, setLocal] = useState(false);
  const { choosing, signIn } = useConnectStep();
  const isConnecting = choosing !== null || signIn !== null;
  // Every way is there at once, so that none moves away from the pointer.
  const isRead = value !== null && (local.value !== null || local.error !== null);
  return (
    <>
      <GateBand title={title} back={back}>
        {first}
        {isRead && (
          <ConnectChips firstOnly accounts={value.accounts} providers={value.providers}>
            <CustomApiChip />
            {local.value?.setting && (
              <li>
                <button
                  type="button"
                  className="connect-chip"
                  data-connect-provider="local"
                  onClick={() => {
                    // The foot prefers a sign-in to the local step, so one under way has to end
                    // first. Otherwise this press would set the flag and the foot would go on
                    // showing the sign-in.
                    connecting.cancel();
                    setLocal(true);
                  }}
                >
                  <PlusGlyph size={14} />
                  {gateOrLocal()}
                </button>
              </li>
            )}
          </ConnectChips>
        )}
        <SettingError error={error} surface="subscriptions" />
      </GateBand>
      {(isConnecting || isLocal) && (
        <div className="gate-foot">
          {isConnecting ? <ConnectAside /> : <LocalStep model={local} onClose={() => setLocal(false)} />}
        </div>
      )}
    </>
  );
}
