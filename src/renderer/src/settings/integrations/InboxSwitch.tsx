/*
 * Turns the inbox integration on and off and lists the automations that start from its events. The
 * row is the whole state of the switch: no row means off, a paused row also shows as off, and an
 * unpaused one as on. Requests go through one runner whose error shows in the setting row, while
 * the new position comes with the next row from the parent. Each listed rule has a button that
 * leads to the automation settings.
 */
import { useEffect, useRef } from 'react';
import {
  settingsIntegrationsInboxLine,
  settingsIntegrationsListening,
  settingsIntegrationsOpenRule,
} from '../../../../shared/i18n/messages.ts';
import { INBOX_ID } from '../../../../shared/integrations/inbox.ts';
import {
  INTEGRATION_KIND_NAMES,
  type IntegrationRow,
} from '../../../../shared/integrations/integrationsView.ts';
import type { AutomationRule } from '../../../../shared/records/automation.ts';
import { CAPTAIN_COMMAND } from '../../../../shared/records/through.ts';
import { automationTitle } from '../../../../shared/words/automations.ts';
import { Button, Switch } from '../../design/index.ts';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { useRequest } from '../../settingRows/useRequest.ts';
import { shellStore } from '../../state/shell.ts';
import { useAutomations } from '../automation/useAutomations.ts';

/**
 * The parent owns the row; this component keeps no copy of it.
 */
export interface InboxSwitchProps {
  /** There while it is on. */
  readonly row: IntegrationRow | undefined;
  /**
   * Turning true moves the keyboard to the switch.
   */
  readonly isAsked: boolean;
}

/** The switch of the captain's own command, with the automations that its notes reach. */
export function InboxSwitch({ row, isAsked }: InboxSwitchProps) {
  const { error, run } = useRequest();
  const { list } = useAutomations();
  // A list that can't be read is not an empty one: it leaves what is shown.
  const rules = (list?.rules ?? []).filter(
    ({ spec }) => row !== undefined && spec.kind === 'event' && spec.integration === INBOX_ID,
  );
  // Wraps the setting row so that the switch can be found without a ref of its own.
  const place = useRef<HTMLDivElement>(null);
  // Runs again just when the flag changes, so later renders don't pull the keyboard back to the
  // switch.
  useEffect(() => {
    if (isAsked) place.current?.querySelector<HTMLElement>('[role=switch], input')?.focus();
  }, [isAsked]);
  // Without a row there is no given name yet, so the name of the kind stands in.
  const title = row?.name ?? INTEGRATION_KIND_NAMES.inbox;
  // Three cases: off removes the integration and doesn't pause it; on with a paused row lifts the
  // pause; on without a row signs in and so creates the connection.
  const turn = (isOn: boolean) =>
    void run(() => {
      const { configure, remove, signIn } = ambrovex.integrations;
      if (!isOn) return remove(INBOX_ID);
      return row ? configure(INBOX_ID, { paused: false }) : signIn(INBOX_ID);
    });
  return (
    <div ref={place}>
      <SettingRow
        name="inbox"
        title={title}
        line={settingsIntegrationsInboxLine({ command: CAPTAIN_COMMAND })}
        error={error}
        below={rules.length > 0 && <InboxRules rules={rules} />}
      >
        <Switch checked={row !== undefined && !row.paused} aria-label={title} onChange={turn} />
      </SettingRow>
    </div>
  );
}

function InboxRules({ rules }: { readonly rules: readonly AutomationRule[] }) {
  // The rule's id travels through the shell store, as the settings tab for automations is a
  // different component.
  const open = (pendingAutomation: string) =>
    shellStore.getState().openSettings('automation', { pendingAutomation });
  return (
    <section className="integrations-events" data-inbox-rules>
      <h3>{settingsIntegrationsListening()}</h3>
      <ul>
        {rules.map((rule) => (
          <li key={rule.id}>
            {automationTitle(rule)}{' '}
            <Button
              size="sm"
              variant="ghost"
              aria-label={`${settingsIntegrationsOpenRule()}: ${automationTitle(rule)}`}
              onClick={() => open(rule.id)}
            >
              {settingsIntegrationsOpenRule()}
            </Button>
          </li>
        ))}
      </ul>
    </section>
  );
}
