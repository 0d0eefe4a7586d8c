/*
 * Lists the code hosts in the ways to add a project: first those still to sign in to, then the
 * repositories of each usable sign-in. A sign-in without a `kind`, or one that needs signing in
 * again, gets no repository list. Repositories that are already there are recognised by host,
 * owner and name, not by their address.
 */
import type { ForgeProject } from '../../../../shared/forge/forgeKinds.ts';
import { forgeOf } from '../../../../shared/forge/forgeOf.ts';
import {
  forgesSignIn,
  settingsAddProjectHostRepos,
  settingsAddProjectHostSignIn,
} from '../../../../shared/i18n/messages.ts';
import type { ForgeHostView } from '../../../../shared/records/forges.ts';
import type { RepoView } from '../../../../shared/records/repo.ts';
import { ConnectAside } from '../../accounts/ConnectAside.tsx';
import { connecting, useConnectStep } from '../../accounts/pageConnecting.ts';
import { Button } from '../../design/index.ts';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { HostRepos } from './HostRepos.tsx';
import { hostsToSignIn, useForges } from './useForges.ts';

export interface AddFromHostsProps {
  readonly repos: readonly RepoView[];
  readonly onAdd: (project: ForgeProject) => Promise<unknown>;
}

/** For each code host, the person's repositories there, or the way to sign in to it. */
export function AddFromHosts({ repos, onAdd }: AddFromHostsProps) {
  const { forges } = useForges();
  // Until the forges are known nothing is drawn, rather than a sign-in row that may not be needed.
  if (forges === null) return null;
  // Built once per render, so that each listed repository costs one lookup.
  const added = new Set(repos.map(({ origin }) => identityOf(origin)));
  return (
    <>
      {hostsToSignIn(forges).map(({ host, name }) => (
        <HostSignIn key={host} host={host} name={name} />
      ))}
      {forges.signIns
        .filter(({ kind, state }) => kind !== undefined && state !== 'needs_reauth')
        .map(({ host, name, login }) => (
          <HostRepos
            key={`${host} ${login}`}
            host={name}
            read={() => ambrovex.forges.projects(host)}
            isAdded={({ cloneUrl }) => added.has(identityOf(cloneUrl))}
            onAdd={onAdd}
          />
        ))}
    </>
  );
}

function HostSignIn({ host, name }: ForgeHostView) {
  const { signIn } = useConnectStep();
  // The sign-in step is shared between the hosts, so the row compares its own host with the
  // target. The matching row swaps its button for the steps of the sign-in.
  const isUnderWay = signIn?.target.providerId === host;
  return (
    <SettingRow
      name={`sign-in-${host}`}
      title={settingsAddProjectHostRepos({ host: name })}
      line={settingsAddProjectHostSignIn()}
      below={isUnderWay && <ConnectAside />}
    >
      {!isUnderWay && (
        <Button onClick={() => connecting.signInToHost(host)}>{forgesSignIn({ host: name })}</Button>
      )}
    </SettingRow>
  );
}

/** The same for every address of one repository. */
function identityOf(address: string | null): string {
  // Lower case makes spellings meet: host github.com, owner Team and name App give
  // 'github.com/team/app', as does team/app.
  const { host, owner, name } = forgeOf(address);
  return `${host}/${owner}/${name}`.toLowerCase();
}
