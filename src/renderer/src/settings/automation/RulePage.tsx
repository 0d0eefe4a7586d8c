/*
 * Lays out the page for one automation, or for a new one when no rule is given. A new one gets
 * only the form, because history, notes and deletion all need a rule's id. For an existing rule,
 * the fields brought, holds, state and spec kind decide which parts appear and whether the setup
 * can be edited. Turning a rule on or off and deleting it each keep their own error, shown beside
 * the control concerned.
 */
import { useState } from 'react';
import {
  settingsAutomationBack,
  settingsAutomationDelete,
  settingsAutomationDeleteForGood,
  settingsAutomationNew,
  settingsAutomationSends,
  settingsAutomationSetup,
} from '../../../../shared/i18n/messages.ts';
import type { AutomationEvent, AutomationRule } from '../../../../shared/records/automation.ts';
import type { ProjectView } from '../../../../shared/records/repo.ts';
import { automationTitle } from '../../../../shared/words/automations.ts';
import { failureWords } from '../../common/failureWords.ts';
import { ResetButton } from '../../settingRows/ResetButton.tsx';
import { SettingError } from '../../settingRows/SettingError.tsx';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';
import { SettingPageHead } from '../../settingRows/SettingPageHead.tsx';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { RuleForm } from './RuleForm.tsx';
import { RuleHistory } from './RuleHistory.tsx';
import { RuleNotes } from './RuleNotes.tsx';
import { RuleMarks, ruleLine } from './ruleFacts.tsx';
import { useRuleAction } from './useRuleAction.tsx';

export interface RulePageProps {
  /** Absent for a new one. */
  readonly rule: AutomationRule | undefined;
  readonly events: readonly AutomationEvent[];
  readonly projects: readonly ProjectView[];
  readonly onSaved: (rule: AutomationRule) => void;
  /**
   * Called by the back button, and also once the rule has been deleted, since its page has nothing
   * left to show.
   */
  readonly onBack: () => void;
}

/** One automation: what it does, what became of its runs, and what they leave one another. */
export function RulePage({ rule, events, projects, onSaved, onBack }: RulePageProps) {
  // Both page heads take the same label and handler, so they are spread from one object.
  const back = { label: settingsAutomationBack(), onBack };
  if (rule === undefined) {
    return (
      <>
        <SettingPageHead {...back} title={settingsAutomationNew()} />
        <SettingGroup title={settingsAutomationSetup()}>
          <RuleForm events={events} projects={projects} onSaved={onSaved} />
        </SettingGroup>
      </>
    );
  }
  // A rule that was brought, has holds set or is completed shows its prompt as a plain row instead
  // of the form. Notes are left out for brought rules, for those with holds, and for the once
  // kind, which has no later run to leave a page to. A completed rule of another kind keeps its
  // notes, and only brought rules lack the delete button.
  return (
    <>
      <RuleHead rule={rule} events={events} {...back} />
      <SettingGroup title={settingsAutomationSetup()} line={ruleLine(rule)}>
        {rule.brought || rule.holds !== undefined || rule.state === 'completed' ? (
          <SettingRow name="prompt" title={settingsAutomationSends()} line={rule.prompt} />
        ) : (
          <RuleForm rule={rule} events={events} projects={projects} onSaved={onSaved} />
        )}
      </SettingGroup>
      <RuleHistory ruleId={rule.id} />
      {!rule.brought && rule.holds === undefined && rule.spec.kind !== 'once' && (
        <RuleNotes ruleId={rule.id} />
      )}
      {!rule.brought && <DeleteRule ruleId={rule.id} onDeleted={onBack} />}
    </>
  );
}

/**
 * Label and onBack arrive together from the spread back object; events are needed by the action
 * hook.
 */
interface RuleHeadProps extends Pick<RulePageProps, 'events' | 'onBack'> {
  readonly rule: AutomationRule;
  readonly label: string;
}

function RuleHead({ rule, events, label, onBack }: RuleHeadProps) {
  // The hook hands back finished elements. The button goes inside the page head, while the review
  // and the error are placed after it, so they are drawn even when a draft's button is held back.
  const { button, review, error } = useRuleAction(rule, events);
  return (
    <>
      <SettingPageHead
        label={label}
        onBack={onBack}
        title={
          <>
            {automationTitle(rule)} <RuleMarks rule={rule} />
          </>
        }
      >
        {/* A draft is turned on from its form, with what was changed there. */}
        {rule.state !== 'draft' && button}
      </SettingPageHead>
      {review}
      <SettingError error={error} surface="automation-state" />
    </>
  );
}

/**
 * The reset button is given separate words for asking and for confirming, and its onReset starts
 * the removal.
 */
function DeleteRule({ ruleId, onDeleted }: { readonly ruleId: string; readonly onDeleted: () => void }) {
  const [error, setError] = useState<string | null>(null);
  const remove = async () => {
    try {
      // Leaving the page waits for the removal to succeed. If the call fails, onDeleted is not
      // reached, and the page stays open with the failure shown under the button.
      await ambrovex.automation.remove(ruleId);
      onDeleted();
    } catch (problem) {
      setError(failureWords(problem));
    }
  };
  return (
    <div className="automation-delete">
      <ResetButton
        label={settingsAutomationDelete()}
        confirm={settingsAutomationDeleteForGood()}
        onReset={() => void remove()}
      />
      <SettingError error={error} surface="automation-delete" />
    </div>
  );
}
