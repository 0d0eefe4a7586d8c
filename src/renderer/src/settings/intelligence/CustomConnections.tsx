/*
 * Lists the person's own model servers, the file that more can be approved from, and that file's
 * entries, in one settings group. Servers and file are read together and held by `useSettingSave`,
 * and the rows draw from that shared value. A change made in a row runs its request and then reads
 * everything again, so a server and its file entry are redrawn from the same read. Editing and
 * approving happen in `CustomApiDialog`.
 */
import { useState } from 'react';
import { customApiFailureWords } from '../../../../shared/customApiFailure.ts';
import { formatList } from '../../../../shared/i18n/language.ts';
import {
  accountsCustomApi,
  accountsCustomApiApprove,
  accountsCustomApiCheckAgain,
  accountsCustomApiChecking,
  accountsCustomApiDisconnect,
  accountsCustomApiDisconnectAsk,
  accountsCustomApiEdit,
  accountsCustomApiEditIt,
  accountsCustomApiFile,
  accountsCustomApiFileApprove,
  accountsCustomApiFileApproveAgain,
  accountsCustomApiFileApproved,
  accountsCustomApiFileChoose,
  accountsCustomApiFileCrowded,
  accountsCustomApiFileLine,
  accountsCustomApiFileNone,
  accountsCustomApiFileStop,
  accountsCustomApiFileUnapproved,
  accountsCustomApiFileUnread,
  accountsCustomApiFileUnused,
  accountsCustomApiHeldChanged,
  accountsCustomApiHeldMissing,
  accountsCustomApiKeep,
  accountsCustomApiPaused,
  accountsCustomApiPausedUnchecked,
  accountsCustomApiReady,
  accountsCustomApiUnchecked,
  accountsCustomApiUse,
} from '../../../../shared/i18n/messages.ts';
import type {
  CustomApiView,
  CustomFileConnection,
  CustomFileView,
} from '../../../../shared/records/customApi.ts';
import { CustomApiDialog } from '../../accounts/customApi/CustomApiDialog.tsx';
import { Button, Switch } from '../../design/index.ts';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { type HeldSetting, useSettingSave } from '../../settingRows/useSettingSave.ts';

/**
 * Kept as one value because the halves are matched with each other: a file entry looks for the
 * connection whose `file.name` is its own name.
 */
interface Connections {
  readonly connections: readonly CustomApiView[];
  readonly file: CustomFileView;
}

type Held = HeldSetting<Connections>;

/** The model servers of the person's own, and the file that they can be approved from. */
export function CustomConnections() {
  // Besides the saves made here, a change of the models reported from elsewhere causes a new read.
  const held = useSettingSave(readConnections, {
    follow: ({ refresh }) => ambrovex.models.onChanged(() => void refresh()),
  });
  // Nothing is drawn until there is a value, not even the title of the group.
  if (!held.value) return null;
  const { connections, file } = held.value;
  return (
    <SettingGroup title={accountsCustomApi()}>
      {connections.map((view) => (
        <ConnectionRow key={view.accountId} view={view} held={held} />
      ))}
      <FileRow held={held} />
      {file.connections.map((entry) => (
        <FileEntry
          key={entry.name}
          entry={entry}
          saved={connections.find((view) => view.file?.name === entry.name)}
        />
      ))}
    </SettingGroup>
  );
}

/**
 * Runs both reads side by side. If either fails the whole read fails, so a new list is never
 * paired with a missing file.
 */
async function readConnections(): Promise<Connections> {
  const [connections, file] = await Promise.all([
    ambrovex.accounts.custom.list(),
    ambrovex.accounts.custom.file(),
  ]);
  return { connections, file };
}

/** Answers how all of them stand after a change. */
const changing = (held: Held, request: () => Promise<unknown>) =>
  held.save(async () => {
    // Has to finish before the read starts, or the answer could still show the state from before
    // the change. If it fails, the read is skipped and the error goes to `held.save`.
    await request();
    return readConnections();
  });

function ConnectionRow({ view, held }: { readonly view: CustomApiView; readonly held: Held }) {
  // Only the host of `baseUrl` is shown. `URL.parse` gives null for an address it can't parse,
  // where the constructor would throw, so the row is still drawn with that place blank.
  const { accountId, label, enabled, models, baseUrl } = view;
  const [open, setOpen] = useState<'edit' | 'disconnect' | null>(null);
  const [isChecking, setChecking] = useState(false);
  // One unchecked model makes the whole connection unchecked. `every` is true for an empty list,
  // so a connection without models counts as checked.
  const isChecked = models.every(({ checked }) => checked);
  // While it runs, the line says that a check is under way and the button for checking again is
  // hidden, so it can't be started twice from there.
  const check = async () => {
    setChecking(true);
    await changing(held, () => ambrovex.accounts.custom.recheck(accountId));
    setChecking(false);
  };
  // Switching on a connection with an unchecked model also starts a check, once the switch has
  // been saved. With two models of which one is checked, `isChecked` is false and the check
  // follows. Switching off never starts one.
  const use = async (on: boolean) => {
    await changing(held, () => ambrovex.accounts.enable(accountId, on));
    if (on && !isChecked) await check();
  };
  // Just the first model with a failure is named in the error, even if several have failed.
  const failed = models.find(({ failure }) => failure);
  return (
    <SettingRow
      name={`connection-${accountId}`}
      title={label}
      line={
        <>
          <bdi>{URL.parse(baseUrl)?.host}</bdi>
          {' · '}
          {isChecking ? accountsCustomApiChecking() : standing(view)}
          {' · '}
          {formatList(models.map(({ id, name }) => name ?? id))}
        </>
      }
      error={failed?.failure && `${failed.name ?? failed.id}: ${customApiFailureWords(failed.failure)}`}
      below={
        open === 'disconnect' && (
          <div className="account-row-step">
            <p>{accountsCustomApiDisconnectAsk({ name: label })}</p>
            <Button danger onClick={() => void changing(held, () => ambrovex.accounts.disconnect(accountId))}>
              {accountsCustomApiDisconnect()}
            </Button>
            <Button variant="ghost" onClick={() => setOpen(null)}>
              {accountsCustomApiKeep()}
            </Button>
          </div>
        )
      }
    >
      {enabled && !isChecked && !isChecking && (
        <Button size="sm" onClick={() => void check()}>
          {accountsCustomApiCheckAgain()}
        </Button>
      )}
      <Button size="sm" onClick={() => setOpen('edit')}>
        {accountsCustomApiEditIt()}
      </Button>
      <Button size="sm" variant="ghost" onClick={() => setOpen('disconnect')}>
        {accountsCustomApiDisconnect()}
      </Button>
      <Switch
        checked={enabled}
        aria-label={accountsCustomApiUse({ name: label })}
        onChange={(on) => void use(on)}
      />
      {open === 'edit' && (
        <CustomApiDialog
          label={accountsCustomApiEdit({ name: label })}
          seed={{ saved: view }}
          onClose={() => {
            // `onClose` does not tell whether anything was saved, so the list is read again either
            // way.
            setOpen(null);
            void held.refresh();
          }}
        />
      )}
    </SettingRow>
  );
}

/**
 * Puts the standing into words, the most pressing first. A changed or missing file entry wins over
 * the rest, so an enabled and fully checked connection still reads as held when its entry has
 * changed. After that, the switch and the checks give four cases: ready, unchecked, paused, and
 * paused while unchecked.
 */
function standing({ enabled, models, file }: CustomApiView): string {
  if (file?.state === 'changed') return accountsCustomApiHeldChanged();
  if (file?.state === 'missing') return accountsCustomApiHeldMissing();
  const isChecked = models.every(({ checked }) => checked);
  if (!enabled) return isChecked ? accountsCustomApiPaused() : accountsCustomApiPausedUnchecked();
  return isChecked ? accountsCustomApiReady() : accountsCustomApiUnchecked();
}

/**
 * Also the place where `held.error` is shown. The connection rows save through the same `held`, so
 * the error here need not be about the file.
 */
function FileRow({ held }: { readonly held: Held }) {
  const file = held.value?.file;
  const choose = async () => {
    const path = await ambrovex.app.chooseFile(null);
    // Null means that no file was chosen, and the present one stays. It must not be passed on,
    // because `setFile(null)` is how the button below stops using the file.
    if (path !== null) await changing(held, () => ambrovex.accounts.custom.setFile(path));
  };
  return (
    <SettingRow
      name="connection-file"
      title={accountsCustomApiFile()}
      line={
        <>
          {accountsCustomApiFileLine()}
          <br />
          {file?.path ? <bdi>{file.path}</bdi> : accountsCustomApiFileNone()}
          {file?.isUnreadable && ` · ${accountsCustomApiFileUnread()}`}
        </>
      }
      error={held.error}
    >
      {file?.path && (
        <Button
          size="sm"
          variant="ghost"
          onClick={() => void changing(held, () => ambrovex.accounts.custom.setFile(null))}
        >
          {accountsCustomApiFileStop()}
        </Button>
      )}
      <Button size="sm" onClick={() => void choose()}>
        {accountsCustomApiFileChoose()}
      </Button>
    </SettingRow>
  );
}

interface FileEntryProps {
  readonly entry: CustomFileConnection;
  /**
   * Undefined while no connection carries this entry's name; the button then offers a first
   * approval, not a renewed one.
   */
  readonly saved: CustomApiView | undefined;
}

function FileEntry({ entry: { name, definition, warnings }, saved }: FileEntryProps) {
  // Not enough on its own to show the dialog: that needs a definition too, so it goes away if a
  // new read finds the entry without one.
  const [isOpen, setOpen] = useState(false);
  const unused = warnings.filter(({ kind }) => kind === 'unused').map(({ key }) => key);
  // Keeps the models named in 'compaction' warnings. Other kinds, and warnings without a model,
  // turn into an empty array, which `flatMap` drops.
  const crowded = warnings.flatMap(({ kind, model }) => (kind === 'compaction' && model) || []);
  // False without a saved connection as well as for one whose entry has changed since, so both can
  // be approved.
  const isCurrent = saved?.file?.state === 'current';
  // A missing definition comes first: such an entry reads as unread whether or not it was approved
  // before.
  const state = definition
    ? isCurrent
      ? accountsCustomApiFileApproved()
      : accountsCustomApiFileUnapproved()
    : accountsCustomApiFileUnread();
  // The state leads, all unused keys share one note, and crowded models get one each. An approved
  // entry with two unused keys and one crowded model has three notes.
  const notes = [
    state,
    ...(unused.length > 0 ? [accountsCustomApiFileUnused({ keys: formatList(unused) })] : []),
    ...crowded.map((model) => accountsCustomApiFileCrowded({ model })),
  ];
  return (
    <SettingRow name={`file-${name}`} title={definition?.label ?? name} line={notes.join(' · ')}>
      {definition && !isCurrent && (
        <Button size="sm" onClick={() => setOpen(true)}>
          {saved ? accountsCustomApiFileApproveAgain() : accountsCustomApiFileApprove()}
        </Button>
      )}
      {isOpen && definition && (
        <CustomApiDialog
          label={accountsCustomApiApprove({ name: definition.label })}
          seed={{ saved, file: { name, definition } }}
          onClose={() => setOpen(false)}
        />
      )}
    </SettingRow>
  );
}
