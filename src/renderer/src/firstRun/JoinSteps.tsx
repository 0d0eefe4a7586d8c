/*
 * Holds two steps for showing a steerwright from another computer: one lists the commands to run
 * there first, the other asks for the link alone. Both end in the same link field, which sends the
 * trimmed link and shows either a refusal or an error below itself. Neither step moves on by
 * itself when a join succeeds.
 */
import { type FormEvent, type ReactNode, useId, useState } from 'react';
import {
  accountsConnecting,
  designSubmit,
  gateElsewhere,
  gateElsewhereInstall,
  gateElsewhereLink,
  gateElsewhereMake,
  gateElsewhereStart,
  gateJoinKind,
  gateJoinLink,
  gateJoinNoLink,
  gateJoinOther,
  gateJoinUnreachable,
  gateJoinUsed,
  gateRunning,
  gateRunningLink,
} from '../../../shared/i18n/messages.ts';
import type { JoinResult } from '../../../shared/records/thisMac.ts';
import { failureWords } from '../common/failureWords.ts';
import { Button, TextField } from '../design/index.ts';
import { SettingError } from '../settingRows/SettingError.tsx';
import { CommandLine } from './CommandLine.tsx';
import { GateBand } from './GateBand.tsx';

/**
 * Taken from the failing side of the result, so the table below has to name each reason: a new one
 * doesn't compile until it has words.
 */
type Refusal = Extract<JoinResult, { readonly ok: false }>['refused'];

/**
 * Holds the message functions and not their texts, so the words are made when a refusal is shown
 * and not when the module loads.
 */
const REFUSALS: Readonly<Record<Refusal, () => string>> = {
  'not-a-link': gateJoinNoLink,
  kind: gateJoinKind,
  used: gateJoinUsed,
  unreachable: gateJoinUnreachable,
  other: gateJoinOther,
};

/** Starts the steerwright on another computer, which then shows here. */
export function JoinElsewhere({ back }: { readonly back: ReactNode }) {
  return (
    <GateBand title={gateElsewhere()} back={back}>
      <ol className="gate-steps">
        <li>{gateElsewhereInstall()}</li>
        <li>
          {gateElsewhereStart()}
          <CommandLine name="start" command="ambrovex run" />
        </li>
        <li>
          {gateElsewhereMake()}
          <CommandLine name="link" command="ambrovex link" />
        </li>
        <li>
          <LinkField label={gateElsewhereLink()} />
        </li>
      </ol>
    </GateBand>
  );
}

/** Shows a steerwright that runs on another computer already. */
export function JoinRunning({ back }: { readonly back: ReactNode }) {
  return (
    <GateBand title={gateRunning()} back={back}>
      <div className="gate-link">
        <LinkField label={gateRunningLink()} />
      </div>
    </GateBand>
  );
}

/** A link is as good as a sign-in: it is handed on and kept nowhere. */
function LinkField({ label }: { readonly label: string }) {
  // Kept as typed and trimmed where it is used: " abc " is sent as "abc", and a field of spaces
  // alone leaves the button off.
  const [link, setLink] = useState('');
  const [isJoining, setJoining] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);
  const id = useId();
  const join = async (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    setJoining(true);
    // Cleared before the call, so that an old refusal doesn't stand beside a new attempt.
    setProblem(null);
    try {
      const result = await ambrovex.devices.join(link.trim());
      // A refusal is an ordinary answer and has its words in the table. A call that throws goes
      // through `failureWords` instead, and both end in the same line under the field.
      if (!result.ok) setProblem(REFUSALS[result.refused]());
    } catch (error) {
      setProblem(failureWords(error));
    } finally {
      // In `finally`, so that the button comes back after a success, a refusal or an error.
      setJoining(false);
    }
  };
  return (
    <form onSubmit={(event) => void join(event)}>
      <label htmlFor={id}>{label}</label>
      <div className="gate-link-field">
        <TextField
          id={id}
          dir="ltr"
          placeholder={gateJoinLink()}
          value={link}
          onChange={({ target }) => setLink(target.value)}
        />
        <Button type="submit" variant="primary" disabled={link.trim() === '' || isJoining}>
          {isJoining ? accountsConnecting() : designSubmit()}
        </Button>
      </div>
      <SettingError error={problem} surface="join" />
    </form>
  );
}
