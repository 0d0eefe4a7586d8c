/*
 * Lays a sheet over a fresh start, leads through its steps, and takes it away once the shell store
 * no longer calls the gate open. That one flag drives the mark on the document's root, the cleanup
 * on closing and the fade, during which the sheet is still drawn but inert. Inside, what the store
 * says of this computer goes before the step that was picked by hand. Connecting is shared with
 * the accounts' code, so leaving a step or the gate has to cancel it explicitly.
 */
import { useEffect, useLayoutEffect, useState } from 'react';
import {
  gateBack,
  gateCheckAgain,
  gateConnect,
  gateConnecting,
  gateElsewhere,
  gateElsewhereLine,
  gateHere,
  gateHereLine,
  gateIntro,
  gateRunning,
  gateRunningLine,
  gateWelcome,
  gateWhere,
} from '../../../shared/i18n/messages.ts';
import { connecting } from '../accounts/pageConnecting.ts';
import { Button, motionToken } from '../design/index.ts';
import { focusTakenElsewhere } from '../focus/available.ts';
import { isGateOpen } from '../state/home/firstRunSlice.ts';
import { isView } from '../state/home/place.ts';
import { shellStore, useShellStore } from '../state/shell.ts';
import { ConnectHere } from './ConnectHere.tsx';
import { FreshCheckAsk } from './FreshCheckAsk.tsx';
import { GateBand } from './GateBand.tsx';
import { JoinElsewhere, JoinRunning } from './JoinSteps.tsx';
import { useJoining } from './useJoining.ts';
import './FirstRunGate.css';

type Step = 'elsewhere' | 'here' | 'running' | 'where';

/** Leads from a fresh start to a steerwright that can answer: where it lives, and what it thinks with. */
export function FirstRunGate() {
  const isOpen = useShellStore(isGateOpen);
  const isDrawn = useDissolving(isOpen);
  // A layout effect, so that the root carries its mark before the browser paints the open gate.
  useLayoutEffect(() => {
    if (!isOpen) return;
    document.documentElement.dataset.firstRun = 'open';
    // Runs when the gate closes, and also if it is unmounted while open.
    return () => {
      delete document.documentElement.dataset.firstRun;
      connecting.cancel();
      // Read from the store now and not from a render: the view may have changed since the gate
      // opened, and this effect doesn't run again for that.
      const { view, focusMainMessage } = shellStore.getState();
      if (view === 'home' && !focusTakenElsewhere()) focusMainMessage();
    };
  }, [isOpen]);
  // Dropping the steps here also forgets which one was reached. A gate that opens again later
  // starts from its first step, while one that reopens before it has dissolved goes on where it
  // was.
  if (!isDrawn) return null;
  return (
    <div className="gate">
      <section
        className="gate-sheet"
        data-first-run-gate={isOpen ? 'open' : 'closing'}
        data-window-region="first-run"
        inert={!isOpen}
      >
        <GateSteps />
      </section>
    </div>
  );
}

function GateSteps() {
  const check = useShellStore(({ firstRun }) => firstRun?.freshCheck);
  // The check picks the first step at mount and no later. One that arrives afterwards doesn't move
  // the step, though it changes what 'here' draws.
  const [step, setStep] = useState<Step>(check ? 'here' : 'where');
  const reached = useShellStore(({ thisMac }) =>
    isView(thisMac) && thisMac.contact === 'reaching' ? thisMac.name : undefined,
  );
  const isViewing = useShellStore(({ thisMac }) => isView(thisMac));
  const back = (
    <Button
      variant="ghost"
      size="sm"
      onClick={() => {
        // Going back removes the step but not a sign-in begun in it, whose state lives outside the
        // component.
        connecting.cancel();
        setStep('where');
      }}
    >
      {gateBack()}
    </Button>
  );
  // Has to come before the test of `isViewing`, which is true while the other computer is being
  // reached as well.
  if (reached !== undefined) {
    return (
      <GateBand title={gateConnecting({ name: reached })}>
        <p className="gate-reaching" role="status" aria-hidden="true" />
      </GateBand>
    );
  }
  // Where the steerwright lives is settled: it still needs something to think with there.
  if (isViewing) return <ConnectHere title={gateConnect()} back={null} />;
  switch (step) {
    case 'where':
      return <Where onPick={setStep} />;
    case 'here':
      return check ? (
        <ConnectHere
          title={gateCheckAgain({ name: check.label })}
          back={back}
          first={<FreshCheckAsk check={check} />}
        />
      ) : (
        <ConnectHere title={gateConnect()} back={back} />
      );
    case 'elsewhere':
      return <JoinElsewhere back={back} />;
    case 'running':
      return <JoinRunning back={back} />;
  }
}

function Where({ onPick }: { readonly onPick: (step: Step) => void }) {
  // When set, it replaces the line of both ways that need another computer and turns them off.
  // 'here' stays open whatever it says.
  const { missing } = useJoining();
  const choices = [
    { step: 'here', name: gateHere(), line: gateHereLine(), isOff: false },
    {
      step: 'elsewhere',
      name: gateElsewhere(),
      line: missing ?? gateElsewhereLine(),
      isOff: missing !== undefined,
    },
    {
      step: 'running',
      name: gateRunning(),
      line: missing ?? gateRunningLine(),
      isOff: missing !== undefined,
    },
  ] as const;
  return (
    <GateBand
      title={gateWelcome()}
      lines={
        <>
          <p>{gateIntro()}</p>
          <p>{gateWhere()}</p>
        </>
      }
    >
      <div className="gate-choices">
        {choices.map(({ step, name, line, isOff }) => (
          <button
            key={step}
            type="button"
            className="gate-choice"
            data-gate-choice={step}
            aria-disabled={isOff}
            onClick={() => {
              // `aria-disabled` doesn't stop a press as `disabled` would. The button can still
              // take the focus and have its line read, and this test is what refuses the step.
              if (!isOff) onPick(step);
            }}
          >
            <strong>{name}</strong>
            <span>{line}</span>
          </button>
        ))}
      </div>
    </GateBand>
  );
}

/** Whether something is drawn: as long as it is open, and then until it has dissolved. */
function useDissolving(isOpen: boolean): boolean {
  const [isDrawn, setDrawn] = useState(isOpen);
  // Set while rendering, so that React renders again at once and the gate isn't missing for a
  // frame.
  if (isOpen && !isDrawn) setDrawn(true);
  useEffect(() => {
    if (isOpen) return;
    const timer = setTimeout(() => setDrawn(false), motionToken(document.documentElement, '--dur-slow'));
    // A gate that reopens before the time is up clears the timer, which would otherwise take the
    // open gate away.
    return () => clearTimeout(timer);
  }, [isOpen]);
  return isDrawn;
}
