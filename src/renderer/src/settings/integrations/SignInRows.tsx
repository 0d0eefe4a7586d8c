/*
 * Lists the saved website sign-ins with their rule and a button to remove each, and a last row
 * that removes all. Every change goes through one function that sends the request, turns a refusal
 * into an error and reads the list again. The rows therefore hold no state: they show what the
 * last reading gave.
 */
import type { SavedSignIn } from '../../../../shared/browser/taskBrowser.ts';
import type { TaskBrowserOutcome } from '../../../../shared/channels/browser.ts';
import { formatDate, formatDateTime } from '../../../../shared/i18n/language.ts';
import {
  designRemove,
  settingsIntegrationsNoSignIns,
  settingsIntegrationsRemoveAll,
  settingsIntegrationsRemoveAllLine,
  settingsIntegrationsSignInFailed,
  settingsIntegrationsSignInOn,
  settingsIntegrationsSignIns,
  settingsIntegrationsSignInsLine,
  settingsIntegrationsSignInToday,
  settingsIntegrationsSignInYesterday,
  taskBrowserAskEachTime,
  taskBrowserRule,
  taskBrowserWithoutAsking,
} from '../../../../shared/i18n/messages.ts';
import { daysSince } from '../../common/daysSince.ts';
import { Button, ChoicePills } from '../../design/index.ts';
import { SettingError } from '../../settingRows/SettingError.tsx';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { useSettingSave } from '../../settingRows/useSettingSave.ts';

/** The websites that the captain stays signed in to for tasks. */
export function SignInRows() {
  // One save for the whole list, so an error from any row shows in the last row.
  const { value, error, saving, save } = useSettingSave(ambrovex.browser.signIns);
  // Covers both the time before the first reading and a reading that says sign-ins aren't
  // available: the group stays away and just an error can show.
  if (!value?.available) return <SettingError error={error} surface="sign-ins" />;
  const { signIns } = value;
  // Takes a function and not a promise, so that the request starts inside save and its failure is
  // caught there.
  const change = (request: () => Promise<TaskBrowserOutcome>) =>
    void save(async () => {
      const outcome = await request();
      // A refusal arrives as an ordinary result with ok set to false. Throwing its text makes it
      // fail like any other request, and the new reading below is skipped.
      if (!outcome.ok) throw new Error(outcome.text);
      // The outcome doesn't carry the list, so it is read again and becomes the new value.
      return ambrovex.browser.signIns();
    });
  return (
    <SettingGroup title={settingsIntegrationsSignIns()} line={settingsIntegrationsSignInsLine()}>
      {signIns.map((signIn) => (
        <SignInRow key={signIn.site} signIn={signIn} change={change} />
      ))}
      <SettingRow
        name="sign-ins"
        title={signIns.length === 0 ? settingsIntegrationsNoSignIns() : settingsIntegrationsRemoveAll()}
        line={settingsIntegrationsRemoveAllLine()}
        error={error}
      >
        <Button
          size="sm"
          danger={signIns.length > 0}
          pending={saving}
          data-sign-ins-remove
          onClick={() => change(() => ambrovex.browser.removeAllSignIns())}
        >
          {settingsIntegrationsRemoveAll()}
        </Button>
      </SettingRow>
    </SettingGroup>
  );
}

interface SignInRowProps {
  readonly signIn: SavedSignIn;
  /**
   * Handed down by the list, which shows the errors; a row can't tell whether its request worked.
   */
  readonly change: (request: () => Promise<TaskBrowserOutcome>) => void;
}

/**
 * The rule is set with both the site and the id of the sign-in, while removal names the site
 * alone.
 */
function SignInRow({ signIn: { site, id, savedAt, automatic, failedAt }, change }: SignInRowProps) {
  // The day it was saved comes first, and a failure adds its time after a dot; without one the
  // line has a single part.
  const facts = [
    dayWords(savedAt),
    ...(failedAt === undefined ? [] : [settingsIntegrationsSignInFailed({ time: formatDateTime(failedAt) })]),
  ];
  return (
    <SettingRow name={`sign-in ${site}`} title={site} line={facts.join(' · ')}>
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

/**
 * A count of 0 days gives the words for today, 1 those for yesterday, and anything else, such as
 * 5, the date itself.
 */
function dayWords(savedAt: number): string {
  // Counted at each render, so a page left open keeps the old words until it is drawn again.
  const days = daysSince(savedAt, Date.now());
  if (days === 0) return settingsIntegrationsSignInToday();
  if (days === 1) return settingsIntegrationsSignInYesterday();
  return settingsIntegrationsSignInOn({ date: formatDate(savedAt, { dateStyle: 'medium' }) });
}
