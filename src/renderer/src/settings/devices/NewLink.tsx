/*
 * Asks for an invite as soon as it is shown, displays its link with the time left, and offers a
 * new one when that runs out or the making fails. It learns that somebody joined from the
 * `devices` it is given, not from the invite: an id that wasn't there at the start is the new
 * device.
 */
import { useEffect, useState } from 'react';
import {
  cardNoteDone,
  designCancel,
  settingsDevicesLinkJoined,
  settingsDevicesLinkMaking,
  settingsDevicesLinkOld,
  settingsDevicesLinkWhere,
  settingsDevicesMakeFailed,
  settingsDevicesMakeNew,
  settingsDevicesPanelLinkLabel,
  settingsDevicesWorksOnce,
} from '../../../../shared/i18n/messages.ts';
import type { DeviceView } from '../../../../shared/records/device.ts';
import { CopyButton } from '../../accounts/CopyButton.tsx';
import { failureWords } from '../../common/failureWords.ts';
import { Button } from '../../design/index.ts';
import { SettingError } from '../../settingRows/SettingError.tsx';
import { linkTimeLeft } from './deviceFacts.ts';

type Invite = Awaited<ReturnType<typeof ambrovex.devices.invite>>;

export interface NewLinkProps {
  readonly devices: readonly DeviceView[];
  readonly onClose: () => void;
}

/** A link for one more device, from its making to the device that takes it. */
export function NewLink({ devices, onClose }: NewLinkProps) {
  const [invite, setInvite] = useState<Invite | null>(null);
  const [error, setError] = useState<string | null>(null);
  // Taken once, at the first draw, and not renewed as `devices` changes. With "a" and "b" known, a
  // list of "a", "b" and "c" makes "c" the one that joined.
  const [known] = useState(() => new Set(devices.map(({ id }) => id)));
  const joined = devices.find(({ id }) => !known.has(id));
  const now = useSeconds();
  // Emptying the invite first takes the old link off the screen and sets off the cleanup below
  // that stops it.
  const make = () => {
    setInvite(null);
    setError(null);
    ambrovex.devices.invite({ kind: 'mac' }).then(setInvite, (problem: unknown) => {
      setError(failureWords(problem, settingsDevicesMakeFailed()));
    });
  };
  useEffect(make, []);
  // Nobody can join any more by a link that nobody sees.
  useEffect(() => {
    // The returned cleanup holds the id of this very invite and runs when another value replaces
    // it or the form closes. A failed stop is dropped silently, as there may be no form left to
    // show it.
    if (!invite) return;
    return () => void ambrovex.devices.stopInvite(invite.id).catch(() => {});
  }, [invite]);
  // Counts as old from the very moment of expiry, and is worked out anew with each tick of
  // `useSeconds`.
  const isOld = invite !== null && invite.expiresAt <= now;
  return (
    <section className="devices-link" aria-label={settingsDevicesPanelLinkLabel()} data-device-link>
      <strong>{settingsDevicesPanelLinkLabel()}</strong>
      {joined ? (
        <p role="status">{settingsDevicesLinkJoined({ device: joined.name })}</p>
      ) : (
        <>
          <p>{settingsDevicesLinkWhere()}</p>
          {!invite && !error && <p role="status">{settingsDevicesLinkMaking()}</p>}
          {invite && !isOld && (
            <>
              <code dir="ltr">{invite.link}</code>
              <div className="devices-buttons">
                <CopyButton text={invite.link} what="link" />
                <span className="devices-quiet" role="timer">
                  {settingsDevicesWorksOnce({ left: linkTimeLeft(invite.expiresAt, now) })}
                </span>
              </div>
            </>
          )}
          {isOld && <p role="status">{settingsDevicesLinkOld()}</p>}
          <SettingError error={error} surface="new-link" />
        </>
      )}
      <div className="devices-buttons">
        {(isOld || error || joined) && (
          <Button onClick={joined ? onClose : make}>
            {joined ? cardNoteDone() : settingsDevicesMakeNew()}
          </Button>
        )}
        {!joined && (
          <Button variant="ghost" onClick={onClose}>
            {designCancel()}
          </Button>
        )}
      </div>
    </section>
  );
}

/** The time as it is drawn, each second anew. */
function useSeconds(): number {
  // The count only forces a new draw and is never read. The time itself comes from the clock at
  // each draw, so a late tick can't make the countdown drift.
  const [, draw] = useState(0);
  useEffect(() => {
    const timer = setInterval(() => draw((count) => count + 1), 1_000);
    return () => clearInterval(timer);
  }, []);
  return Date.now();
}
