// Waits for the Tasks panel.

import type { ProjectTagView } from '../../../shared/records/projectTags.ts';
import { useShellStore } from '../state/shell.ts';

const NO_TAGS: readonly ProjectTagView[] = [];

/** The tags that a project's tasks can carry, as they change; none for no project and before the board was read. */
export function useProjectTags(projectId: string | null): readonly ProjectTagView[] {
  return useShellStore(({ board }) => board?.projects.find(({ id }) => id === projectId)?.tags ?? NO_TAGS);
}
