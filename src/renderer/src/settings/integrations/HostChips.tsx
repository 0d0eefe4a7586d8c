/*
 * Offers a button for each known code host without a sign-in, and below them either the form for a
 * host that people run themselves or the progress of a sign-in. The shared connect step names the
 * host being signed in to: that one value disables its chip, shows the aside and, once it clears,
 * decides where the keyboard goes. The list of hosts and sign-ins comes from the forges hook, so a
 * chip leaves the row as soon as its host appears among the sign-ins.
 */
import { type RefObject, useEffect, useRef, useState } from 'react';
import {
  settingsIntegrationsHostConnecting,
  settingsIntegrationsHostOwn,
  settingsIntegrationsHostSignIn,
  settingsIntegrationsHosts,
  settingsIntegrationsHostsLine,
} from '../../../../shared/i18n/messages.ts';
import type { ForgeHostView } from '../../../../shared/records/forges.ts';
import { ConnectAside } from '../../accounts/ConnectAside.tsx';
import { connecting, useConnectStep } from '../../accounts/pageConnecting.ts';
import { Button } from '../../design/index.ts';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { useForges, useHostArrival } from '../projects/useForges.ts';
import { OwnHostForm } from './OwnHostForm.tsx';
import { useFocusBack } from './useFocusBack.ts';

/** The code hosts that nobody is signed in to here. */
export function HostChips() {
  // Null until the hosts are there; nothing is drawn meanwhile, not even the error.
  const { forges, error } = useForges();
  const { signIn } = useConnectStep();
  useHostArrival();
  const [isOwn, setOwn] = useState(false);
  const opener = useFocusBack<HTMLButtonElement>(isOwn);
  // A sign-in to anything but a code host counts as none here, so it neither disables a chip nor
  // opens the aside.
  const target = signIn?.target.type === 'code-host' ? signIn.target.providerId : undefined;
  // Stands before the early return because React needs the same hooks in the same order on every
  // render.
  useFocusOnChip(target, opener);
  if (forges === null) return null;
  const isSignedIn = (host: string) => forges.signIns.some((one) => one.host === host);
  return (
    <SettingRow
      name="add-host"
      title={settingsIntegrationsHosts()}
      line={settingsIntegrationsHostsLine()}
      error={error}
      below={
        isOwn ? (
          <OwnHostForm servers={forges.servers} onClose={() => setOwn(false)} />
        ) : (
          target !== undefined && !isSignedIn(target) && <ConnectAside />
        )
      }
    >
      {forges.hosts
        .filter(({ host }) => !isSignedIn(host))
        .map((one) => (
          <HostChip
            key={one.host}
            host={one}
            busy={target === one.host}
            onConnect={() => connecting.signInToHost(one.host)}
          />
        ))}
      {!isOwn && forges.servers.length > 0 && (
        <Button ref={opener} size="sm" variant="ghost" data-own-host-add onClick={() => setOwn(true)}>
          {settingsIntegrationsHostOwn()}
        </Button>
      )}
    </SettingRow>
  );
}

/** Once a sign-in has ended its host's chip has the keyboard again, unless the person went on elsewhere meanwhile. */
function useFocusOnChip(target: string | undefined, instead: RefObject<HTMLElement | null>): void {
  // The target as of the last effect, kept in a ref so that storing it causes no further render.
  const before = useRef(target);
  useEffect(() => {
    const ended = before.current;
    before.current = target;
    // Goes on just when a target turns into none. An active element other than the body means that
    // the person has the keyboard somewhere, and it stays there.
    if (target !== undefined || ended === undefined || document.activeElement !== document.body) return;
    // The host goes into a quoted selector, so a quote or backslash in it has to be escaped.
    const chip = document.querySelector<HTMLElement>(`[data-forge-chip="${CSS.escape(ended)}"]`);
    // After a successful sign-in the chip is gone, and a host typed by hand may never have had
    // one: the button that opens the form takes the keyboard then, if it is drawn.
    (chip ?? instead.current)?.focus();
  }, [target, instead]);
}

export interface HostChipProps {
  readonly host: ForgeHostView;
  readonly busy: boolean;
  readonly onConnect: () => void;
}

export function HostChip({ host: { host, name }, busy, onConnect }: HostChipProps) {
  // The host names the chip, and the name stands in where the host is empty. The data attribute
  // follows the same rule, which the focus lookup above depends on.
  const words = settingsIntegrationsHostSignIn({ host: host || name });
  return (
    <Button
      size="sm"
      data-forge-chip={host || name}
      aria-label={words}
      title={words}
      disabled={busy}
      onClick={onConnect}
    >
      {busy ? settingsIntegrationsHostConnecting() : name}
    </Button>
  );
}
