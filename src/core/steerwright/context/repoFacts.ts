/*
 * Builds one context row for each repository, keyed by its id, and leaves out fields that would be
 * null or would repeat the repository's name.
 */
import type { RepoView } from '../../../shared/records/repo.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { FactRow } from './facts.ts';

/** The registered projects as a turn tells them, a row for each repository. */
export function repoFacts(
  repos: readonly RepoView[],
  projects: Pick<TaskService['projects'], 'get'>,
): ReadonlyMap<string, FactRow> {
  return new Map(
    repos.map(({ id, name, projectId, path, origin, delivery, autonomy, rigor, scope }) => {
      // The lookup may find nothing. Spreading undefined adds no field, so the row then has
      // neither `key` nor `project`.
      const project = projects.get(projectId);
      const row = {
        repo_id: id,
        name,
        ...(project && { key: project.key }),
        ...(project && project.name !== name && { project: project.name }),
        path,
        ...(origin !== null && { origin }),
        delivery,
        merges_on_its_own: autonomy,
        rigor,
        ...(scope !== null && { scope }),
      };
      return [id, row];
    }),
  );
}
