/*
 * Lists this computer, the home it shows if it is a view, and the other devices, and opens the
 * form that makes a link for a new one. The device list comes from the home and is replaced
 * whenever the home sends another, while what this computer is comes from the shell store.
 * Somebody led here leaves an arrival in that store; `useArrival` takes it over, and it opens the
 * link form, marks a device or opens the question about removing it. The asking and the carrying
 * out happen in `DeviceRow`, which gets each change as a `DeviceAct`.
 */
import { useEffect, useState } from 'react';
import {
  settingsDevicesKeepIt,
  settingsDevicesLeave,
  settingsDevicesLeaveAsk,
  settingsDevicesLeaveAway,
  settingsDevicesLeaveFailed,
  settingsDevicesLeaveLine,
  settingsDevicesLeaveStay,
  settingsDevicesLeaving,
  settingsDevicesLivesHere,
  settingsDevicesLivesThere,
  settingsDevicesNoneLine,
  settingsDevicesPanelLinkLabel,
  settingsDevicesRemove,
  settingsDevicesRemoveAsk,
  settingsDevicesRemoveFailed,
  settingsDevicesRemoveLine,
  settingsDevicesRemoveNow,
  settingsDevicesRemoving,
  settingsDevicesRowActions,
  settingsDevicesStillListed,
  settingsDevicesTitle,
  settingsDevicesWasRemoved,
} from '../../../../shared/i18n/messages.ts';
import type { DeviceView } from '../../../../shared/records/device.ts';
import type { ThisMac } from '../../../../shared/records/thisMac.ts';
import { deviceLabel, HERE } from '../../../../shared/words/deviceWords.ts';
import { Button, PlusGlyph } from '../../design/index.ts';
import { SettingError } from '../../settingRows/SettingError.tsx';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';
import { useSettingSave } from '../../settingRows/useSettingSave.ts';
import { changesOff, isView } from '../../state/home/place.ts';
import type { DeviceArrival } from '../../state/home/screenSlice.ts';
import { shellStore, useShellStore } from '../../state/shell.ts';
import { useNow } from '../../taskFacts/useNow.ts';
import { type DeviceAct, DeviceRow } from './DeviceRow.tsx';
import { deviceIdentity, deviceStatus, deviceSummary, viewParts } from './deviceFacts.ts';
import { NewLink } from './NewLink.tsx';
import './devices.css';

/** This computer and every other one that belongs to the steerwright. */
export function DevicesTab() {
  // `devices` is null until a first list is there. Lists the home sends later are applied as they
  // come, without asking again.
  const { value: devices, error } = useSettingSave(ambrovex.devices.list, {
    follow: ({ apply }) => ambrovex.devices.onList(apply),
  });
  const thisMac = useShellStore((state) => state.thisMac);
  const arrival = useArrival();
  const [isInviting, setInviting] = useState(false);
  // An arrival either has `make` or is about one device; the rows pick out the second kind by its
  // id.
  useEffect(() => {
    if (arrival && 'make' in arrival) setInviting(true);
  }, [arrival]);
  const now = useNow();
  // This computer's row needs no device list, so it is there while the list loads and also when
  // loading fails, with the error under it.
  if (devices === null) {
    return (
      <SettingGroup title={settingsDevicesTitle()}>
        <OwnRow thisMac={thisMac} />
        <SettingError error={error} surface="devices" />
      </SettingGroup>
    );
  }
  // A view is itself among the home's devices and already has its own row, so it is dropped here.
  // Where this computer is no view the id is undefined and nothing is filtered out.
  const ownId = isView(thisMac) ? thisMac.deviceId : undefined;
  // Sorted by the label that the row shows, in the order of the reader's language.
  const others = devices
    .filter(({ id }) => id !== ownId)
    .toSorted((one, other) => deviceLabel(one).localeCompare(deviceLabel(other)));
  return (
    <SettingGroup
      title={settingsDevicesTitle()}
      aside={
        !isInviting && (
          <Button size="sm" disabled={changesOff(thisMac)} onClick={() => setInviting(true)}>
            <PlusGlyph size={12} />
            {settingsDevicesPanelLinkLabel()}
          </Button>
        )
      }
    >
      {isInviting && <NewLink devices={devices} onClose={() => setInviting(false)} />}
      <OwnRow thisMac={thisMac} />
      {isView(thisMac) && (
        <DeviceRow
          id="home"
          title={thisMac.name}
          parts={[settingsDevicesLivesThere()]}
          actionsLabel={settingsDevicesRowActions({ device: thisMac.name })}
        />
      )}
      {others.map((device) => (
        <OtherRow key={device.id} device={device} arrival={arrival} now={now} />
      ))}
      {others.length === 0 && !isInviting && (
        <p className="devices-none devices-quiet">{settingsDevicesNoneLine()}</p>
      )}
    </SettingGroup>
  );
}

interface OtherRowProps {
  readonly device: DeviceView;
  readonly arrival: DeviceArrival | null;
  readonly now: number;
}

function OtherRow({ device, arrival, now }: OtherRowProps) {
  const label = deviceLabel(device);
  const summary = deviceSummary(device);
  // The plain removal is tried first. If it is refused, the row keeps the question open and swaps
  // in the `yes` and `act` of `anyway`, so the next press sends "now".
  const remove: DeviceAct = {
    button: settingsDevicesRemove(),
    lines: [settingsDevicesRemoveAsk({ device: label }), settingsDevicesRemoveLine()],
    yes: settingsDevicesRemove(),
    busy: settingsDevicesRemoving(),
    no: settingsDevicesKeepIt(),
    failed: settingsDevicesRemoveFailed(),
    act: () => ambrovex.devices.remove(device.id),
    anyway: { yes: settingsDevicesRemoveNow(), act: () => ambrovex.devices.remove(device.id, 'now') },
  };
  return (
    <DeviceRow
      id={device.id}
      title={label}
      parts={[...deviceIdentity(device, now), ...(summary === undefined ? [] : [summary])]}
      status={deviceStatus(device, now)}
      isControlling={device.controlling ?? false}
      act={remove}
      actionsLabel={settingsDevicesRowActions({ device: label })}
      isChosen={arrival !== null && 'show' in arrival && arrival.show === device.id}
      isAsking={arrival !== null && 'remove' in arrival && arrival.remove === device.id}
    />
  );
}

/** This computer, with the way back to its own steerwright where it shows another's. */
function OwnRow({ thisMac }: { readonly thisMac: ThisMac }) {
  const readThrough = useShellStore((state) => state.readThrough);
  const now = useNow();
  const title = HERE.This();
  const actionsLabel = settingsDevicesRowActions({ device: title });
  if (!isView(thisMac)) {
    const { left } = thisMac;
    const words = left?.stillListed ? settingsDevicesStillListed : settingsDevicesWasRemoved;
    // There is something to tell if this computer was removed, or if it left and is still listed
    // there. With `left` null, or after leaving with nothing still listed, there is no note.
    const isTold = left !== null && (left.reason === 'removed' || left.stillListed);
    return (
      <DeviceRow
        id="this-mac"
        title={title}
        parts={[settingsDevicesLivesHere()]}
        actionsLabel={actionsLabel}
        note={isTold && <p className="devices-quiet">{words({ computer: left.name })}</p>}
      />
    );
  }
  const { name } = thisMac;
  // Without an `anyway`, a refused leave closes the question and leaves only the error in the row.
  // When changes are off, the second line says something else about what follows.
  const leave: DeviceAct = {
    button: settingsDevicesLeave(),
    lines: [
      settingsDevicesLeaveAsk({ computer: name }),
      changesOff(thisMac) ? settingsDevicesLeaveAway({ computer: name }) : settingsDevicesLeaveLine(),
    ],
    yes: settingsDevicesLeave(),
    busy: settingsDevicesLeaving(),
    no: settingsDevicesLeaveStay(),
    failed: settingsDevicesLeaveFailed(),
    act: ambrovex.devices.leave,
  };
  return (
    <DeviceRow
      id="this-mac"
      title={title}
      parts={viewParts(thisMac, readThrough, now)}
      act={leave}
      actionsLabel={actionsLabel}
    />
  );
}

/** What somebody was led here for, taken once. */
function useArrival(): DeviceArrival | null {
  const pending = useShellStore(({ pendingDeviceArrival }) => pendingDeviceArrival);
  const [arrival, setArrival] = useState<DeviceArrival | null>(null);
  // Moving the arrival out of the store keeps it from being acted on again the next time the tab
  // opens. Clearing it runs this effect once more with null, which returns early, so the local
  // copy stays. A later arrival for the same device counts as new, because null came between.
  useEffect(() => {
    if (pending === null) return;
    setArrival(pending);
    shellStore.setState({ pendingDeviceArrival: null });
  }, [pending]);
  return arrival;
}
