/*
 * Draws the Secrets section of Settings from one held view, which is null until a first answer
 * arrives. The tab hands the view and the functions that change it down to the rows, the areas and
 * the form for a new value, so what any of them asks comes back as a new view and redraws the
 * whole section. The availability in that view decides which parts appear: the add button, the
 * trouble row, the words for an empty list, or a single note when secrets are not enabled. A
 * secret named in the shell store is opened and focused once there are rows to find.
 */
import { useEffect, useState } from 'react';
import {
  panelSettingsSecrets,
  secretsNoConfirmation,
  secretsWordsDisabled,
  settingsSecretsAdd,
  settingsSecretsLine,
  settingsSecretsLocked,
  settingsSecretsLockedLine,
  settingsSecretsLost,
  settingsSecretsLostLine,
  settingsSecretsMove,
  settingsSecretsMoveLine,
  settingsSecretsNone,
  settingsSecretsNoneLine,
  settingsSecretsReading,
  settingsSecretsRefresh,
  settingsSecretsTampered,
  settingsSecretsTamperedLine,
  settingsSecretsUnavailable,
  settingsSecretsUnavailableLine,
  settingsSecretsUnlock,
} from '../../../../shared/i18n/messages.ts';
import type { SecretsAvailability, SecretsView } from '../../../../shared/records/secretsView.ts';
import { startSecretsMove } from '../../composer/startSecretsMove.ts';
import { Button } from '../../design/index.ts';
import { SettingError } from '../../settingRows/SettingError.tsx';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { shellStore, useShellStore } from '../../state/shell.ts';
import { SecretQuestion } from './SecretQuestion.tsx';
import { SecretRow } from './SecretRow.tsx';
import { SecretsAreas } from './SecretsAreas.tsx';
import { SecretValueForm } from './SecretValueForm.tsx';
import { type HeldSecrets, useSecrets } from './useSecrets.ts';
import './secrets.css';

/** The captain's secrets by their names. No value ever comes here but the one that is being typed. */
export function SecretsTab() {
  // Held once here and passed down, so the list, the add form and the refresh button share one
  // view, one error and one busy state.
  const secrets = useSecrets();
  const { view, error, isBusy, refresh } = secrets;
  // Kept apart from the view, so a refresh that brings a new view does not close a form in which
  // something is being typed.
  const [isAdding, setAdding] = useState(false);
  // Rows exist only after the first view is drawn, so a request made before that waits in the
  // store until then.
  useArrival(view !== null);
  return (
    <>
      <SettingGroup
        title={
          <span tabIndex={-1} data-secrets-heading>
            {panelSettingsSecrets()}
          </span>
        }
        line={settingsSecretsLine()}
        aside={
          <span className="secrets-buttons">
            <Button size="sm" variant="ghost" pending={isBusy} onClick={() => void refresh()}>
              {settingsSecretsRefresh()}
            </Button>
            {view && takesSecrets(view) && (
              <Button size="sm" onClick={() => setAdding(true)} data-secret-add>
                {settingsSecretsAdd()}
              </Button>
            )}
          </span>
        }
      >
        {(error || view?.message) && (
          <div className="secrets-note">
            <SettingError error={error} surface="secrets" />
            {view?.message && !error && <p role="status">{view.message}</p>}
          </div>
        )}
        {isAdding && (
          <SecretValueForm secrets={secrets} onClose={() => setAdding(false)} from="[data-secret-add]" />
        )}
        {view ? (
          <Secrets view={view} secrets={secrets} />
        ) : (
          !error && <p className="secrets-note">{settingsSecretsReading()}</p>
        )}
      </SettingGroup>
      {view && view.availability !== 'not-enabled' && (
        <SettingGroup title={settingsSecretsMove()}>
          <SettingRow name="secrets-move" title={settingsSecretsMoveLine()}>
            <Button size="sm" onClick={startSecretsMove}>
              {settingsSecretsMove()}
            </Button>
          </SettingRow>
        </SettingGroup>
      )}
    </>
  );
}

/** Opens what a card or the steerwright led to. */
function useArrival(isDrawn: boolean): void {
  // Null means nobody asked for a secret; otherwise it is the name that a row or an area carries
  // in its data attribute.
  const asked = useShellStore(({ pendingSecret }) => pendingSecret);
  useEffect(() => {
    if (!isDrawn || asked === null) return;
    // Clearing it before the search makes the request count once: the effect runs again with null
    // and returns, and a later refresh does not steal the focus. It is used up even when no row
    // matches.
    shellStore.setState({ pendingSecret: null });
    // The name goes into a quoted attribute selector, where a quote or backslash in it would
    // otherwise break the query.
    const name = CSS.escape(asked);
    const row = document.querySelector<HTMLElement>(
      `[data-secret-asks="${name}"], [data-secrets-area="${name}"]`,
    );
    // A click toggles, so it is sent only to a row that says it is closed; an open one would be
    // shut by it. An element without aria-expanded gives null here and is just focused.
    if (row?.ariaExpanded === 'false') row.click();
    row?.focus();
  }, [isDrawn, asked]);
}

/** Saving may open a locked store; one whose key is gone takes nothing. */
function takesSecrets({ availability }: SecretsView): boolean {
  // Decides whether the add button is shown. 'uninitialized' counts, so a first secret can be
  // added; 'unavailable', 'lost', 'tampered' and 'not-enabled' hide the button.
  return availability === 'available' || availability === 'uninitialized' || availability === 'locked';
}

/**
 * The states that get a row of their own above the list. A new availability lands here unless it
 * is excluded, and TROUBLES then fails to compile until it has words for it.
 */
type Trouble = Exclude<SecretsAvailability, 'available' | 'uninitialized' | 'not-enabled'>;

/**
 * Holds the message functions and not their results, so the words are looked up at each drawing.
 */
const TROUBLES: Readonly<Record<Trouble, { readonly title: () => string; readonly line: () => string }>> = {
  locked: { title: settingsSecretsLocked, line: settingsSecretsLockedLine },
  unavailable: { title: settingsSecretsUnavailable, line: settingsSecretsUnavailableLine },
  lost: { title: settingsSecretsLost, line: settingsSecretsLostLine },
  tampered: { title: settingsSecretsTampered, line: settingsSecretsTamperedLine },
};

/**
 * Draws the body for a view that has arrived. Trouble does not hide the entries: a locked store
 * that still lists names shows both the unlock row and the list.
 */
function Secrets({ view, secrets }: { readonly view: SecretsView; readonly secrets: HeldSecrets }) {
  const { availability, entries, confirmationHelp, question } = view;
  // Returning here also narrows the type, so that TROUBLES can be indexed below without a case for
  // 'not-enabled'.
  if (availability === 'not-enabled') return <p className="secrets-note">{secretsWordsDisabled()}</p>;
  // Undefined means the store is usable or not yet begun, and only then may an empty list be told
  // as having no secrets.
  const trouble =
    availability === 'available' || availability === 'uninitialized' ? undefined : TROUBLES[availability];
  return (
    <>
      {trouble && (
        <SettingRow name="secrets-storage" title={trouble.title()} line={trouble.line()}>
          <Button size="sm" onClick={() => void secrets.act({ kind: 'unlock' })}>
            {settingsSecretsUnlock()}
          </Button>
        </SettingRow>
      )}
      {question?.about.kind === 'decisions' && (
        <div className="secrets-note">
          <SecretQuestion question={question} secrets={secrets} />
        </div>
      )}
      {confirmationHelp && (
        <p className="secrets-note">{secretsNoConfirmation({ command: confirmationHelp })}</p>
      )}
      {!trouble && entries.length === 0 && (
        <div className="secrets-note">
          <strong>{settingsSecretsNone()}</strong>
          <p>{settingsSecretsNoneLine()}</p>
        </div>
      )}
      {entries.length > 0 && (
        <ul className="secrets-list">
          {entries.map((entry) => (
            <SecretRow key={entry.ref} entry={entry} view={view} secrets={secrets} />
          ))}
        </ul>
      )}
      <SecretsAreas view={view} secrets={secrets} />
    </>
  );
}
