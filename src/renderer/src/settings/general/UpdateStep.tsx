/*
 * Shows how far the app's update is, with its buttons, and polls while something is under way.
 * Status and flags come from the shell store; updateStep turns them into a line, a percentage and
 * one or two buttons, and the component draws that result. A press goes through runUpdateStep to
 * an action of the store, or to the clipboard.
 */
import { useEffect } from 'react';
import { updateActionReleases } from '../../../../shared/i18n/messages.ts';
import { Button } from '../../design/index.ts';
import { shellStore, useShellStore } from '../../state/shell.ts';
import { useNow } from '../../taskFacts/useNow.ts';
import { type UpdateAction, type UpdateButton, updateStep } from './updateStep.ts';
import './UpdateStep.css';

/** How often the window looks how far an update is. */
const FOLLOW_MS = 1_000;

/** Where this computer's own update stands, and what the captain can do about it. */
export function UpdateStep() {
  const status = useShellStore(({ updateStatus }) => updateStatus);
  const checking = useShellStore(({ updateChecking }) => updateChecking);
  const busy = useShellStore(({ updateBusy }) => updateBusy);
  const problem = useShellStore(({ updateProblem }) => updateProblem);
  const now = useNow();
  // A missing status counts as not moving, so the load at mount has to bring one before its phase
  // can start the polling.
  const isMoving = busy || status?.work !== undefined || status?.phase === 'checking';
  // Loads at once on mount and whenever isMoving flips, and repeats each second only while it is
  // true.
  useEffect(() => {
    const { loadUpdate } = shellStore.getState();
    void loadUpdate();
    const timer = isMoving ? setInterval(() => void loadUpdate(), FOLLOW_MS) : undefined;
    // clearInterval accepts undefined, so the case without a timer needs no check.
    return () => clearInterval(timer);
  }, [isMoving]);
  const step = updateStep(status, { checking, busy, problem, now });
  if (!step) return null;
  // The command travels with every press, though only copy uses it.
  const press = (action: UpdateAction) => void runUpdateStep(action, step.command);
  // Waiting titles pass through a Set because they serve as keys, and two equal titles would
  // clash.
  return (
    <div className="update-step" data-update-state={step.state}>
      <p role="status" data-update-line data-problem={step.problem}>
        {step.line}
        {step.version && (
          <button
            type="button"
            className="update-version"
            title={updateActionReleases()}
            onClick={() => press('release')}
          >
            {step.version}
          </button>
        )}
      </p>
      {step.percent !== undefined && <progress max={100} value={step.percent} aria-label={step.line} />}
      {step.waiting && step.waiting.length > 0 && (
        <ul>
          {[...new Set(step.waiting)].map((title) => (
            <li key={title}>{title}</li>
          ))}
        </ul>
      )}
      {step.command !== undefined && <code data-update-command>{step.command}</code>}
      <div className="update-buttons">
        <StepButton button={step.primary} isPrimary onPress={press} />
        {step.secondary && <StepButton button={step.secondary} onPress={press} />}
      </div>
    </div>
  );
}

function StepButton({
  button: { action, label, disabled },
  isPrimary = false,
  onPress,
}: {
  readonly button: UpdateButton;
  readonly isPrimary?: boolean;
  readonly onPress: (action: UpdateAction) => void;
}) {
  // A check isn't drawn as the leading button even in the primary place. Neither is a button
  // without an action, which is also disabled.
  const leads = isPrimary && action !== undefined && action !== 'check';
  return (
    <Button
      variant={leads ? 'primary' : 'secondary'}
      size="sm"
      disabled={disabled || action === undefined}
      onClick={() => action && onPress(action)}
    >
      {label}
    </Button>
  );
}

async function runUpdateStep(action: UpdateAction, command = ''): Promise<void> {
  const { checkUpdate, installUpdate, putOffUpdate, openReleasePage } = shellStore.getState();
  // The action's name is the key, so a new kind of action needs an entry here.
  const acts = {
    check: checkUpdate,
    install: installUpdate,
    later: putOffUpdate,
    release: openReleasePage,
    // Wrapped in a function because writeText has to be called on the clipboard object, with the
    // command as its text.
    copy: () => navigator.clipboard.writeText(command),
  };
  await acts[action]();
}
