/*
 * Draws the rarely used areas under the list of secrets from one table, which says for each its
 * label, its line, when it is there and what it contains. `SecretsAreas` filters that table by the
 * current view and keeps at most one area open. The contents read the same view and send their
 * commands through `act`; questions about a device or the history appear inside their own area.
 * Exporting the history goes past `act` and reports its end in words held there.
 */
import { type ReactNode, useState } from 'react';
import { formatDateTime, formatNumber } from '../../../../shared/i18n/formats.ts';
import {
  settingsSecretsCode,
  settingsSecretsDeleteHistory,
  settingsSecretsDevices,
  settingsSecretsDevicesLine,
  settingsSecretsEndRead,
  settingsSecretsExport,
  settingsSecretsExported,
  settingsSecretsExportFailed,
  settingsSecretsExportNone,
  settingsSecretsHistory,
  settingsSecretsHistoryLine,
  settingsSecretsHistoryNone,
  settingsSecretsPermissions,
  settingsSecretsPermissionsLine,
  settingsSecretsRecovered,
  settingsSecretsRecovery,
  settingsSecretsRecoveryLine,
  settingsSecretsRecoveryRestore,
  settingsSecretsRecoverySave,
  settingsSecretsSource,
  settingsSecretsStop,
} from '../../../../shared/i18n/messages.ts';
import type { SecretsView } from '../../../../shared/records/secretsView.ts';
import { Button } from '../../design/index.ts';
import { OpeningRow } from './OpeningRow.tsx';
import { SecretQuestion } from './SecretQuestion.tsx';
import { lineOfUse, secretName } from './secretWords.ts';
import type { HeldSecrets } from './useSecrets.ts';

interface AreaProps {
  readonly view: SecretsView;
  readonly secrets: HeldSecrets;
}

/**
 * `label` and `line` are functions called at each drawing, so their words are not fixed when the
 * module loads.
 */
interface Area {
  readonly label: () => string;
  readonly line: (view: SecretsView) => string;
  /** Whether there is anything to show. */
  readonly isThere: (view: SecretsView) => boolean;
  readonly Content: (props: AreaProps) => ReactNode;
}

/** What is rarely needed, each behind a quiet line under the list. */
const SECRETS_AREAS = {
  permissions: {
    label: settingsSecretsPermissions,
    line: ({ reads }) => settingsSecretsPermissionsLine({ count: reads.length }),
    isThere: ({ reads }) => reads.length > 0,
    Content: Permissions,
  },
  devices: {
    label: settingsSecretsDevices,
    line: ({ devices }) => settingsSecretsDevicesLine({ count: devices.length }),
    isThere: ({ devices }) => devices.length > 0,
    Content: Devices,
  },
  history: {
    label: settingsSecretsHistory,
    // Rounded up by thousands, so that a history of a few bytes is never shown as 0: 1 byte gives
    // 1, and 1,500 bytes give 2.
    line: ({ historyBytes }) =>
      historyBytes === 0
        ? settingsSecretsHistoryNone()
        : settingsSecretsHistoryLine({ kilobytes: formatNumber(Math.ceil(historyBytes / 1000)) }),
    // Depends on the store and not on the number of uses, so an empty history still has its area
    // and says so.
    isThere: ({ availability }) => availability === 'available',
    Content: History,
  },
  recovery: {
    label: settingsSecretsRecovery,
    line: settingsSecretsRecoveryLine,
    // There whatever the availability, since restoring is wanted just when the store can't be
    // used.
    isThere: () => true,
    Content: Recovery,
  },
} as const satisfies Readonly<Record<string, Area>>;

export function SecretsAreas({ view, secrets }: AreaProps) {
  const needsCopy = view.availability === 'lost' || view.availability === 'tampered';
  // Undefined means nothing was toggled yet, null that the open area was closed by hand.
  const [chosen, setOpened] = useState<string | null>();
  // With a lost store and nothing toggled, recovery stands open by itself. Closing it sets null,
  // which no longer equals undefined, so it stays closed. Treating the two alike would open it
  // again at once.
  const opened = chosen === undefined && needsCopy ? 'recovery' : chosen;
  // The table's own order is the order of the rows. The annotation lets every entry be used as a
  // plain `Area`.
  const areas: readonly [string, Area][] = Object.entries(SECRETS_AREAS);
  // An area that stops being there is left out, but its name stays in `chosen`, so it would come
  // back open.
  return areas
    .filter(([, { isThere }]) => isThere(view))
    .map(([name, { label, line, Content }]) => (
      <div key={name} className="secrets-row">
        <OpeningRow
          title={label()}
          line={line(view)}
          isOpen={opened === name}
          onToggle={() => setOpened(opened === name ? null : name)}
          marks={{ 'data-secrets-area': name }}
        >
          <Content view={view} secrets={secrets} />
        </OpeningRow>
      </div>
    ));
}

/**
 * Needs no words for an empty list, as the area is left out when `reads` is empty.
 */
function Permissions({ view: { reads }, secrets: { act } }: AreaProps) {
  return (
    <ul className="secrets-uses">
      {reads.map(({ id, label, destination, expires }) => (
        <li key={id}>
          <span className="secrets-words">
            <span dir="auto">{label}</span>
            <small>{[destination, formatDateTime(expires)].join(' · ')}</small>
          </span>
          <Button size="sm" onClick={() => void act({ kind: 'end-read', id })}>
            {settingsSecretsEndRead()}
          </Button>
        </li>
      ))}
    </ul>
  );
}

/**
 * The question stands once under the whole list, not beside the device it is about.
 */
function Devices({ view: { devices, question }, secrets }: AreaProps) {
  return (
    <>
      <ul className="secrets-uses">
        {devices.map(({ device, label, code }) => (
          <li key={device}>
            <span className="secrets-words">
              <span dir="auto">{label}</span>
              <small>{settingsSecretsCode({ code })}</small>
            </span>
            <Button size="sm" danger onClick={() => void secrets.act({ kind: 'forget-device', device })}>
              {settingsSecretsStop()}
            </Button>
          </li>
        ))}
      </ul>
      {question?.about.kind === 'device' && <SecretQuestion question={question} secrets={secrets} />}
    </>
  );
}

function History({ view: { entries, history, question }, secrets }: AreaProps) {
  const [words, setWords] = useState<string>();
  // A use can name a secret that has no entry any more; its bare `ref` is then shown instead of a
  // name.
  const names = new Map(entries.map((entry) => [entry.ref, secretName(entry)]));
  const save = async () => {
    // Clears the last outcome, so it can't be taken for that of the export now running.
    setWords(undefined);
    // A rejection becomes undefined and so stays apart from an answer with `saved` false: the
    // first is told as a failure, the second as nothing exported.
    const end = await ambrovex.secrets.export().catch(() => undefined);
    if (!end) setWords(settingsSecretsExportFailed());
    else setWords(end.saved ? settingsSecretsExported() : settingsSecretsExportNone());
  };
  // Empty parts are filtered out before joining, so a use without secrets shows just its program,
  // with no trailing dot. While the deletion is being asked about, the question replaces both
  // buttons and the export's outcome.
  return (
    <>
      {history.length === 0 && <p>{settingsSecretsHistoryNone()}</p>}
      <ul className="secrets-uses secrets-history">
        {history.map((use) => (
          <li key={use.request}>
            <span className="secrets-words">
              <span dir="auto">
                {[use.program, use.secrets.map((ref) => names.get(ref) ?? ref).join(', ')]
                  .filter(Boolean)
                  .join(' · ')}
              </span>
              <small dir="auto">{use.reason}</small>
              <small>{lineOfUse(use)}</small>
            </span>
          </li>
        ))}
      </ul>
      {question?.about.kind === 'history' ? (
        <SecretQuestion question={question} secrets={secrets} />
      ) : (
        history.length > 0 && (
          <div className="secrets-buttons">
            <Button size="sm" onClick={() => void save()}>
              {settingsSecretsExport()}
            </Button>
            <Button size="sm" danger onClick={() => void secrets.act({ kind: 'delete-history' })}>
              {settingsSecretsDeleteHistory()}
            </Button>
            {words !== undefined && <small role="status">{words}</small>}
          </div>
        )
      )}
    </>
  );
}

/**
 * Saving a recovery copy needs an available store, while restoring is offered in each state. The
 * lines about an earlier recovery appear only when the view has a `home`.
 */
function Recovery({ view: { availability, home }, secrets: { act } }: AreaProps) {
  return (
    <>
      {home && (
        <p>
          {settingsSecretsRecovered({ at: formatDateTime(home.recoveredAt) })}
          <br />
          {settingsSecretsSource({ source: home.source })}
        </p>
      )}
      <div className="secrets-buttons">
        {availability === 'available' && (
          <Button size="sm" onClick={() => void act({ kind: 'backup-recovery' })}>
            {settingsSecretsRecoverySave()}
          </Button>
        )}
        <Button size="sm" onClick={() => void act({ kind: 'restore-recovery' })}>
          {settingsSecretsRecoveryRestore()}
        </Button>
      </div>
    </>
  );
}
