import type { ForgeProject } from '../../../shared/forge/forgeKinds.ts';
import { PAGE_LENGTH } from '../pagedClient.ts';

/** A listing ends here, and says so. */
const MAX_LISTED = 1_000;

export interface ProjectListing {
  readonly projects: readonly ForgeProject[];
  readonly complete: boolean;
}

/** Lists a sign-in's projects page by page. */
export async function listPagedProjects<Project>(
  pages: AsyncIterable<readonly Project[]>,
  projectOf: (project: Project) => ForgeProject,
): Promise<ProjectListing> {
  // A push between two pages moves the others on, and the next page tells one of them again.
  const listed = new Map<string, ForgeProject>();
  let read = 0;
  const told = (complete: boolean) => ({ projects: [...listed.values()], complete });
  for await (const page of pages) {
    for (const project of page.map(projectOf)) listed.set(project.fullName, project);
    if (page.length < PAGE_LENGTH) break;
    read += page.length;
    if (read >= MAX_LISTED) return told(false);
  }
  return told(true);
}
