import type { IntegrationKind } from '../integrations/integrationsView.ts';
import { BITBUCKET_ORG, type ForgeKind, GITHUB_COM, GITLAB_COM } from './forgeKinds.ts';

/** The kinds of integration that are sign-ins to code hosts. */
export const FORGE_ROW_KINDS = [
  'github',
  'github-enterprise',
  'gitlab',
  'bitbucket',
] as const satisfies readonly IntegrationKind[];
export type ForgeRowKind = (typeof FORGE_ROW_KINDS)[number];

export interface ServerIntegrationHost {
  readonly publicHost: string;
  /** Whether the public host is a row of this kind, under the kind's own name. */
  readonly ownsPublicHost: boolean;
  /** Begins the ids of the rows of other hosts. */
  readonly prefix: string;
}

const SERVERS: Readonly<Record<ForgeRowKind, ServerIntegrationHost>> = {
  github: { publicHost: GITHUB_COM, ownsPublicHost: true, prefix: 'github' },
  'github-enterprise': { publicHost: GITHUB_COM, ownsPublicHost: false, prefix: 'github-enterprise' },
  gitlab: { publicHost: GITLAB_COM, ownsPublicHost: true, prefix: 'gitlab' },
  bitbucket: { publicHost: BITBUCKET_ORG, ownsPublicHost: true, prefix: 'bitbucket' },
};

export function serverIntegrationHost(kind: ForgeRowKind): ServerIntegrationHost {
  return SERVERS[kind];
}

/** The kind of row that a sign-in is. */
export function forgeRowKind(kind: ForgeKind, host: string): ForgeRowKind {
  return kind === 'github' && host !== GITHUB_COM ? 'github-enterprise' : kind;
}
