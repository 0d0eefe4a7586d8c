/*
 * Draws the gate's band with chips for connecting, and below it a foot that holds the step under
 * way. The chips wait for the accounts, and the local chip also waits for its saved setting. The
 * foot holds either the sign-in step, whose state comes from useConnectStep, or the fields of the
 * local seat, which this component opens and closes by itself. Where both would apply, the sign-in
 * is the one drawn.
 */
import { type ReactNode, useState } from 'react';
import { accountsConnectCancel, gateOrLocal, settingsLocalSeat } from '../../../../shared/i18n/messages.ts';
import { AsideFrame } from '../../accounts/AsideFrame.tsx';
import { ConnectAside } from '../../accounts/ConnectAside.tsx';
import { ConnectChips } from '../../accounts/ConnectChips.tsx';
import { connecting, useConnectStep } from '../../accounts/pageConnecting.ts';
import { useAccounts } from '../../accounts/useAccounts.ts';
import { Button, PlusGlyph } from '../../design/index.ts';
import { LocalSeatFields } from '../../settings/intelligence/LocalSeatSection.tsx';
import { SettingError } from '../../settings/SettingError.tsx';
import { useSettingSave } from '../../settings/useSettingSave.ts';
import { GateBand } from './GateBand.tsx';

/** Connects what the steerwright thinks with on this computer. The step of a sign-in takes the main message's place. */
export function ConnectHere({ title, back }: { readonly title: string; readonly back: ReactNode }) {
  const { value, error } = useAccounts();
  // One hook serves the chip, the fields and their error line. Until its value is there, neither
  // the chip nor the fields are drawn, so the form starts from a saved setting.
  const local = useSettingSave(ambrovex.settings.getLocalOrchestrator);
  const [isLocal, setLocal] = useState(false);
  const { choosing, signIn } = useConnectStep();
  // Either of the two being set is enough to fill the foot with ConnectAside, and there it goes
  // before isLocal.
  const isConnecting = choosing !== null || signIn !== null;
  return (
    <>
      <GateBand title={title} back={back}>
        {value && (
          <ConnectChips firstOnly accounts={value.accounts} providers={value.providers}>
            {local.value && (
              <li>
                <button
                  type="button"
                  className="connect-chip"
                  data-connect-provider="local"
                  onClick={() => {
                    // A connection still under way would keep ConnectAside in the foot and the
                    // local fields out of sight, so it is cancelled before they are asked for.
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
          {isConnecting ? (
            <ConnectAside />
          ) : (
            local.value && (
              <AsideFrame title={settingsLocalSeat()}>
                <LocalSeatFields
                  saved={local.value}
                  saving={local.saving}
                  onSave={(setting) => void local.save(() => ambrovex.settings.setLocalOrchestrator(setting))}
                />
                <SettingError error={local.error} surface="local-seat" />
                <Button variant="ghost" size="sm" onClick={() => setLocal(false)}>
                  {accountsConnectCancel()}
                </Button>
              </AsideFrame>
            )
          )}
        </div>
      )}
    </>
  );
}
