/*
 * Puts a rule into what a list can show of it: one line of text made of parts, and at most one
 * badge. Both work from the rule alone and keep no state.
 */
import {
  settingsAutomationBrought,
  settingsAutomationDraft,
  settingsAutomationFailing,
  settingsAutomationNext,
  settingsAutomationPaused,
  settingsAutomationSteerwrights,
} from '../../../../shared/i18n/messages.ts';
import type { AutomationRule } from '../../../../shared/records/automation.ts';
import {
  automationDateWords,
  automationLooksFailingWords,
  automationWhenWords,
  automationZoneOf,
} from '../../../../shared/words/automations.ts';
import { Badge } from '../../design/index.ts';

/** When a rule runs, and what there is to say of it. */
export function ruleLine({
  spec,
  when,
  nextFire,
  failing,
  brought,
  captainRequested,
}: AutomationRule): string {
  // A brought rule gets this fixed line alone, without its schedule, next run or failure.
  if (brought) return settingsAutomationBrought();
  const next = nextFire === undefined ? undefined : automationDateWords(nextFire, automationZoneOf(spec));
  // Parts that don't apply add nothing, so no stray dot appears. The next run is left out for a
  // rule that runs once.
  return [
    automationWhenWords(spec, when),
    ...(next !== undefined && spec.kind !== 'once' ? [settingsAutomationNext({ dates: next })] : []),
    ...(captainRequested ? [] : [settingsAutomationSteerwrights()]),
    ...(failing ? [automationLooksFailingWords(failing)] : []),
  ].join(' · ');
}

/** How a rule stands, where it doesn't simply run. */
export function RuleMarks({ rule: { state, failing } }: { readonly rule: AutomationRule }) {
  // Failing comes first, so a paused rule that fails shows only the failing badge.
  if (failing) return <Badge tone="danger">{settingsAutomationFailing()}</Badge>;
  if (state === 'draft') return <Badge outline>{settingsAutomationDraft()}</Badge>;
  if (state === 'paused') return <Badge outline>{settingsAutomationPaused()}</Badge>;
  return null;
}
