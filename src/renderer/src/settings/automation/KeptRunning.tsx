/*
 * Lists the jobs that were kept running and lets the person check, remove or forget each one. The
 * list is loaded anew whenever the automation interface reports a change, and a row discards the
 * answer to its own request, so results reach it through the reloaded job. Removing takes two
 * presses, and forgetting is offered only where a removal has failed. Each row keeps its own
 * pending action, open question and error.
 */
import { useEffect, useRef, useState } from 'react';
import { formatDateTime } from '../../../../shared/i18n/language.ts';
import {
  settingsAutomationKept,
  settingsAutomationKeptAt,
  settingsAutomationKeptCheck,
  settingsAutomationKeptFailed,
  settingsAutomationKeptForget,
  settingsAutomationKeptJobs,
  settingsAutomationKeptLine,
  settingsAutomationKeptNotRunning,
  settingsAutomationKeptRemove,
  settingsAutomationKeptRemoveForGood,
  settingsAutomationKeptRunning,
  settingsAutomationKeptTookLong,
  settingsAutomationKeptUnreachable,
  settingsAutomationKeptUnreached,
} from '../../../../shared/i18n/messages.ts';
import type { KeptJobsView, KeptJobView } from '../../../../shared/records/keptJob.ts';
import { failureWords } from '../../common/failureWords.ts';
import { Button } from '../../design/index.ts';
import { closingOnEscape } from '../../settingRows/closingOnEscape.ts';
import { SettingError } from '../../settingRows/SettingError.tsx';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { useSettingSave } from '../../settingRows/useSettingSave.ts';

/**
 * `satisfies` turns an outcome without words into a type error, yet keeps the type of each message
 * function, so a row can call the one it picks with a date.
 */
const CHECKED = {
  running: settingsAutomationKeptRunning,
  'not-running': settingsAutomationKeptNotRunning,
  unreachable: settingsAutomationKeptUnreached,
} as const satisfies Readonly<Record<NonNullable<KeptJobView['checked']>['outcome'], unknown>>;

/** The jobs that outlived their tasks; nothing where there are none. `asked` is the one whose check has the keyboard. */
export function KeptRunning({ asked }: { readonly asked: string | undefined }) {
  const { value, error } = useSettingSave<KeptJobsView>(() => ambrovex.automation.kept(), {
    follow: (setting) => ambrovex.automation.onChanged(() => void setting.refresh()),
  });
  // An error takes the place of the list only where there is nothing to show; with a value at hand
  // the jobs are drawn all the same.
  if (!value && error) return <SettingError error={error} surface="kept-running" />;
  if (!value || value.jobs.length === 0) return null;
  return (
    <div data-kept-running="">
      <SettingGroup title={settingsAutomationKept()} line={settingsAutomationKeptLine()}>
        {/* biome-ignore lint/a11y/useSemanticElements: the rows are those of every setting. */}
        <div role="list" aria-label={settingsAutomationKeptJobs()}>
          {value.jobs.map((job) => (
            <KeptRow key={job.id} job={job} isAsked={job.id === asked} />
          ))}
        </div>
      </SettingGroup>
    </div>
  );
}

function KeptRow({ job, isAsked }: { readonly job: KeptJobView; readonly isAsked: boolean }) {
  // Names the action under way, so that only its own button shows as pending; null means that none
  // is.
  const [pending, setPending] = useState<'check' | 'remove' | 'forget' | null>(null);
  const [isAsking, setAsking] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const check = useRef<HTMLButtonElement>(null);
  const remove = useRef<HTMLButtonElement>(null);
  // Hangs on `isAsked` alone: a reloaded list with the same job asked for does not pull the focus
  // back to its button.
  useEffect(() => {
    if (isAsked) check.current?.focus();
  }, [isAsked]);
  const { id, label, computerName, account, key, at, checked, removeFailed } = job;
  // The one path for all three actions. Failures are caught here and turned into words, which is
  // why the callers can drop the promise.
  const run = async (what: typeof pending, request: () => Promise<unknown>) => {
    setPending(what);
    setError(null);
    try {
      await request();
    } catch (problem) {
      setError(failureWords(problem));
    } finally {
      // Both resets happen after success and failure alike. After a failed removal the first
      // button is back, so another try takes two presses again.
      setPending(null);
      setAsking(false);
    }
  };
  // While the question is open the first remove button is not mounted and its ref is empty, so
  // focusing it at once would do nothing. Waiting a frame lets React put it back, and `?.` covers
  // a row that is gone by then.
  const withdraw = () => {
    setAsking(false);
    // The button comes back with the next drawing.
    requestAnimationFrame(() => remove.current?.focus());
  };
  // The confirming button takes the focus as it appears, so moving away from it withdraws the
  // question. The blur is ignored while an action is pending, or the button would vanish in the
  // middle of its own request. The forget button hides while the question is open.
  return (
    // biome-ignore lint/a11y/useSemanticElements: see the list.
    <div role="listitem">
      <SettingRow
        name={`kept-${id}`}
        title={label}
        line={
          <>
            {[computerName, account, key, settingsAutomationKeptAt({ date: formatDateTime(at) })].join(' · ')}
            {checked && <br />}
            {checked && CHECKED[checked.outcome]({ date: formatDateTime(checked.at) })}
          </>
        }
        error={error}
        below={
          removeFailed && (
            <span data-kept-remove-failed={removeFailed.outcome}>
              {removeFailedWords(removeFailed, computerName)}
            </span>
          )
        }
      >
        <Button
          size="sm"
          ref={check}
          data-kept-check=""
          pending={pending === 'check'}
          onClick={() => void run('check', () => ambrovex.automation.checkKept(id))}
        >
          {settingsAutomationKeptCheck()}
        </Button>
        {isAsking ? (
          <Button
            size="sm"
            danger
            autoFocus
            data-kept-remove-for-good=""
            pending={pending === 'remove'}
            onKeyDown={closingOnEscape(withdraw)}
            onBlur={() => pending === null && setAsking(false)}
            onClick={() => void run('remove', () => ambrovex.automation.removeKept(id))}
          >
            {settingsAutomationKeptRemoveForGood()}
          </Button>
        ) : (
          <Button size="sm" ref={remove} data-kept-remove="" onClick={() => setAsking(true)}>
            {settingsAutomationKeptRemove()}
          </Button>
        )}
        {removeFailed && !isAsking && (
          <Button
            size="sm"
            variant="ghost"
            data-kept-forget=""
            pending={pending === 'forget'}
            onClick={() => void run('forget', () => ambrovex.automation.forgetKept(id))}
          >
            {settingsAutomationKeptForget({ computer: computerName })}
          </Button>
        )}
      </SettingRow>
    </div>
  );
}

function removeFailedWords(
  { outcome, exitCode }: NonNullable<KeptJobView['removeFailed']>,
  computer: string,
): string {
  // An unreachable computer is told first, whatever the exit code. After that a missing code means
  // that the removal took too long.
  if (outcome === 'unreachable') return settingsAutomationKeptUnreachable({ computer });
  // Compared with undefined and not tested for truth, so a code of 0 would still be told as "0"
  // and not as taking too long.
  return exitCode === undefined
    ? settingsAutomationKeptTookLong()
    : settingsAutomationKeptFailed({ code: String(exitCode) });
}
