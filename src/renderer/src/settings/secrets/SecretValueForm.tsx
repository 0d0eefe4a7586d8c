/*
 * Takes a new secret's name, place and value, or just a new value for one that exists, and hands
 * them to `put`. The form closes only when the view that comes back shows the saved entry; after
 * anything else it stays open as it was. Closing, by saving, cancelling or Escape, also returns
 * the keyboard to `from`.
 */
import { type FormEvent, useId, useState } from 'react';
import {
  settingsSecretsCancel,
  settingsSecretsExample,
  settingsSecretsName,
  settingsSecretsPlace,
  settingsSecretsSave,
  settingsSecretsSaving,
  settingsSecretsValue,
} from '../../../../shared/i18n/messages.ts';
import type { SecretEntry } from '../../../../shared/records/secretsView.ts';
import { Button, SecretField, TextField } from '../../design/index.ts';
import { closingOnEscape } from '../../settingRows/closingOnEscape.ts';
import type { HeldSecrets } from './useSecrets.ts';

export interface SecretValueFormProps {
  /** The secret whose value it replaces; none for a new one. */
  readonly entry?: SecretEntry;
  readonly secrets: HeldSecrets;
  readonly onClose: () => void;
  /** Finds what has the keyboard once the form has closed. */
  readonly from: string;
}

/** Takes a value by hand. What wasn't saved stays in its fields. */
export function SecretValueForm({ entry, secrets, onClose, from }: SecretValueFormProps) {
  const { view, isBusy, put } = secrets;
  const id = useId();
  // When replacing, the name and place have no fields, yet are still sent along with the new
  // value.
  const [label, setLabel] = useState(entry?.label ?? '');
  const [environment, setEnvironment] = useState(entry?.environment ?? '');
  const [value, setValue] = useState('');
  const close = () => {
    onClose();
    // `from` should match something outside the form; when nothing matches, the focus is not
    // moved.
    document.querySelector<HTMLElement>(from)?.focus();
  };
  // A name of spaces is no name, but a value of spaces counts, and the value is sent untrimmed.
  const isWhole = label.trim() !== '' && value !== '';
  const save = async (event: FormEvent) => {
    event.preventDefault();
    // The submit button is only `aria-disabled`, so a click or Enter still arrives here.
    if (!isWhole || isBusy) return;
    // Taken before `put`, to tell a new revision from those already there.
    const known = new Set(view?.entries.map(({ revision }) => revision));
    // A new secret is sent without `ref` or expected revision, and a blank place is left out.
    const after = await put({
      ...(entry && { ref: entry.ref, expectedVersion: entry.version, expectedRevision: entry.revision }),
      ...{ label: label.trim(), value },
      ...(environment.trim() !== '' && { environment: environment.trim() }),
    });
    // If r1 and r2 were known, replacing needs this `ref` with another revision, such as r3. A new
    // secret has no `ref` to look for yet, so its trimmed name is matched.
    const isSaved = after?.entries.some(
      ({ ref, label: saved, revision }) =>
        !known.has(revision) && (entry ? ref === entry.ref : saved === label.trim()),
    );
    if (isSaved) close();
  };
  return (
    <form className="secrets-form" onSubmit={save} onKeyDown={closingOnEscape(close)}>
      {!entry && (
        <>
          <label htmlFor={`${id}-name`}>{settingsSecretsName()}</label>
          <TextField
            id={`${id}-name`}
            autoFocus
            placeholder={settingsSecretsExample()}
            value={label}
            onChange={({ target }) => setLabel(target.value)}
          />
          <label htmlFor={`${id}-place`}>{settingsSecretsPlace()}</label>
          <TextField
            id={`${id}-place`}
            value={environment}
            onChange={({ target }) => setEnvironment(target.value)}
          />
        </>
      )}
      <label htmlFor={`${id}-value`}>{settingsSecretsValue()}</label>
      <SecretField id={`${id}-value`} autoFocus={entry !== undefined} value={value} onValue={setValue} />
      <div className="secrets-buttons">
        <Button type="submit" variant="primary" size="sm" aria-disabled={!isWhole || isBusy}>
          {isBusy ? settingsSecretsSaving() : settingsSecretsSave()}
        </Button>
        <Button size="sm" variant="ghost" onClick={close}>
          {settingsSecretsCancel()}
        </Button>
      </div>
    </form>
  );
}
