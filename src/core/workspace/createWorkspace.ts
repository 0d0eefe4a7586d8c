/*
 * Builds the service for working copies and hands it two functions instead of values, one that
 * freshens sign-ins and one that reads the naming rule, so both are asked at the time of use.
 */
import type { ForgeSignIns } from '../forge/signIns/forgeSignIns.ts';
import type { NamingRule } from '../git/naming.ts';
import type { WorkspacePaths } from './workspace.ts';
import { workspaceService } from './workspaceService.ts';

export interface WorkspaceGround {
  readonly paths: WorkspacePaths;
  readonly forgeSignIns: Pick<ForgeSignIns, 'freshen'>;
  readonly namingRule: () => NamingRule | null;
}

/** The working copies of this computer's tasks. */
export function createWorkspace({ paths, forgeSignIns, namingRule }: WorkspaceGround) {
  return { workspace: workspaceService(paths, { freshSignIn: forgeSignIns.freshen, namingRule }) };
}
