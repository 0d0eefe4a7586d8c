import { forgeOf, isSameProject } from '../../shared/forge/forgeOf.ts';
import type { RepoView } from '../../shared/records/repo.ts';

/** Where this build's own source lies and feedback on it goes: owner and name on GitHub. */
export const APP_REPOSITORY = 'ambrovex-labs/ambrovex-apps';

/** The captain's project of the app's own source, where they have one. */
export function ambrovexProject(projects: readonly RepoView[]): RepoView | undefined {
  const own = forgeOf(`https://github.com/${APP_REPOSITORY}`);
  return projects.find(({ origin }) => isSameProject(forgeOf(origin), own));
}
