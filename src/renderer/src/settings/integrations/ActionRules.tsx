/*
 * Lists the actions of one service and lets each be set to off, ask or always. The three choices
 * join two separate settings: whether the action is enabled, and which rule it has. A choice is
 * written through the integrations bridge, while the pills go on showing what the row passed in
 * says. Long lists get a search field, and a failed request is told above the list.
 */
import { useState } from 'react';
import {
  settingsIntegrationsActions,
  settingsIntegrationsActionsLine,
  settingsIntegrationsChanges,
  settingsIntegrationsFindAction,
  settingsIntegrationsReads,
  settingsIntegrationsRuleAlways,
  settingsIntegrationsRuleAsk,
  settingsIntegrationsRuleOf,
  settingsIntegrationsRuleOff,
} from '../../../../shared/i18n/messages.ts';
import type { IntegrationRow } from '../../../../shared/integrations/integrationsView.ts';
import { foldForSearch } from '../../../../shared/words/searchText.ts';
import { ChoicePills } from '../../design/index.ts';
import { SettingError } from '../../settingRows/SettingError.tsx';
import { SettingSearch } from '../../settingRows/SettingSearch.tsx';
import { useRequest } from '../../settingRows/useRequest.ts';

/**
 * 'off' is no stored rule: the pills show it whenever the action is not enabled, whatever its rule
 * says.
 */
type Rule = 'off' | 'ask' | 'always';

/**
 * The search field appears from this many actions on: 7 show none, 8 do.
 */
const SEARCHED_FROM = 8;

/** Each action of a service: whether it is there at all, and whether it waits for the captain's click. */
export function ActionRules({ row: { id, actions } }: { readonly row: IntegrationRow }) {
  const [query, setQuery] = useState('');
  const { error, run } = useRequest();
  const wanted = foldForSearch(query.trim());
  // A name matches with its underscores read as spaces or as it is written, so both "create event"
  // and "create_event" find create_event. An empty query matches everything.
  const found = actions.filter(
    ({ name }) => foldForSearch(name.replaceAll('_', ' ')).includes(wanted) || name.includes(query.trim()),
  );
  const choose = (action: IntegrationRow['actions'][number], rule: Rule) =>
    void run(async () => {
      const { configure, setRule } = ambrovex.integrations;
      // Leaves the rule untouched; only the enabled flag changes.
      if (rule === 'off') return configure(id, { actions: { [action.name]: false } });
      // While it is off, no rule lets it run: so it never runs by the one that it had before.
      if (action.rule !== rule) await setRule(id, action.name, rule === 'always');
      // If setRule fails, this line is not reached and an action that was off stays off. Going
      // from off with 'ask' to 'always' makes both calls; going from an enabled 'ask' to 'always'
      // makes only the first.
      if (!action.enabled) await configure(id, { actions: { [action.name]: true } });
    });
  return (
    <section className="integrations-actions">
      <h3>{settingsIntegrationsActions()}</h3>
      <p>{settingsIntegrationsActionsLine()}</p>
      <SettingError error={error} surface={`integration-${id}-actions`} />
      {actions.length >= SEARCHED_FROM && (
        <SettingSearch label={settingsIntegrationsFindAction()} value={query} onChange={setQuery} />
      )}
      <ul>
        {found.map((action) => (
          <li key={action.name} data-integration-action={action.name}>
            <span className="integrations-action-words">
              <code>{action.name}</code>{' '}
              <small>
                {action.effect === 'reads' ? settingsIntegrationsReads() : settingsIntegrationsChanges()}
              </small>
              {action.unavailable && <small className="integrations-problem">{action.unavailable}</small>}
            </span>
            <ChoicePills<Rule>
              label={settingsIntegrationsRuleOf({ action: action.name })}
              value={action.enabled ? action.rule : 'off'}
              onChange={(rule) => choose(action, rule)}
              options={[
                { id: 'off', label: settingsIntegrationsRuleOff() },
                { id: 'ask', label: settingsIntegrationsRuleAsk() },
                { id: 'always', label: settingsIntegrationsRuleAlways() },
              ]}
            />
          </li>
        ))}
      </ul>
    </section>
  );
}
