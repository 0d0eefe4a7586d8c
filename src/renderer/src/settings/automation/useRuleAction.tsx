/*
 * Gives a rule's row its button, the review that may open from it, and the words of a failed
 * request. Pausing and going on are sent at once, while a draft first opens the review, whose yes
 * saves it as enabled. Both ways go through `run`, which holds the pending and error state.
 */
import { type ReactNode, useState } from 'react';
import type { AutomationEvent, AutomationRule } from '../../../../shared/records/automation.ts';
import { ruleAction } from '../../../../shared/words/automations.ts';
import { failureWords } from '../../common/failureWords.ts';
import { Button } from '../../design/index.ts';
import { RuleReview } from './RuleReview.tsx';
import { draftOf, saveOf } from './ruleDraft.ts';

/** The one thing to do with a rule where it stands: pause it, let it go on, or look at a draft and turn it on. */
export function useRuleAction(
  rule: AutomationRule,
  events: readonly AutomationEvent[],
): { readonly button: ReactNode; readonly review: ReactNode; readonly error: string | null } {
  const [error, setError] = useState<string | null>(null);
  const [isPending, setPending] = useState(false);
  const [isReviewing, setReviewing] = useState(false);
  const action = ruleAction(rule);
  const run = async (request: () => Promise<unknown>) => {
    setPending(true);
    setError(null);
    try {
      await request();
    } catch (problem) {
      setError(failureWords(problem));
    } finally {
      setPending(false);
      // The review closes after a failure too; the reason stays in `error` for the caller to show.
      setReviewing(false);
    }
  };
  const press = () => {
    if (action?.id === 'review') setReviewing(true);
    else void run(() => ambrovex.automation.setState(rule.id, action?.id === 'pause' ? 'paused' : 'enabled'));
  };
  // Sends the rule back as it stands, with its own spec rather than one rebuilt from the draft's
  // text fields.
  const turnOn = () =>
    ambrovex.automation.save({ ...saveOf(draftOf(rule), rule.spec, rule.id), enable: true });
  // While the review is open the pending mark belongs there, not on the button behind it.
  return {
    error,
    button: action && (
      <Button size="sm" pending={isPending && !isReviewing} onClick={press}>
        {action.label}
      </Button>
    ),
    review: isReviewing && (
      <RuleReview
        spec={rule.spec}
        when={rule.when}
        prompt={rule.prompt}
        events={events}
        pending={isPending}
        onTurnOn={() => void run(turnOn)}
        onClose={() => setReviewing(false)}
      />
    ),
  };
}
