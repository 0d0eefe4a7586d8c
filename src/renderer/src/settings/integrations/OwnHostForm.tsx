/*
 * Takes the kind and address of a code host that people run themselves and hands them to the
 * shared sign-in step. The form closes at once without waiting for the outcome, as the progress is
 * shown by whoever follows that step. Cancel and Escape close it without starting anything.
 */
import { type FormEvent, useState } from 'react';
import { type ForgeKind, forgeKindName } from '../../../../shared/forge/forgeKinds.ts';
import {
  designCancel,
  settingsIntegrationsHostAddress,
  settingsIntegrationsHostKind,
  settingsProjectsHostsOwnSignIn,
} from '../../../../shared/i18n/messages.ts';
import type { ForgeServerView } from '../../../../shared/records/forges.ts';
import { connecting } from '../../accounts/pageConnecting.ts';
import { Button } from '../../design/index.ts';
import { closingOnEscape } from '../../settingRows/closingOnEscape.ts';
import { SettingSelect } from '../../settingRows/SettingSelect.tsx';
import { NamedField } from './NamedField.tsx';

export interface OwnHostFormProps {
  /**
   * The kinds on offer, one option for each server in the list.
   */
  readonly servers: readonly ForgeServerView[];
  /**
   * Called after a submit as well as on leaving, so it says nothing about success.
   */
  readonly onClose: () => void;
}

/** Begins the sign-in to a code host that people run themselves. */
export function OwnHostForm({ servers, onClose }: OwnHostFormProps) {
  // Read at the first render alone: a list that changes later doesn't move the choice.
  const [kind, setKind] = useState<ForgeKind>(servers[0]?.kind ?? 'gitlab');
  const [address, setAddress] = useState('');
  const submit = (event: FormEvent) => {
    event.preventDefault();
    // An address of spaces counts as empty, just as for the button.
    if (address.trim() === '') return;
    // ' git.example.com ' is passed on as 'git.example.com', together with the chosen kind.
    connecting.signInToHost(address.trim(), kind);
    // The chips show either this form or the sign-in's aside in the same place, so the form has to
    // go for the aside to appear.
    onClose();
  };
  return (
    <form className="integrations-form" data-own-host onSubmit={submit} onKeyDown={closingOnEscape(onClose)}>
      <div className="integrations-buttons">
        <SettingSelect
          label={settingsIntegrationsHostKind()}
          value={kind}
          autoFocus
          onChange={setKind}
          options={servers.map((server) => ({ value: server.kind, label: forgeKindName(server.kind) }))}
        />
      </div>
      <NamedField
        label={settingsIntegrationsHostAddress()}
        dir="ltr"
        placeholder="git.example.com"
        value={address}
        onChange={({ target }) => setAddress(target.value)}
      />
      <div className="integrations-buttons">
        <Button type="submit" variant="primary" disabled={address.trim() === ''}>
          {settingsProjectsHostsOwnSignIn()}
        </Button>
        <Button variant="ghost" onClick={onClose}>
          {designCancel()}
        </Button>
      </div>
    </form>
  );
}
