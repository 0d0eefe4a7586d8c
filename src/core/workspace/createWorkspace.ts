import type { WorkspacePaths } from './workspace.ts';
import { workspaceService } from './workspaceService.ts';

export interface WorkspaceGround {
  readonly paths: WorkspacePaths;
}

/** The working copies of this computer's tasks. */
export function createWorkspace({ paths }: WorkspaceGround) {
  return { workspace: workspaceService(paths) };
}
