/*
 * Builds the objects through which the app reaches its code hosts, once, from the environment and
 * the data folder. The API addresses are worked out first and shared by the sign-in servers and
 * `HomeForges`; the sign-ins are then handed to the forges and the git doors. Git's own sign-in is
 * set up at the start and again whenever the sign-ins push a new view, which is also sent out as
 * an event.
 */
import { fileURLToPath } from 'node:url';
import { settingFrom } from '../../shared/common/environment.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import { dataPath } from '../common/dataFolder.ts';
import type { AppPaths } from '../common/paths.ts';
import type { CoreEventBus } from '../events.ts';
import type { NamingRule } from '../git/naming.ts';
import type { HostCapabilities } from '../host.ts';
import { configureGitSignIn } from '../processes/gitSignIn.ts';
import { bitbucketApiBaseUrl } from './bitbucket/bitbucketApiBase.ts';
import { createBitbucketServer } from './bitbucket/bitbucketServer.ts';
import { GitDoors } from './door/gitDoors.ts';
import { githubApiBaseUrl } from './github/githubApiBase.ts';
import { githubCli } from './github/githubCli.ts';
import { createGitHubSignIn, githubOAuthBaseUrl } from './github/githubSignIn.ts';
import { createGitHubServer } from './github/githubUser.ts';
import { gitlabApiBaseFor, gitlabApiBaseUrl } from './gitlab/gitlabApiBase.ts';
import { createGitLabSignIn } from './gitlab/gitlabSignIn.ts';
import { createGitLabServer } from './gitlab/gitlabUser.ts';
import { HomeForges } from './homeForges.ts';
import { ForgeSignIns } from './signIns/forgeSignIns.ts';
import { ForgeSignInStore } from './signIns/signInStore.ts';

/**
 * The path is relative to this module, three folders up, so moving the file means changing it.
 */
const ASKPASS = fileURLToPath(new URL('../../../resources/git-askpass', import.meta.url));

export interface ForgesGround {
  readonly host: { readonly app: Pick<HostCapabilities['app'], 'packaged'> };
  readonly paths: Pick<AppPaths, 'userData'>;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly events: Pick<CoreEventBus, 'emit'>;
  readonly namingRule: () => NamingRule | null;
  /**
   * The caller owns this stack, and disposing of it closes the git doors.
   */
  readonly closing: AsyncDisposableStack;
}

/** The code hosts on which the captain's projects live, and the sign-ins to them. */
export function createForges({ host, paths, ticker: { now }, events, namingRule, closing }: ForgesGround) {
  const { packaged } = host.app;
  const endpoints = {
    github: githubApiBaseUrl(packaged, process.env),
    gitlab: gitlabApiBaseUrl(packaged, process.env),
    bitbucket: bitbucketApiBaseUrl(packaged, process.env),
  };
  const clientId = settingFrom(process.env, 'GITHUB_CLIENT_ID');
  const github = { apiBaseUrl: endpoints.github, oauthBaseUrl: githubOAuthBaseUrl(packaged, process.env) };
  const gitlab = createGitLabServer({ apiBaseFor: (address) => gitlabApiBaseFor(address, endpoints) });
  const store = new ForgeSignInStore(dataPath(paths.userData, 'forges'));
  // Sign-in by code is offered for GitHub only when a client id is set; signing in with a key
  // works without one.
  const forgeSignIns: ForgeSignIns = new ForgeSignIns({
    store,
    // GitHub gives codes only to an app that it knows.
    providers: clientId ? [createGitHubSignIn({ ...github, clientId })] : [],
    servers: {
      github: createGitHubServer(endpoints),
      gitlab,
      bitbucket: createBitbucketServer({
        // Cloud has a single API address whatever the host, whereas each Data Center server is
        // reached at the address typed, port included.
        apiBaseFor: () => endpoints.bitbucket,
        dataCenterBaseFor: (address) => `https://${address}`,
      }),
    },
    applications: { gitlab: createGitLabSignIn({ server: gitlab }) },
    cli: githubCli,
    // `signGitIn` is declared further down, so this must not be called while the constructor still
    // runs: the constant can't be read before its declaration. Git is set up before the event goes
    // out.
    push(view) {
      signGitIn();
      events.emit('amx:forges:changed', view);
    },
    now,
  });
  // The hosts are read anew at each call, so a sign-in added or removed since counts the next
  // time.
  const signGitIn = () =>
    configureGitSignIn({ askpass: ASKPASS, signInDir: store.root, hosts: forgeSignIns.gitHosts() });
  // Sign-ins stored by an earlier run have to reach git without waiting for a first push.
  signGitIn();
  const forges = new HomeForges({
    endpoints,
    signIns: forgeSignIns,
    namingRule,
    beforeAct: async () => {},
  });
  const gitDoors = new GitDoors({
    ...{ signIns: forgeSignIns, now },
    settingsFolder: dataPath(paths.userData, 'crew-git'),
  });
  // Deferred work runs in reverse order when the stack is disposed of, so the doors close before
  // whatever the caller deferred earlier.
  closing.defer(() => gitDoors.close());
  return { forges, forgeSignIns, gitDoors };
}
