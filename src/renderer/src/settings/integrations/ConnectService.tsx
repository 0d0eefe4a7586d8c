/*
 * Shows the ways to connect another service, next to the switch of the inbox. The view tells which
 * kinds can be added, and a kind missing there gets no row. What somebody was led to is passed
 * down, so that the matching part can react. The Google row keeps its own small course: set up a
 * client if there is none, then show the notice.
 */
import { useEffect, useState } from 'react';
import {
  settingsIntegrationsConnect,
  settingsIntegrationsGoogleLine,
  settingsIntegrationsGoogleSetUp,
  settingsIntegrationsHostSignIn,
} from '../../../../shared/i18n/messages.ts';
import { INBOX_ID } from '../../../../shared/integrations/inbox.ts';
import type { IntegrationsView } from '../../../../shared/integrations/integrationsView.ts';
import { Button } from '../../design/index.ts';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { GoogleClientSetup } from './GoogleClientSetup.tsx';
import { GoogleNotice } from './GoogleNotice.tsx';
import { hasGoogleClient } from './googleWords.ts';
import { HostChips } from './HostChips.tsx';
import { InboxSwitch } from './InboxSwitch.tsx';
import { McpServerForm } from './McpServerForm.tsx';
import { useFocusBack, useFocusOnRow } from './useFocusBack.ts';

export interface ConnectServiceProps {
  readonly view: IntegrationsView;
  /** The kind that somebody was led to, or "mcp?…" with what fills in its form. */
  readonly asked: string | null;
}

/** The ways to connect one more service, and the switch of the captain's own command. */
export function ConnectService({ view: { integrations, addable }, asked }: ConnectServiceProps) {
  // Undefined when this kind cannot be added, which leaves its row out below.
  const google = addable.find(({ kind }) => kind === 'google');
  const mcp = addable.find(({ kind }) => kind === 'mcp');
  return (
    <SettingGroup title={settingsIntegrationsConnect()}>
      {google && <AddGoogle adding={google} isAsked={asked === 'google'} />}
      {mcp && <McpServerForm asked={asked} problem={mcp.problem} />}
      <HostChips />
      <InboxSwitch row={integrations.find(({ id }) => id === INBOX_ID)} isAsked={asked === 'inbox'} />
    </SettingGroup>
  );
}

interface AddGoogleProps {
  readonly adding: IntegrationsView['addable'][number];
  readonly isAsked: boolean;
}

function AddGoogle({ adding: { name, client }, isAsked }: AddGoogleProps) {
  // Where the course begins: with a client already there, the set-up is skipped.
  const first = hasGoogleClient(client) ? 'notice' : 'set-up';
  // Null means closed: then the buttons show, and otherwise the panel of the step does.
  const [step, setStep] = useState<'notice' | 'set-up' | null>(null);
  // Runs again when first changes. If the row is still asked for and a client turns up, the step
  // moves from 'set-up' to 'notice'.
  useEffect(() => {
    if (isAsked) setStep(first);
  }, [isAsked, first]);
  // The button that takes this ref is not rendered while a step is open, and comes back when the
  // step closes.
  const opener = useFocusBack<HTMLButtonElement>(step !== null);
  useFocusOnRow(step !== null, 'google');
  // Closing leaves first alone, so the next press starts from whatever the client then allows.
  // Keeping a client, however, goes straight to 'notice' without waiting for a new view.
  const close = () => setStep(null);
  return (
    <SettingRow
      name="add-google"
      title={name}
      line={settingsIntegrationsGoogleLine()}
      below={
        step &&
        (step === 'notice' ? (
          <GoogleNotice onClose={close} />
        ) : (
          <GoogleClientSetup onClose={close} onKept={() => setStep('notice')} />
        ))
      }
    >
      {!step && (
        <>
          {first === 'notice' && (
            <Button size="sm" variant="ghost" onClick={() => setStep('set-up')}>
              {settingsIntegrationsGoogleSetUp()}
            </Button>
          )}
          <Button ref={opener} size="sm" data-google-add onClick={() => setStep(first)}>
            {first === 'notice'
              ? settingsIntegrationsHostSignIn({ host: name })
              : settingsIntegrationsGoogleSetUp()}
          </Button>
        </>
      )}
    </SettingRow>
  );
}
