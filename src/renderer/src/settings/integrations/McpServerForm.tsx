/*
 * Shows a button that opens a form for an MCP server, and adds the server with a sign-in on
 * submit. Whether the form is open and what it holds are one state: null is closed, an object is
 * open with its two texts. A request from outside can open it empty or filled in, but sending
 * always takes a submit. Success closes the form; a failure leaves it open with its texts and the
 * error.
 */
import { type FormEvent, useEffect, useRef, useState } from 'react';
import {
  designCancel,
  settingsIntegrationsMcpAdd,
  settingsIntegrationsMcpAdding,
  settingsIntegrationsMcpLine,
  settingsIntegrationsMcpRuns,
  settingsIntegrationsMcpRunsLine,
  settingsIntegrationsName,
} from '../../../../shared/i18n/messages.ts';
import { INTEGRATION_KIND_NAMES } from '../../../../shared/integrations/integrationsView.ts';
import { Button } from '../../design/index.ts';
import { closingOnEscape } from '../../settingRows/closingOnEscape.ts';
import { SettingError } from '../../settingRows/SettingError.tsx';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { useRequest } from '../../settingRows/useRequest.ts';
import { NamedField } from './NamedField.tsx';
import { useFocusBack } from './useFocusBack.ts';

/** Before what a card fills in. */
const FILLED_IN = 'mcp?';

/** Adds any MCP server. What a card suggests only fills in the form: the captain reads it and presses the button. */
export function McpServerForm({
  asked,
  problem,
}: {
  /**
   * Either 'mcp' for an empty form or 'mcp?' followed by a query with name and runs; other values
   * leave the form as it is.
   */
  readonly asked: string | null;
  /**
   * Takes the place of the usual line of the row while it is there.
   */
  readonly problem: string | undefined;
}) {
  const [server, setServer] = useState<{ readonly name: string; readonly runs: string } | null>(null);
  const { isBusy, error, run } = useRequest();
  const form = useRef<HTMLFormElement>(null);
  useEffect(() => {
    if (asked === 'mcp') setServer({ name: '', runs: '' });
    if (!asked?.startsWith(FILLED_IN)) return;
    // For 'mcp?name=Notes&runs=npx%20notes' the first four characters go, and the rest reads as
    // the name 'Notes' and the runs text 'npx notes'. A part that isn't given becomes an empty
    // text, which keeps the button disabled.
    const given = new URLSearchParams(asked.slice(FILLED_IN.length));
    setServer({ name: given.get('name') ?? '', runs: given.get('runs') ?? '' });
  }, [asked]);
  const isOpen = server !== null;
  // Depends on whether the form is open and not on its texts: otherwise each typed letter would
  // send the keyboard back to the first field.
  useEffect(() => {
    if (isOpen) form.current?.querySelector('input')?.focus();
  }, [isOpen]);
  const opener = useFocusBack<HTMLButtonElement>(isOpen);
  // What is being added ends first, and says so.
  const close = () => (isBusy ? void ambrovex.integrations.cancelSignIn() : setServer(null));
  // The defaults serve the closed state, where there is no server to read from.
  const { name = '', runs = '' } = server ?? {};
  const isWhole = name.trim() !== '' && runs.trim() !== '';
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    // The same test as on the button, repeated so that no submit gets past it while a request
    // runs.
    if (!isWhole || isBusy) return;
    // Trimmed just here, so that spaces can be typed freely in the fields.
    const added = { name: name.trim(), runs: runs.trim() };
    if (await run(() => ambrovex.integrations.add(added, { signIn: true }))) setServer(null);
  };
  return (
    <SettingRow
      name="add-mcp"
      title={INTEGRATION_KIND_NAMES.mcp}
      line={problem ?? settingsIntegrationsMcpLine()}
      below={
        isOpen && (
          <form
            ref={form}
            className="integrations-form"
            data-mcp-form
            onSubmit={(event) => void submit(event)}
            onKeyDown={closingOnEscape(close)}
          >
            <NamedField
              label={settingsIntegrationsName()}
              maxLength={64}
              value={name}
              onChange={({ target }) => setServer({ name: target.value, runs })}
            />
            <NamedField
              label={settingsIntegrationsMcpRuns()}
              note={settingsIntegrationsMcpRunsLine()}
              dir="ltr"
              spellCheck={false}
              maxLength={2_048}
              value={runs}
              onChange={({ target }) => setServer({ name, runs: target.value })}
            />
            <SettingError error={error} surface="add-mcp" />
            <div className="integrations-buttons">
              <Button type="submit" variant="primary" disabled={!isWhole || isBusy}>
                {isBusy ? settingsIntegrationsMcpAdding() : settingsIntegrationsMcpAdd()}
              </Button>
              <Button variant="ghost" onClick={close}>
                {designCancel()}
              </Button>
            </div>
          </form>
        )
      }
    >
      {!isOpen && (
        <Button ref={opener} size="sm" data-mcp-add onClick={() => setServer({ name: '', runs: '' })}>
          {settingsIntegrationsMcpAdd()}
        </Button>
      )}
    </SettingRow>
  );
}
