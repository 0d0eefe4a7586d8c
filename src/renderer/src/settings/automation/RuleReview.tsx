/*
 * A dialog that spells out a spec before it is turned on: when it runs, what an event rule listens
 * to, the next dates, the prompt as it would be sent, and what happens to missed runs. It works
 * everything out from its props, the coming runs and the name of this machine. It saves nothing
 * itself; both buttons only call back to the owner, which also closes it.
 */
import {
  settingsAutomationBack,
  settingsAutomationEachTime,
  settingsAutomationLooks,
  settingsAutomationNextRun,
  settingsAutomationPassed,
  settingsAutomationPromptSent,
  settingsAutomationReview,
  settingsAutomationTurnOn,
} from '../../../../shared/i18n/messages.ts';
import type { AutomationEvent, AutomationSpec } from '../../../../shared/records/automation.ts';
import {
  automationDateWords,
  automationWhenWords,
  automationZoneOf,
  listenedOf,
  previewPrompt,
  reviewCanTurnOn,
  reviewMissedWords,
} from '../../../../shared/words/automations.ts';
import { Button, Dialog } from '../../design/index.ts';
import { isView } from '../../state/home/place.ts';
import { useShellStore } from '../../state/shell.ts';
import { useComingRuns } from './useAutomations.ts';

export interface RuleReviewProps {
  readonly spec: AutomationSpec;
  /** What an event rule waits for, where the home has worded it. */
  readonly when?: string | undefined;
  /**
   * The text as written, with its details still unfilled; the preview fills them in.
   */
  readonly prompt: string;
  readonly events: readonly AutomationEvent[];
  /**
   * True while the owner is saving. The dialog stays open meanwhile, and the turn-on button shows
   * it.
   */
  readonly pending: boolean;
  readonly onTurnOn: () => void;
  readonly onClose: () => void;
}

/** Shows when an automation will run and what it will say, before the captain turns it on. */
export function RuleReview({ spec, when, prompt, events, pending, onTurnOn, onClose }: RuleReviewProps) {
  const thisMac = useShellStore((state) => state.thisMac);
  // Null means the coming runs are not known, which is kept apart from an empty list, meaning
  // there are none.
  const coming = useComingRuns(spec);
  // Gives what an event rule listens to, or nothing, in which case the paragraph on how often it
  // looks and its filter values is left out.
  const listened = listenedOf({ spec, when }, events);
  // Nothing is called over while the coming runs are unknown, so the warning does not flash up
  // before they arrive. Once they are known, reviewCanTurnOn decides from the spec and the list,
  // and a refusal both shows the alert and disables the button.
  const isOver = coming !== null && !reviewCanTurnOn(spec, coming);
  return (
    <Dialog title={settingsAutomationReview()} onClose={onClose}>
      <div className="automation-review">
        <p>
          <strong>{automationWhenWords(spec, listened?.words ?? when)}</strong>
        </p>
        {listened && (
          <p>
            {settingsAutomationEachTime()} {settingsAutomationLooks({ count: listened.every })}.
            {Object.values(listened.filter ?? {}).map((value) => (
              <span key={value}> {value}</span>
            ))}
          </p>
        )}
        {coming && coming.length > 0 && (
          <dl>
            <dt>{settingsAutomationNextRun({ count: coming.length })}</dt>
            {coming.map((at) => (
              <dd key={at}>{automationDateWords(at, automationZoneOf(spec))}</dd>
            ))}
          </dl>
        )}
        {isOver && <p role="alert">{settingsAutomationPassed()}</p>}
        <div>
          <strong>{settingsAutomationPromptSent()}</strong>
          <pre>{previewPrompt(spec, prompt, coming ?? [], Date.now())}</pre>
        </div>
        <p className="automation-quiet">
          {reviewMissedWords(spec, isView(thisMac) ? thisMac.name : undefined)}
        </p>
        <div className="automation-buttons">
          <Button variant="primary" autoFocus disabled={isOver} pending={pending} onClick={onTurnOn}>
            {settingsAutomationTurnOn()}
          </Button>
          <Button variant="ghost" onClick={onClose}>
            {settingsAutomationBack()}
          </Button>
        </div>
      </div>
    </Dialog>
  );
}
