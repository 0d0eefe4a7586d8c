import type { SavedSignIn } from '../../../../shared/browser/taskBrowser.ts';
import type { TaskBrowserOutcome } from '../../../../shared/channels/browser.ts';
import { formatDateTime } from '../../../../shared/i18n/language.ts';
import {
  designRemove,
  settingsIntegrationsNoSignIns,
  settingsIntegrationsRemoveAll,
  settingsIntegrationsSignInFailed,
  settingsIntegrationsSignInKept,
  settingsIntegrationsSignIns,
  settingsIntegrationsSignInsLine,
  taskBrowserAskEachTime,
  taskBrowserRule,
  taskBrowserWithoutAsking,
} from '../../../../shared/i18n/messages.ts';
import { Button, ChoicePills } from '../../design/index.ts';
import { SettingError } from '../../settingRows/SettingError.tsx';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { useSettingSave } from '../../settingRows/useSettingSave.ts';

/** The websites that the captain stays signed in to for tasks. */
export function SignInRows() {
  const { value, error, saving, save } = useSettingSave(ambrovex.browser.signIns);
  if (value?.available === false) return null;
  const change = (request: () => Promise<TaskBrowserOutcome>) =>
    void save(async () => {
      const outcome = await request();
      if (!outcome.ok) throw new Error(outcome.text);
      return ambrovex.browser.signIns();
    });
  return (
    <SettingGroup
      title={settingsIntegrationsSignIns()}
      line={settingsIntegrationsSignInsLine()}
      aside={
        // Sites that nobody kept may know the captain as well.
        <Button
          size="sm"
          danger
          pending={saving}
          data-sign-ins-remove
          onClick={() => change(() => ambrovex.browser.removeAllSignIns())}
        >
          {settingsIntegrationsRemoveAll()}
        </Button>
      }
    >
      <SettingError error={error} surface="sign-ins" />
      {value?.signIns.map((signIn) => (
        <SignInRow key={signIn.site} signIn={signIn} change={change} />
      ))}
      {value?.signIns.length === 0 && (
        <SettingRow name="no-sign-ins" title={settingsIntegrationsNoSignIns()} />
      )}
    </SettingGroup>
  );
}

interface SignInRowProps {
  readonly signIn: SavedSignIn;
  readonly change: (request: () => Promise<TaskBrowserOutcome>) => void;
}

function SignInRow({ signIn: { site, id, savedAt, automatic, failedAt }, change }: SignInRowProps) {
  const kept = settingsIntegrationsSignInKept({ time: formatDateTime(savedAt) });
  const failed =
    failedAt === undefined ? '' : settingsIntegrationsSignInFailed({ time: formatDateTime(failedAt) });
  return (
    <SettingRow name={`sign-in ${site}`} title={site} line={`${kept} ${failed}`.trim()}>
      <ChoicePills
        label={taskBrowserRule({ site })}
        value={automatic ? 'automatic' : 'ask'}
        onChange={(rule) => change(() => ambrovex.browser.signInRule(site, id, rule === 'automatic'))}
        options={[
          { id: 'ask', label: taskBrowserAskEachTime() },
          { id: 'automatic', label: taskBrowserWithoutAsking() },
        ]}
      />
      <Button size="sm" danger onClick={() => change(() => ambrovex.browser.removeSignIn(site))}>
        {designRemove()}
      </Button>
    </SettingRow>
  );
}
