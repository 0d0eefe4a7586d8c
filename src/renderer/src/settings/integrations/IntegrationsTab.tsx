/*
 * Puts together the integrations page: connected services, what can be connected, saved sign-ins,
 * private sites and the deletion of outside words. One view, read at the start and followed
 * through change events, feeds the parts that need it, and those wait until it is there. The
 * sign-ins and private sites load on their own, so they show even when the view can't be read.
 */
import { useEffect, useRef, useState } from 'react';
import { SettingError } from '../../settingRows/SettingError.tsx';
import { useSettingSave } from '../../settingRows/useSettingSave.ts';
import { shellStore, useShellStore } from '../../state/shell.ts';
import { ConnectedServices } from './ConnectedServices.tsx';
import { ConnectService } from './ConnectService.tsx';
import { OutsideWords } from './OutsideWords.tsx';
import { PrivateSiteRows } from './PrivateSiteRows.tsx';
import { SignInRows } from './SignInRows.tsx';
import './integrations.css';

/** The outside services that the captain connected, and what else outside this computer tasks may use in their name. */
export function IntegrationsTab() {
  // Each change event hands its view to apply, so the children are redrawn without another
  // request.
  const { value: view, error } = useSettingSave(ambrovex.integrations.view, {
    follow: ({ apply }) => ambrovex.integrations.onChanged(apply),
  });
  // Waits for the view, because the parts that act on an arrival aren't drawn before it.
  const arrival = useArrival(view !== null);
  // Lets the list of services send the keyboard to the first button or field of the part for
  // connecting.
  const connect = useRef<HTMLDivElement>(null);
  return (
    <>
      <SettingError error={error} surface="integrations" />
      {view && (
        <>
          <ConnectedServices
            view={view}
            opened={arrival}
            onConnect={() => connect.current?.querySelector<HTMLElement>('button, input')?.focus()}
          />
          <div ref={connect}>
            <ConnectService view={view} asked={arrival} />
          </div>
        </>
      )}
      <SignInRows />
      <PrivateSiteRows />
      {view && <OutsideWords deleting={view.deleting} />}
    </>
  );
}

/** What a card or the steerwright led to, taken once. */
function useArrival(isDrawn: boolean): string | null {
  const pending = useShellStore(({ pendingIntegration }) => pendingIntegration);
  const [arrival, setArrival] = useState<string | null>(null);
  useEffect(() => {
    // Before the view is there the wish stays in the store, and the effect runs again once it is
    // drawn.
    if (!isDrawn || pending === null) return;
    setArrival(pending);
    // Cleared in the store so that the next visit to the page doesn't follow it again; the local
    // copy keeps it for the children.
    shellStore.setState({ pendingIntegration: null });
  }, [isDrawn, pending]);
  return arrival;
}
