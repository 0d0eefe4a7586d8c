/*
 * Lists the code hosts that have a sign-in, each with its standing and the ways to renew or end
 * it, and gives each kind of self-hosted server a field for its address. The list comes from
 * useForges, and the sign-in that is under way from useConnectStep. Both the rows and the address
 * fields start one through connecting.signInToHost. The steps of that sign-in then appear under
 * the row of its host, or at the end of the group when the host has no row yet.
 */
import { type FormEvent, useState } from 'react';
import { forgeKindName } from '../../../../shared/forge/forgeKinds.ts';
import {
  settingsProjectsHosts,
  settingsProjectsHostsAgain,
  settingsProjectsHostsAway,
  settingsProjectsHostsEnded,
  settingsProjectsHostsOwn,
  settingsProjectsHostsOwnLine,
  settingsProjectsHostsOwnSignIn,
  settingsProjectsHostsSignedIn,
  settingsProjectsHostsSignOut,
  settingsProjectsHostsUnread,
  settingsProjectsHostsUnsure,
} from '../../../../shared/i18n/messages.ts';
import type { ForgeServerView, ForgeSignInView } from '../../../../shared/records/forges.ts';
import { ConnectAside } from '../../accounts/ConnectAside.tsx';
import { connecting, useConnectStep } from '../../accounts/pageConnecting.ts';
import { failureWords } from '../../common/failureWords.ts';
import { Button, TextField } from '../../design/index.ts';
import { SettingError } from '../../settingRows/SettingError.tsx';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { hostsToSignIn, useForges } from './useForges.ts';

export interface CodeHostsProps {
  /** The ways to add a project stand above, with the sign-ins that those need. */
  readonly isAdding: boolean;
}

/** The code hosts that the app signs in to, and the way to one that people run themselves. */
export function CodeHosts({ isAdding }: CodeHostsProps) {
  const { forges, error } = useForges();
  // The empty object stands in when no sign-in is under way, so target is simply undefined.
  const { target } = useConnectStep().signIn ?? {};
  if (forges === null) return <SettingError error={error} surface="code-hosts" />;
  const { signIns, servers } = forges;
  // Hosts whose sign-in is offered further up while a project is being added. Their rows here
  // leave it out, so that the same steps don't appear twice.
  const above = isAdding ? hostsToSignIn(forges).map(({ host }) => host) : [];
  // Whether the sign-in under way already has a place, above or in a row. A first sign-in to
  // git.example.com has neither, so its steps go at the end of the group; signing in again to a
  // listed host shows them under that host.
  const hasRow = [...above, ...signIns.map(({ host }) => host)].includes(target?.providerId ?? '');
  return (
    <SettingGroup title={settingsProjectsHosts()}>
      {signIns.map((signIn) => (
        <HostRow key={signIn.host} row={signIn} signsInAbove={above.includes(signIn.host)} />
      ))}
      {servers.map(({ kind }) => (
        <OwnServer key={kind} kind={kind} />
      ))}
      {target?.type === 'code-host' && !hasRow && (
        <div className="projects-new-host">
          <ConnectAside />
        </div>
      )}
    </SettingGroup>
  );
}

interface HostRowProps {
  readonly row: ForgeSignInView;
  readonly signsInAbove: boolean;
}

function HostRow({ row, signsInAbove }: HostRowProps) {
  const { host, name, state, login, kind } = row;
  const { signIn } = useConnectStep();
  const [error, setError] = useState<string | null>(null);
  // One shared sign-in is known to all rows, so each compares its own host with the target to see
  // whether the steps belong under it.
  const isUnderWay = signIn?.target.providerId === host && !signsInAbove;
  // A host that is merely unavailable doesn't count: with a known login it keeps its standing and
  // offers no new sign-in.
  const isDead = state === 'needs_reauth' || login === undefined;
  // Only a failure is handled here, as the row's error. The row itself goes by what useForges
  // reports.
  const signOut = () => {
    setError(null);
    ambrovex.forges.signOut(host).catch((problem: unknown) => setError(failureWords(problem)));
  };
  return (
    <SettingRow
      name={`host-${host}`}
      title={name}
      line={standing(row)}
      error={error}
      below={isUnderWay && <ConnectAside />}
    >
      {isDead && !isUnderWay && !signsInAbove && (
        <Button variant="primary" onClick={() => connecting.signInToHost(host, kind)}>
          {settingsProjectsHostsAgain()}
        </Button>
      )}
      <Button variant="ghost" onClick={signOut}>
        {settingsProjectsHostsSignOut()}
      </Button>
    </SettingRow>
  );
}

/**
 * The missing login is tested first because the other sentences name it. After that come the two
 * known troubles, and whatever is neither of them nor "ok" is told as unsure.
 */
function standing({ name, state, login }: ForgeSignInView): string {
  if (login === undefined) return settingsProjectsHostsUnread();
  if (state === 'needs_reauth') return settingsProjectsHostsEnded({ host: name, login });
  if (state === 'unavailable') return settingsProjectsHostsAway({ host: name, login });
  return state === 'ok' ? settingsProjectsHostsSignedIn({ login }) : settingsProjectsHostsUnsure({ login });
}

function OwnServer({ kind }: ForgeServerView) {
  const [address, setAddress] = useState('');
  const name = settingsProjectsHostsOwn({ host: forgeKindName(kind) });
  // Stops the browser from submitting the form as a page load. The address is trimmed first, so
  // spaces around it never reach the sign-in and spaces alone start none. It serves as the host,
  // together with the kind of server.
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (address.trim() !== '') connecting.signInToHost(address.trim(), kind);
  };
  return (
    <SettingRow
      name={`own-${kind}`}
      title={name}
      line={settingsProjectsHostsOwnLine()}
      below={
        <form className="projects-field-form" onSubmit={submit}>
          <TextField
            aria-label={name}
            placeholder="git.example.com"
            value={address}
            onChange={({ target }) => setAddress(target.value)}
          />
          <Button type="submit" disabled={address.trim() === ''}>
            {settingsProjectsHostsOwnSignIn()}
          </Button>
        </form>
      }
    />
  );
}
