/*
 * Lists the runbooks in two groups, the built-in ones and all others, with a switch to turn each
 * on or off and buttons that open their folders. The list is read through useSettingSave and read
 * again when the app reports a change or the window gets the focus. Turning a runbook goes through
 * the same hook's save. The examples at the end take another path: a click puts the words into a
 * draft and leaves for the home view.
 */
import { useState } from 'react';
import { errorWords } from '../../../../shared/common/errorWords.ts';
import {
  runbookBuiltIn,
  runbookBy,
  runbookFolder,
  runbookFolderLine,
  runbookFolderOpen,
  runbookMakeOwn,
  runbookMakeOwnLine,
  runbookView,
  runbookViewNamed,
  runbookYours,
  runbookYoursEmpty,
} from '../../../../shared/i18n/messages.ts';
import type { RunbookView } from '../../../../shared/records/runbook.ts';
import {
  RUNBOOK_EXAMPLES,
  RUNBOOK_VIEW_NOTE,
  runbooksSummary,
} from '../../../../shared/words/runbookWords.ts';
import { Button, Switch } from '../../design/index.ts';
import { SettingError } from '../../settingRows/SettingError.tsx';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { type FollowSetting, useSettingSave } from '../../settingRows/useSettingSave.ts';
import { shellStore } from '../../state/shell.ts';
import './RunbooksTab.css';

/**
 * Given to useSettingSave, which passes in refresh; the function returned here ends both
 * subscriptions. It stands outside the component, so it is the same function on every render.
 */
const followRunbooks: FollowSetting<readonly RunbookView[]> = ({ refresh }) => {
  const read = () => void refresh();
  const end = ambrovex.runbooks.onChanged(read);
  // Whoever comes back from the runbooks folder may have changed some there.
  window.addEventListener('focus', read);
  // The listener must be removed with the same read function that was added, or it would stay on
  // the window.
  return () => {
    end();
    window.removeEventListener('focus', read);
  };
};

/** The guidance by which the steerwright and its crew work: the app's own, and the captain's. */
export function RunbooksTab() {
  const { value, error, save } = useSettingSave<readonly RunbookView[]>(ambrovex.runbooks.list, {
    follow: followRunbooks,
  });
  // Empty until the list is read. The summary and the note about having none therefore also ask
  // for value, or they would speak of an empty list too early.
  const runbooks = value ?? [];
  const builtIn = runbooks.filter(({ source }) => source === 'builtin');
  // Whatever is not built in lands here, installed runbooks as well as the captain's own.
  const yours = runbooks.filter(({ source }) => source !== 'builtin');
  const row = (runbook: RunbookView) => (
    <RunbookRow
      // Two can have one id until the captain gives one of them another.
      key={`${runbook.source} ${runbook.path ?? runbook.id}`}
      runbook={runbook}
      onTurn={(on) => void save(() => ambrovex.runbooks.turn(runbook.id, on))}
    />
  );
  return (
    <>
      <SettingError error={error} surface="runbooks" />
      <SettingGroup
        title={runbookBuiltIn()}
        line={RUNBOOK_VIEW_NOTE()}
        aside={value && <span className="runbooks-summary">{runbooksSummary(builtIn)}</span>}
      >
        {builtIn.map(row)}
      </SettingGroup>
      <SettingGroup title={runbookYours()}>
        {yours.map(row)}
        {value && yours.length === 0 && <p className="runbooks-none">{runbookYoursEmpty()}</p>}
        <FolderRow />
      </SettingGroup>
      <SettingGroup title={runbookMakeOwn()} line={runbookMakeOwnLine()}>
        <ul className="runbooks-examples">
          {RUNBOOK_EXAMPLES.map((example) => (
            <li key={example()}>
              <button type="button" onClick={() => beginMessage(example())}>
                {example()}
              </button>
            </li>
          ))}
        </ul>
      </SettingGroup>
    </>
  );
}

interface RunbookRowProps {
  readonly runbook: RunbookView;
  readonly onTurn: (on: boolean) => void;
}

function RunbookRow({ runbook, onTurn }: RunbookRowProps) {
  // An error does not always take the switch away: a runbook that is on keeps it, so that it can
  // still be turned off. One that is off and has an error gets no switch.
  const { id, name, description, author, enabled, source, error } = runbook;
  // Each row has its own problem, so a folder that fails to open is told at the row where it was
  // asked for. It is shown before the runbook's own error, which comes back once the problem is
  // cleared.
  const { problem, open } = useRunbookFolder();
  // Only an installed runbook names its author. The leading space parts the name from the
  // description, to which it is joined.
  const by = source === 'installed' && author ? ` ${runbookBy({ author })}` : '';
  return (
    <SettingRow name={`runbook-${id}`} title={name} line={description + by} error={problem ?? error}>
      {source !== 'yours' && (
        <Button variant="ghost" size="sm" aria-label={runbookViewNamed({ name })} onClick={() => open(id)}>
          {runbookView()}
        </Button>
      )}
      {(enabled || !error) && <Switch checked={enabled} aria-label={name} onChange={onTurn} />}
    </SettingRow>
  );
}

function FolderRow() {
  // Passing null below asks for the captain's folder instead of that of one runbook.
  const { problem, open } = useRunbookFolder();
  return (
    <SettingRow name="runbooks-folder" title={runbookFolder()} line={runbookFolderLine()} error={problem}>
      <Button size="sm" onClick={() => open(null)}>
        {runbookFolderOpen()}
      </Button>
    </SettingRow>
  );
}

/** Opens the folder of a runbook, or with none that of the captain's own, and keeps why it could not. */
function useRunbookFolder() {
  const [problem, setProblem] = useState<string>();
  const open = (id: string | null) => {
    // The last problem is cleared before the new try, so a success leaves no old error standing.
    setProblem(undefined);
    ambrovex.app.openRunbookFolder(id).catch((error: unknown) => setProblem(errorWords(error)));
  };
  return { problem, open };
}

/** The captain sends it, or changes it first. */
function beginMessage(words: string): void {
  // Read from the store at the click, since this runs outside a render, where hooks can't be used.
  const { beginDraft, setView } = shellStore.getState();
  beginDraft(words);
  setView('home');
}
