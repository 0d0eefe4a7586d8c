/*
 * Turns the app's sign-ins to code hosts into integration rows, with one binding for each kind of
 * row. A binding stores no rows: it reads the sign-in view anew on each request and keeps the
 * sign-ins of its kind. Ids are computed from kind and host, and checking or signing out finds the
 * host by computing them again. Reads, writes and looks go to `githubActions`, and only the
 * `github` kind passes them on.
 */
import { createHash } from 'node:crypto';
import {
  FORGE_ROW_KINDS,
  type ForgeRowKind,
  forgeRowKind,
  serverIntegrationHost,
} from '../../shared/forge/forgeRows.ts';
import {
  INTEGRATION_KIND_NAMES,
  type IntegrationHealth,
} from '../../shared/integrations/integrationsView.ts';
import type { ForgeSignInState } from '../../shared/records/forges.ts';
import type { ForgeSignIns } from '../forge/signIns/forgeSignIns.ts';
import { type GithubCalls, githubActions } from './githubActions.ts';
import {
  type IntegrationBinding,
  type IntegrationConnection,
  IntegrationRefusal,
} from './integrationBinding.ts';

export interface CodeHostsHost {
  readonly signIns: Pick<ForgeSignIns, 'checkNow' | 'onHealthChange' | 'onSignedIn' | 'signOut' | 'view'>;
  /**
   * A function, so the calls are fetched when an action runs and need not exist when the bindings
   * are made.
   */
  readonly github: () => GithubCalls;
  readonly now: () => number;
}

/**
 * `none` and `needs_reauth` come out the same, since both need a sign-in. The record type demands
 * an entry for each sign-in state, so a new state has to be given a health here.
 */
const HEALTHS: Readonly<Record<ForgeSignInState, IntegrationHealth>> = {
  none: 'needs_reauth',
  unknown: 'starting',
  ok: 'ok',
  unavailable: 'unavailable',
  needs_reauth: 'needs_reauth',
};
const HOST_CHARACTERS = 26;
const DIGEST_CHARACTERS = 12;

/** A row's id, which stays the same for a host. */
export function forgeIntegrationId(kind: ForgeRowKind, host: string): string {
  const { publicHost, ownsPublicHost, prefix } = serverIntegrationHost(kind);
  // Only the kind that owns its public host gets the bare kind as its id, so `gitlab` at
  // `gitlab.com` is just `gitlab`.
  if (ownsPublicHost && host === publicHost) return kind;
  // Replacing and cutting can make two hosts look alike: `a.b` and `a-b` both become `a-b`. The
  // digest is therefore taken from the untouched host. Changing either step, or the lengths above,
  // changes the ids of existing rows.
  const name = host.replace(/[^a-z0-9]/g, '-').slice(0, HOST_CHARACTERS);
  const digest = createHash('sha256').update(host).digest('hex').slice(0, DIGEST_CHARACTERS);
  return `${prefix}-${name}-${digest}`;
}

/** The app's sign-ins to code hosts as rows, a binding for each kind. They are made and ended where the code hosts are. */
export function codeHosts(host: CodeHostsHost): readonly IntegrationBinding[] {
  return FORGE_ROW_KINDS.map((kind) => bindingOf(kind, host));
}

function bindingOf(kind: ForgeRowKind, { signIns, github, now }: CodeHostsHost): IntegrationBinding {
  const actions = githubActions(github, now);
  const connections = (): readonly IntegrationConnection[] =>
    signIns.view().signIns.flatMap((signIn) => {
      // A sign-in without a kind gets no row. The row's kind depends on the host too, so a sign-in
      // of kind `github` can belong to `github-enterprise`.
      if (signIn.kind === undefined || forgeRowKind(signIn.kind, signIn.host) !== kind) return [];
      return {
        id: forgeIntegrationId(kind, signIn.host),
        name: signIn.name,
        host: signIn.host,
        ...(signIn.login !== undefined && { account: signIn.login }),
        health: HEALTHS[signIn.state],
        ...(kind === 'github' ? { actions: actions.specs, events: actions.events } : { actions: [] }),
      };
    });
  // Ids can't be turned back into hosts, so this searches the current rows. An id whose sign-in
  // has ended, or that belongs to another kind, is refused.
  const hostOf = (id: string): string => {
    const host = connections().find((connection) => connection.id === id)?.host;
    if (host === undefined) throw new IntegrationRefusal(`${INTEGRATION_KIND_NAMES[kind]} is not signed in.`);
    return host;
  };
  return {
    kind,
    connections,
    // GitHub can be added only while it has no row; the other kinds can take further hosts at any
    // time.
    addable: () => (kind === 'github' && connections().length > 0 ? undefined : {}),
    hasConnections: () => connections().length > 0,
    onChange(listener) {
      // A new sign-in and a change of health both alter the rows, so the listener hears both, and
      // the returned function must end both.
      const ends = [signIns.onHealthChange(listener), signIns.onSignedIn(listener)];
      return () => {
        for (const end of ends) end();
      };
    },
    check: async (id) => signIns.checkNow(hostOf(id)),
    async remove(id) {
      signIns.signOut(hostOf(id));
    },
    async call(_id, action, input, by) {
      if (kind !== 'github')
        throw new IntegrationRefusal(`${action} is no action of a code host of one's own.`);
      return actions.call(action, input, by);
    },
    ...(kind === 'github' && {
      // The row's id is dropped here, because `look` takes only the event, the cursor and the
      // filter.
      look: (_id: string, ...asked: Parameters<typeof actions.look>) => actions.look(...asked),
    }),
    async close() {},
  };
}
