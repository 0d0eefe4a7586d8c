/*
 * Shows the one usage connection in the settings and lets the person add, edit or remove it. The
 * connection is read through useSettingSave, and a local step decides whether the row shows its
 * resting buttons, the form or the question before removal. Saving the form closes it and reads
 * the connection again, while removal goes through save and ends with a fresh read. Answers lists
 * what came back for each signal while the form is closed.
 */
import { useState } from 'react';
import {
  usageConnectionAdd,
  usageConnectionAnswers,
  usageConnectionEdit,
  usageConnectionKeep,
  usageConnectionLine,
  usageConnectionRemove,
  usageConnectionRemoveConfirm,
  usageConnectionTaken,
  usageConnectionTitle,
  usageConnectionUnreadable,
} from '../../../../shared/i18n/messages.ts';
import type { UsageConnectionAnswer } from '../../../../shared/records/usageConnection.ts';
import { Button } from '../../design/index.ts';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { useSettingSave } from '../../settingRows/useSettingSave.ts';
import { FORMAT_WORDS, UsageConnectionForm } from './UsageConnectionForm.tsx';

/** The collector of the captain's own that hears what each model call used. */
export function UsageConnectionGroup() {
  const { value, error, refresh, save } = useSettingSave(ambrovex.usage.getConnection);
  // Undefined is the resting state. As one value holds the step, the form and the removal question
  // can't be open together.
  const [step, setStep] = useState<'edit' | 'remove'>();
  const close = () => setStep(undefined);
  // Without a value there is nothing to edit or remove, so the row carries just its title and a
  // possible error.
  if (value === null) {
    return (
      <SettingGroup title={usageConnectionTitle()}>
        <SettingRow name="usage-connection" title={usageConnectionTitle()} error={error} />
      </SettingGroup>
    );
  }
  const { connection, unreadable, answers } = value;
  // The step closes before the removal is awaited, so the confirming button is gone while it runs
  // and can't be pressed twice.
  const remove = async () => {
    close();
    // The callback ends with a new read, so its result is the state after the removal and not the
    // one before.
    await save(async () => {
      await ambrovex.usage.removeConnection();
      return ambrovex.usage.getConnection();
    });
  };
  // Unreadable is tested first and wins over a connection. In that state the row below offers
  // removal but no editing.
  const line = unreadable
    ? usageConnectionUnreadable()
    : connection
      ? FORMAT_WORDS[connection.format]()
      : usageConnectionLine();
  return (
    <SettingGroup title={usageConnectionTitle()}>
      <SettingRow
        name="usage-connection"
        title={connection?.endpoint ?? usageConnectionTitle()}
        line={line}
        error={error}
        below={
          step === 'edit' ? (
            <UsageConnectionForm
              connection={connection}
              close={close}
              saved={() => {
                close();
                void refresh();
              }}
            />
          ) : (
            answers.length > 0 && <Answers answers={answers} />
          )
        }
      >
        {step === 'remove' && (
          <>
            <Button onClick={close}>{usageConnectionKeep()}</Button>
            <Button onClick={() => void remove()}>{usageConnectionRemoveConfirm()}</Button>
          </>
        )}
        {step === undefined && (
          <>
            {!unreadable && (
              <Button onClick={() => setStep('edit')}>
                {connection ? usageConnectionEdit() : usageConnectionAdd()}
              </Button>
            )}
            {(connection || unreadable) && (
              <Button onClick={() => setStep('remove')}>{usageConnectionRemove()}</Button>
            )}
          </>
        )}
      </SettingRow>
    </SettingGroup>
  );
}

function Answers({ answers }: { readonly answers: readonly UsageConnectionAnswer[] }) {
  // The signal is the list key, so there may be at most one answer per signal. A null problem
  // means that the signal was taken.
  return (
    <div className="usage-connection-answers">
      <strong>{usageConnectionAnswers()}</strong>
      <ul>
        {answers.map(({ signal, at, problem }) => (
          <li key={signal}>
            <time>{new Date(at).toLocaleTimeString()}</time>{' '}
            {problem === null ? usageConnectionTaken({ signal }) : `${signal}: ${problem}`}
          </li>
        ))}
      </ul>
    </div>
  );
}
