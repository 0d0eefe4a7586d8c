import { useEffect, useState } from 'react';
import { forgeSignInTarget } from '../../../../shared/records/forgeSignIn.ts';
import type { ForgeHostView, ForgesView } from '../../../../shared/records/forges.ts';
import { connecting } from '../../accounts/pageConnecting.ts';
import { useSettingSave } from '../../settingRows/useSettingSave.ts';
import { shellStore } from '../../state/shell.ts';

/** The sign-ins to code hosts, as they stand now. */
export function useForges(): { readonly forges: ForgesView | null; readonly error: string | null } {
  const { value, error } = useSettingSave(ambrovex.forges.view, {
    follow: ({ apply }) => ambrovex.forges.onChanged(apply),
  });
  return { forges: value, error };
}

/** The hosts that a sign-in would open: those without one, and those that no longer take it. */
export function hostsToSignIn({ signIns, hosts }: ForgesView): readonly ForgeHostView[] {
  const ended = signIns.filter(({ state }) => state === 'needs_reauth');
  return [...hosts.filter(({ host }) => !signIns.some((one) => one.host === host)), ...ended];
}

/** Begins the sign-in that a card led here for, and says whether there is one. */
export function useHostArrival(): boolean {
  const [arrival] = useState(() => shellStore.getState().pendingForgeSignIn);
  useEffect(() => {
    if (arrival === null || shellStore.getState().pendingForgeSignIn === null) return;
    shellStore.setState({ pendingForgeSignIn: null });
    const { host, kind } = forgeSignInTarget(arrival);
    connecting.signInToHost(host, kind);
  }, [arrival]);
  return arrival !== null;
}
