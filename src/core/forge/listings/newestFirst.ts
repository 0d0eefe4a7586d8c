import type { ForgeProject } from '../../../shared/forge/forgeKinds.ts';

/** Sorts projects by when they last changed. */
export function newestFirst(a: ForgeProject, b: ForgeProject): number {
  return (b.updatedAt ?? '').localeCompare(a.updatedAt ?? '');
}
