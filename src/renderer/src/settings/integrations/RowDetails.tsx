/*
 * Draws the controls of one connected service: pause, check, removal, renaming, and the rules and
 * events it has. Each control sends a request and leaves the shown state to the row that the
 * parent passes in next. Pause, check and removal share one request state and one error, while
 * renaming keeps its own beside its form. Removal takes two steps: the first button just opens a
 * question, and the second one sends the request.
 */
import { type FormEvent, useState } from 'react';
import {
  settingsIntegrationsCheck,
  settingsIntegrationsEvents,
  settingsIntegrationsEventsLine,
  settingsIntegrationsEvery,
  settingsIntegrationsKeep,
  settingsIntegrationsName,
  settingsIntegrationsOwnName,
  settingsIntegrationsPause,
  settingsIntegrationsPauseLine,
  settingsIntegrationsRemove,
  settingsIntegrationsRemoveAsk,
  settingsIntegrationsRename,
  settingsIntegrationsRowActions,
} from '../../../../shared/i18n/messages.ts';
import type { IntegrationRow } from '../../../../shared/integrations/integrationsView.ts';
import { Button, Switch } from '../../design/index.ts';
import { closingOnEscape } from '../../settingRows/closingOnEscape.ts';
import { SettingError } from '../../settingRows/SettingError.tsx';
import { useRequest } from '../../settingRows/useRequest.ts';
import { ActionRules } from './ActionRules.tsx';
import { NamedField } from './NamedField.tsx';

export interface RowDetailsProps {
  /**
   * The id of the element on the page, for whoever has to point at these details; the id of the
   * service is in the row.
   */
  readonly id: string;
  readonly row: IntegrationRow;
}

/** All that the captain can set of one service. */
export function RowDetails({ id: place, row }: RowDetailsProps) {
  // The element's id is called place here because the row brings its own id. Pausing and removing
  // go by that id, whereas the check goes by kind.
  const { id, kind, name, paused, actions, events } = row;
  // One state for three actions: a running pause also shows the check button as pending, and a new
  // error appears in the same place whichever action failed.
  const { isBusy, error, run } = useRequest();
  // While the question is open, the button that opened it is not drawn, so there is one button for
  // removal at a time. The question puts the keyboard on the choice that keeps the service, so a
  // hasty Enter removes nothing.
  const [isRemoving, setRemoving] = useState(false);
  return (
    <div id={place} className="integrations-details">
      <fieldset className="integrations-buttons" aria-label={settingsIntegrationsRowActions({ name })}>
        <div className="integrations-pause">
          <Switch
            checked={paused}
            aria-label={settingsIntegrationsPause()}
            onChange={(isPaused) => void run(() => ambrovex.integrations.configure(id, { paused: isPaused }))}
          />
          <span>
            {settingsIntegrationsPause()}
            <small>{settingsIntegrationsPauseLine()}</small>
          </span>
        </div>
        <Button
          size="sm"
          variant="ghost"
          pending={isBusy}
          onClick={() => void run(() => ambrovex.integrations.check(kind))}
        >
          {settingsIntegrationsCheck()}
        </Button>
        {!isRemoving && (
          <Button size="sm" variant="ghost" danger onClick={() => setRemoving(true)}>
            {settingsIntegrationsRemove()}
          </Button>
        )}
      </fieldset>
      {isRemoving && (
        // biome-ignore lint/a11y/noStaticElementInteractions: Escape leaves the question from any of its buttons.
        <div className="integrations-question" onKeyDown={closingOnEscape(() => setRemoving(false))}>
          <p>{settingsIntegrationsRemoveAsk({ name })}</p>
          <Button autoFocus size="sm" variant="ghost" onClick={() => setRemoving(false)}>
            {settingsIntegrationsKeep()}
          </Button>
          <Button
            size="sm"
            danger
            pending={isBusy}
            onClick={() => void run(() => ambrovex.integrations.remove(id))}
          >
            {settingsIntegrationsRemove()}
          </Button>
        </div>
      )}
      <SettingError error={error} surface={`integration-${id}-details`} />
      <Rename key={name} id={id} name={name} />
      {actions.length > 0 && <ActionRules row={row} />}
      {events.length > 0 && (
        <section className="integrations-events">
          <h3>{settingsIntegrationsEvents()}</h3>
          <p>{settingsIntegrationsEventsLine()}</p>
          <ul>
            {events.map((event) => (
              <li key={event.name}>
                {event.label} <small>{settingsIntegrationsEvery({ count: event.every })}</small>
              </li>
            ))}
          </ul>
        </section>
      )}
    </div>
  );
}

/**
 * Drawn with the name as its key: when the row comes back with another name, React builds the form
 * anew, and the field starts from that name.
 */
function Rename({ id, name }: { readonly id: string; readonly name: string }) {
  // Starts from the name and then belongs to the person typing; without the key above, a later
  // name wouldn't reach it.
  const [words, setWords] = useState(name);
  const { isBusy, error, run } = useRequest();
  // A text sets the name, and null gives up the captain's own one.
  const rename = (own: string | null) => void run(() => ambrovex.integrations.configure(id, { name: own }));
  const submit = (event: FormEvent) => {
    event.preventDefault();
    // With the name 'Mail', the text ' Mail ' sends nothing and ' Work mail ' sends 'Work mail'.
    // The button is disabled by the same test.
    if (words.trim() !== '' && words.trim() !== name) rename(words.trim());
  };
  return (
    <form className="integrations-rename" onSubmit={submit}>
      <NamedField
        label={settingsIntegrationsName()}
        size="sm"
        maxLength={64}
        value={words}
        onChange={({ target }) => setWords(target.value)}
      />
      <Button
        type="submit"
        size="sm"
        pending={isBusy}
        disabled={words.trim() === '' || words.trim() === name}
      >
        {settingsIntegrationsRename()}
      </Button>
      <Button size="sm" variant="ghost" onClick={() => rename(null)}>
        {settingsIntegrationsOwnName()}
      </Button>
      <SettingError error={error} surface={`integration-${id}-name`} />
    </form>
  );
}
