/*
 * Lists the connected services, with those that need attention on top and a sign-in under way
 * above them all. The inbox is left out of the list. From a certain length on, the list gets a
 * search field and a button that leads to connecting another service. The query narrows only the
 * rows; it is folded in the same way as the text it is compared with. Each row handles its own
 * state and requests.
 */
import { useState } from 'react';
import {
  designCancel,
  panelSettingsIntegrations,
  settingsIntegrationsConnect,
  settingsIntegrationsLine,
  settingsIntegrationsNoMatch,
  settingsIntegrationsNone,
  settingsIntegrationsOpenPage,
  settingsIntegrationsSearch,
  settingsIntegrationsWaits,
  settingsIntegrationsWaitsLine,
  settingsIntegrationsWaitsStarting,
} from '../../../../shared/i18n/messages.ts';
import {
  INTEGRATION_KIND_NAMES,
  type IntegrationsView,
} from '../../../../shared/integrations/integrationsView.ts';
import { foldForSearch } from '../../../../shared/words/searchText.ts';
import { Button, PlusGlyph } from '../../design/index.ts';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { SettingSearch } from '../../settingRows/SettingSearch.tsx';
import { useRequest } from '../../settingRows/useRequest.ts';
import { ConnectedRow } from './ConnectedRow.tsx';

/** From here on a list is searched, not read. */
const SEARCHED_FROM = 8;

/**
 * When opened holds a kind rather than an id, each listed row of that kind is chosen, so several
 * can unfold at once.
 */
export interface ConnectedServicesProps {
  readonly view: IntegrationsView;
  /** The id or the kind of a row that somebody was led to. */
  readonly opened: string | null;
  /** Leads below a long list to the ways to connect one more. */
  readonly onConnect: () => void;
}

/** Every connected service, those that need the captain first. The switch of their own command stands where services are connected. */
export function ConnectedServices({ view, opened, onConnect }: ConnectedServicesProps) {
  const [query, setQuery] = useState('');
  // True counts as 1, so a row in need against one without gives 0 - 1 = -1 and goes first. The
  // sort is stable and works on a copy: rows within each group keep their order, and the view is
  // not changed.
  const rows = view.integrations
    .filter(({ kind }) => kind !== 'inbox')
    .toSorted((one, other) => Number(needsCaptain(other)) - Number(needsCaptain(one)));
  const wanted = foldForSearch(query.trim());
  // Searches the name, kind, account and host as one text; a missing account or host adds nothing.
  // An empty query keeps all rows, so the "no match" row can only follow from a real query, while
  // the "none" row depends on the unfiltered list.
  const found = rows.filter(({ name, kind, account = '', host = '' }) =>
    foldForSearch([name, INTEGRATION_KIND_NAMES[kind], account, host].join(' ')).includes(wanted),
  );
  return (
    <SettingGroup
      title={panelSettingsIntegrations()}
      line={settingsIntegrationsLine()}
      aside={
        rows.length >= SEARCHED_FROM && (
          <Button size="sm" onClick={onConnect}>
            <PlusGlyph size={12} />
            {settingsIntegrationsConnect()}
          </Button>
        )
      }
    >
      {view.signingIn && <WaitingSignIn {...view.signingIn} />}
      {rows.length >= SEARCHED_FROM && (
        <SettingSearch label={settingsIntegrationsSearch()} value={query} onChange={setQuery} />
      )}
      {rows.length === 0 && !view.signingIn && (
        <SettingRow name="no-integrations" title={settingsIntegrationsNone()} />
      )}
      {rows.length > 0 && found.length === 0 && (
        <SettingRow name="no-match" title={settingsIntegrationsNoMatch()} />
      )}
      {found.map((row) => (
        <ConnectedRow key={row.id} row={row} isChosen={opened === row.id || opened === row.kind} />
      ))}
    </SettingGroup>
  );
}

/**
 * 'starting' does not count, so a service that is still being checked does not jump to the top. A
 * problem counts even when the health is 'ok'.
 */
function needsCaptain({ health, problem }: IntegrationsView['integrations'][number]): boolean {
  return health === 'needs_reauth' || health === 'unavailable' || problem !== undefined;
}

/** The one sign-in that goes on in the person's browser. */
function WaitingSignIn({ name, page }: NonNullable<IntegrationsView['signingIn']>) {
  // Opening the page and cancelling share this request, so an error of either shows on the same
  // row. Until the page is known, only cancelling is offered.
  const { error, run } = useRequest();
  return (
    <SettingRow
      name="sign-in-waits"
      title={settingsIntegrationsWaits({ name })}
      line={
        <span role="status">
          {page === undefined ? settingsIntegrationsWaitsStarting() : settingsIntegrationsWaitsLine()}
        </span>
      }
      error={error}
    >
      {page !== undefined && (
        <Button size="sm" onClick={() => void run(() => ambrovex.integrations.openSignInPage())}>
          {settingsIntegrationsOpenPage()}
        </Button>
      )}
      <Button size="sm" variant="ghost" onClick={() => void run(() => ambrovex.integrations.cancelSignIn())}>
        {designCancel()}
      </Button>
    </SettingRow>
  );
}
