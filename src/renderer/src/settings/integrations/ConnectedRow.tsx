/*
 * Renders one connected service as a row: its facts and problem, at most one next button, and
 * details that fold out behind its name. What the button does follows from the Google standing
 * first and the health second. It may open a step below the row, send a request or start a sign-in
 * at a host. While a step or a host sign-in is open, the button is hidden, so the same thing is
 * not begun twice. Folding the details is independent of those steps.
 */
import { useEffect, useId, useRef, useState } from 'react';
import {
  settingsIntegrationsAs,
  settingsIntegrationsCheck,
  settingsIntegrationsChecking,
  settingsIntegrationsCollapsed,
  settingsIntegrationsConnected,
  settingsIntegrationsExpanded,
  settingsIntegrationsNeedsSignIn,
  settingsIntegrationsPaused,
  settingsIntegrationsSignedIn,
  settingsIntegrationsSignInAgain,
  settingsIntegrationsUnreached,
} from '../../../../shared/i18n/messages.ts';
import {
  INTEGRATION_KIND_NAMES,
  type IntegrationHealth,
  type IntegrationRow,
} from '../../../../shared/integrations/integrationsView.ts';
import { forgeSignInTarget } from '../../../../shared/records/forgeSignIn.ts';
import { ConnectAside } from '../../accounts/ConnectAside.tsx';
import { connecting, useConnectStep } from '../../accounts/pageConnecting.ts';
import { ignored } from '../../common/ignored.ts';
import { Badge, Button, ChevronGlyph } from '../../design/index.ts';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { useRequest } from '../../settingRows/useRequest.ts';
import { GoogleClientSetup } from './GoogleClientSetup.tsx';
import { GoogleNotice } from './GoogleNotice.tsx';
import { googleNextWords, googleStanding, hasGoogleClient } from './googleWords.ts';
import { RowDetails } from './RowDetails.tsx';
import { useFocusBack } from './useFocusBack.ts';

/**
 * Holds the message functions rather than their results, so the words are made at each render. The
 * Record type demands an entry for every health, so a new one does not compile until it is worded
 * here.
 */
const HEALTH_WORDS: Readonly<Record<IntegrationHealth, () => string>> = {
  ok: settingsIntegrationsSignedIn,
  starting: settingsIntegrationsChecking,
  needs_reauth: settingsIntegrationsNeedsSignIn,
  unavailable: settingsIntegrationsUnreached,
};

export interface ConnectedRowProps {
  readonly row: IntegrationRow;
  /** Somebody was led here. */
  readonly isChosen: boolean;
}

/** One connected service: how it stands, what the captain does next, and behind its name all that can be set. */
export function ConnectedRow({ row, isChosen }: ConnectedRowProps) {
  const { id, kind, name, account, host, health, problem, paused } = row;
  // Only the first render reads isChosen here; the effect below handles a row that is chosen
  // later.
  const [isOpen, setOpen] = useState(isChosen);
  const [step, setStep] = useState<'notice' | 'set-up' | null>(null);
  const { signIn } = useConnectStep();
  const { isBusy, error, run } = useRequest();
  const toggle = useRef<HTMLButtonElement>(null);
  // The next button can be gone once a step has closed, for example when the service no longer
  // needs anything. The toggle is rendered in either case, so it is handed over too.
  const opener = useFocusBack<HTMLButtonElement>(step !== null, toggle);
  // Names the details for aria-controls, which is set only while they are open, as the element
  // does not exist otherwise.
  const details = useId();
  // Depends on isChosen alone, so a captain who folds the row afterwards is not overruled by the
  // next render. The focus has to wait for an effect because the button must be in the page first.
  useEffect(() => {
    if (!isChosen) return;
    setOpen(true);
    toggle.current?.focus();
  }, [isChosen]);
  const closeStep = () => setStep(null);
  // Other kinds get an empty object, so title, line and next can be read below without asking for
  // the kind again.
  const google = kind === 'google' ? googleStanding(row) : {};
  // The first test is needed: with no host and no sign-in under way, both sides of the comparison
  // would be undefined, and the row would count as signing in.
  const isHostSigningIn = host !== undefined && signIn?.target.providerId === host;
  // The function is hoisted from below, but it reads google and health, so this call must stay
  // after both are set.
  const next = nextOf();
  // The name of the kind is left out when the service bears the same name, so that it is not said
  // twice.
  const facts = [
    ...(name === INTEGRATION_KIND_NAMES[kind] ? [] : [INTEGRATION_KIND_NAMES[kind]]),
    ...(account === undefined ? [] : [settingsIntegrationsAs({ account })]),
    // A server that asks for no sign-in has none.
    health === 'ok' && kind === 'mcp' ? settingsIntegrationsConnected() : HEALTH_WORDS[health](),
  ];
  return (
    <SettingRow
      name={`integration-${id}`}
      title={
        <span className="integrations-title">
          <button
            ref={toggle}
            type="button"
            className="integrations-toggle"
            aria-expanded={isOpen}
            aria-controls={isOpen ? details : undefined}
            aria-label={(isOpen ? settingsIntegrationsExpanded : settingsIntegrationsCollapsed)({ name })}
            data-integration-toggle={id}
            onClick={() => setOpen(!isOpen)}
          >
            <ChevronGlyph size={12} />
            {name}
          </button>
          {paused && <Badge outline>{settingsIntegrationsPaused()}</Badge>}
          {google.title && <Badge tone="warn">{google.title}</Badge>}
        </span>
      }
      line={
        <span className="integrations-facts">
          {facts.join(' · ')}
          {(problem ?? google.line) && <span className="integrations-problem">{problem ?? google.line}</span>}
        </span>
      }
      error={error}
      below={
        (isOpen || step || isHostSigningIn) && (
          <>
            {isHostSigningIn && <ConnectAside />}
            {step === 'notice' && <GoogleNotice onClose={closeStep} />}
            {step === 'set-up' && <GoogleClientSetup onClose={closeStep} onKept={() => setStep('notice')} />}
            {isOpen && <RowDetails id={details} row={row} />}
          </>
        )
      }
    >
      {next && !step && !isHostSigningIn && (
        <Button
          ref={opener}
          size="sm"
          variant={health === 'needs_reauth' ? 'primary' : 'secondary'}
          pending={isBusy}
          data-integration-next={id}
          onClick={next.act}
        >
          {next.label}
        </Button>
      )}
    </SettingRow>
  );

  // Returns undefined when there is nothing to do, and then no button is rendered. A next step for
  // Google wins over the health: a row that is also 'unavailable' offers that step, not the check.
  function nextOf(): { readonly label: string; readonly act: () => void } | undefined {
    if (google.next) {
      const { next: todo } = google;
      const act = () => {
        // A link opens outside the app, and a failure to open it is ignored. Otherwise the set-up
        // shows if it must be repeated or no client exists yet, and the notice if one does.
        if (todo.step === 'open') void ambrovex.app.openExternal(todo.link).catch(ignored);
        else if (todo.step === 'set-up-again' || !hasGoogleClient(row.client)) setStep('set-up');
        else setStep('notice');
      };
      return { label: googleNextWords(todo.step), act };
    }
    if (health === 'unavailable') {
      return {
        label: settingsIntegrationsCheck(),
        // Checks by kind, whereas the sign-in below goes by the id of the row.
        act: () => void run(() => ambrovex.integrations.check(kind)),
      };
    }
    if (health !== 'needs_reauth') return undefined;
    return {
      label: settingsIntegrationsSignInAgain(),
      act: () => {
        // A service without a host signs in through run, so waiting and errors show on this row.
        // The host sign-in does not pass through run and sets neither.
        if (host === undefined) void run(() => ambrovex.integrations.signIn(id));
        else connecting.signInToHost(host, forgeSignInTarget(`${kind}:${host}`).kind);
      },
    };
  }
}
