/*
 * Shows the notes kept for one automation in an editable box, with the older versions folded
 * below. The box follows the newest version until something is typed; from then on the typed text
 * wins until a save succeeds. Saving and clearing share one function, and clearing is just saving
 * an empty page, so it appears among the versions like any other.
 */
import { useState } from 'react';
import { formatNumber } from '../../../../shared/i18n/formats.ts';
import {
  settingsAutomationClear,
  settingsAutomationCleared,
  settingsAutomationEarlier,
  settingsAutomationFrom,
  settingsAutomationNotes,
  settingsAutomationNotesCount,
  settingsAutomationNotesLine,
  settingsAutomationNotesSave,
  settingsAutomationVersion,
  settingsAutomationYou,
} from '../../../../shared/i18n/messages.ts';
import { type AutomationNotes, RULE_NOTES_MAX_CHARS } from '../../../../shared/records/automation.ts';
import { automationDateWords } from '../../../../shared/words/automations.ts';
import { failureWords } from '../../common/failureWords.ts';
import { Button, Disclosure } from '../../design/index.ts';
import { SettingError } from '../../settingRows/SettingError.tsx';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';
import { useOfRule } from './useAutomations.ts';

/** The page that an automation's runs leave one another. */
export function RuleNotes({ ruleId }: { readonly ruleId: string }) {
  // The list must come newest first, since the first entry is taken as the current page. The hooks
  // all stand above the null return so that their order stays the same on each render.
  const versions = useOfRule(ruleId, ambrovex.automation.notes);
  // Undefined means nothing has been typed, which is not the same as an empty string: that is a
  // box the captain has emptied.
  const [typed, setTyped] = useState<string>();
  const [error, setError] = useState<string | null>(null);
  if (versions === null) return null;
  // For a rule without notes, newest is undefined and earlier is an empty list, so neither the
  // version line nor the older versions are drawn.
  const [newest, ...earlier] = versions;
  // The ?? operator matters here. If the newest text is "abc" and the box is emptied, typed is ""
  // and the box stays empty; with || the "abc" would come straight back.
  const text = typed ?? newest?.text ?? '';
  // Takes the page as an argument instead of reading the box, so the clear button can save an
  // empty page whatever has been typed.
  const save = async (page: string) => {
    setError(null);
    try {
      await ambrovex.automation.setNotes(ruleId, page);
      // Only a successful save hands the box back to the newest version. When the call fails this
      // line is skipped, so the typed text stays and can be saved again.
      setTyped(undefined);
    } catch (problem) {
      setError(failureWords(problem));
    }
  };
  return (
    <SettingGroup title={settingsAutomationNotes()} line={settingsAutomationNotesLine()}>
      <div className="automation-form">
        <textarea
          className="kit-field"
          aria-label={settingsAutomationNotes()}
          rows={5}
          maxLength={RULE_NOTES_MAX_CHARS}
          value={text}
          onChange={({ target }) => setTyped(target.value)}
        />
        <SettingError error={error} surface="automation-notes" />
        <div className="automation-buttons">
          <Button disabled={typed === undefined || typed === newest?.text} onClick={() => void save(text)}>
            {settingsAutomationNotesSave()}
          </Button>
          {newest?.text && (
            <Button variant="ghost" onClick={() => void save('')}>
              {settingsAutomationClear()}
            </Button>
          )}
          <span className="automation-quiet">
            {settingsAutomationNotesCount({
              count: formatNumber(text.length),
              max: formatNumber(RULE_NOTES_MAX_CHARS),
            })}
          </span>
        </div>
        {newest && <p className="automation-quiet">{versionWords(newest)}</p>}
        {earlier.length > 0 && (
          <Disclosure label={settingsAutomationEarlier()} count={earlier.length}>
            <div className="automation-preview">
              {earlier.map((page) => (
                <section key={page.version}>
                  <p className="automation-quiet">{versionWords(page)}</p>
                  <pre>{page.text || settingsAutomationCleared()}</pre>
                </section>
              ))}
            </div>
          </Disclosure>
        )}
      </div>
    </SettingGroup>
  );
}

function versionWords({ version, author, at }: AutomationNotes): string {
  // Only the author value "captain" is replaced by a word for the reader; another author is shown
  // as it is stored.
  const by = author === 'captain' ? settingsAutomationYou() : author;
  // No zone is passed here, unlike the dates of coming runs, which are worded in the zone of their
  // spec.
  const written = settingsAutomationFrom({ author: by, date: automationDateWords(at) });
  return `${written} · ${settingsAutomationVersion({ version: String(version) })}`;
}
