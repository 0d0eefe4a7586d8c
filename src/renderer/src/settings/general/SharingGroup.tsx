/*
 * Shows what the app may send about itself and lets the captain decide on it. SharingGroup loads
 * the sharing view, follows its pushes and hands it to Shared, which draws the question, the
 * switches and the terms from that one object. Switches and answers go through the same save, so
 * they share one error. The preview is fetched apart from the view and read again when a new view
 * arrives, so its lists of events follow changes to the settings.
 */
import { type ReactNode, useEffect, useState } from 'react';
import {
  sharingAsk,
  sharingAskContribute,
  sharingAskLine,
  sharingAskNotNow,
  sharingContribution,
  sharingContributionLine,
  sharingContributionNone,
  sharingContributionNoTerms,
  sharingContributionWaiting,
  sharingDiagnostics,
  sharingDiagnosticsAll,
  sharingDiagnosticsLine,
  sharingDiagnosticsNowhere,
  sharingDiagnosticsSent,
  sharingDiagnosticsWaiting,
  sharingInstallId,
  sharingInstallIdLine,
  sharingInstallIdNone,
  sharingNothing,
  sharingReading,
  sharingTerms,
  sharingTitle,
  sharingWhatWouldLeave,
} from '../../../../shared/i18n/messages.ts';
import {
  DIAGNOSTIC_EVENT_NAMES,
  DIAGNOSTIC_EVENTS,
  DIAGNOSTIC_VERSION_FIELD,
  type DiagnosticEventName,
} from '../../../../shared/records/diagnostics.ts';
import type {
  Diagnostic,
  SharingPreview,
  SharingSwitch,
  SharingView,
} from '../../../../shared/records/sharing.ts';
import { Button, Disclosure } from '../../design/index.ts';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { SwitchRow } from '../../settingRows/SwitchRow.tsx';
import { type HeldSetting, useSettingSave } from '../../settingRows/useSettingSave.ts';
import { TermsText } from './TermsText.tsx';
import './SharingGroup.css';

/** What the app may tell about itself, down to each event that waits. */
export function SharingGroup() {
  const held = useSettingSave(ambrovex.settings.getSharing, {
    follow: ({ apply }) => ambrovex.settings.onSharing(apply),
  });
  // Until a value is there, one plain row stands in for the whole group, and an error takes the
  // place of its reading line.
  const { value, error } = held;
  return (
    <SettingGroup title={sharingTitle()}>
      {value ? (
        <Shared held={held} view={value} />
      ) : (
        <SettingRow name="sharing" title={sharingTitle()} line={!error && sharingReading()} error={error} />
      )}
    </SettingGroup>
  );
}

function Shared({ held, view }: { readonly held: HeldSetting<SharingView>; readonly view: SharingView }) {
  const { error, save } = held;
  const { diagnostics, contribution, diagnosticsDestination: destination, terms, askPending } = view;
  const preview = usePreview(view);
  // Takes the switch's name first and gives back its handler: set('diagnostics') is the function
  // that onChange later calls with true or false.
  const set = (name: SharingSwitch) => (on: boolean) =>
    void save(() => ambrovex.settings.setSharing(name, on));
  const answer = (said: 'not-now' | 'contribute') =>
    void save(() => ambrovex.settings.answerSharingAsk(said));
  // The question needs both a pending ask and terms to agree to. While an ask is pending the
  // diagnostics switch leaves the shared error out, so that it doesn't stand in two rows. Without
  // terms, contribution is a row of words with no switch. A destination that isn't null must be a
  // full URL, since new URL throws on anything else, and here that would break the render.
  return (
    <>
      {askPending && terms && (
        <SettingRow name="sharing-ask" title={sharingAsk()} line={sharingAskLine()} error={error}>
          <Button onClick={() => answer('not-now')}>{sharingAskNotNow()}</Button>
          <Button variant="primary" onClick={() => answer('contribute')}>
            {sharingAskContribute()}
          </Button>
        </SettingRow>
      )}
      <SwitchRow
        name="diagnostics"
        title={sharingDiagnostics()}
        line={destination === null ? sharingDiagnosticsNowhere() : sharingDiagnosticsLine()}
        error={askPending ? null : error}
        checked={diagnostics.enabled}
        onChange={set('diagnostics')}
      />
      {destination !== null && (
        <SettingRow
          name="install-id"
          title={sharingInstallId()}
          line={sharingInstallIdLine({ place: new URL(destination).host })}
          below={<code>{diagnostics.installId ?? sharingInstallIdNone()}</code>}
        />
      )}
      {terms ? (
        <SwitchRow
          name="contribution"
          title={sharingContribution()}
          line={sharingContributionLine()}
          checked={contribution.enabled}
          onChange={set('contribution')}
        />
      ) : (
        <SettingRow name="contribution" title={sharingContribution()} line={sharingContributionNoTerms()} />
      )}
      <WhatWouldLeave preview={preview} />
      {terms && (
        <Unfolding name="sharing-terms" title={sharingTerms()}>
          <TermsText text={terms.text} />
        </Unfolding>
      )}
    </>
  );
}

/**
 * An undefined preview shows the reading line. The list of event kinds at the end comes from
 * constants, so it is there without waiting for the preview.
 */
function WhatWouldLeave({ preview }: { readonly preview: SharingPreview | undefined }) {
  return (
    <Unfolding name="sharing-preview" title={sharingWhatWouldLeave()}>
      {preview ? (
        <>
          <Events title={sharingDiagnosticsWaiting()} events={preview.diagnostics.pending} />
          <Events title={sharingDiagnosticsSent()} events={preview.diagnostics.sent} />
          <h3>{sharingContributionWaiting()}</h3>
          {preview.contribution.pending.length === 0 ? (
            <p>{sharingContributionNone()}</p>
          ) : (
            <pre>{JSON.stringify(preview.contribution.pending, null, 2)}</pre>
          )}
        </>
      ) : (
        <p>{sharingReading()}</p>
      )}
      <h3>{sharingDiagnosticsAll()}</h3>
      <pre>{DIAGNOSTIC_EVENT_NAMES.map(eventLine).join('\n')}</pre>
    </Unfolding>
  );
}

/**
 * Writes one line per event: the time in UTC, the name, then the data as JSON. An empty list gets
 * words instead of an empty block.
 */
function Events({ title, events }: { readonly title: string; readonly events: readonly Diagnostic[] }) {
  return (
    <>
      <h3>{title}</h3>
      {events.length === 0 ? (
        <p>{sharingNothing()}</p>
      ) : (
        <pre>
          {events
            .map(({ at, name, data }) => `${new Date(at).toISOString()} ${name} ${JSON.stringify(data)}`)
            .join('\n')}
        </pre>
      )}
    </>
  );
}

function eventLine(name: DiagnosticEventName): string {
  // Field names are read from the event's own definition, so a field added there appears here by
  // itself. An event with fields a and b gives its name, a, b and then the version field.
  return [name, ...Object.keys(DIAGNOSTIC_EVENTS[name]), DIAGNOSTIC_VERSION_FIELD].join(' · ');
}

function Unfolding({
  name,
  title,
  children,
}: {
  readonly name: string;
  readonly title: string;
  readonly children: ReactNode;
}) {
  return (
    <div className="sharing-more" data-setting={name}>
      <Disclosure label={title}>{children}</Disclosure>
    </div>
  );
}

/** What waits changes with each push of the view. */
function usePreview(view: SharingView): SharingPreview | undefined {
  const [preview, setPreview] = useState<SharingPreview>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: read again with each new view.
  useEffect(() => {
    // Guards against late answers: after a newer view has started its own read, the older one may
    // still resolve and would overwrite the fresher preview.
    let isCurrent = true;
    // A failed read is dropped, which leaves the preview as it was.
    ambrovex.settings.previewSharing().then(
      (next) => isCurrent && setPreview(next),
      () => {},
    );
    // Runs before the next view's effect and at unmount, so each read has a flag of its own.
    return () => {
      isCurrent = false;
    };
  }, [view]);
  return preview;
}
