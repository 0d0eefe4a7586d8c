import type { ProjectView } from '../../shared/records/repo.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { RepoRegistry } from './repoRegistry.ts';

/** Every project with its repositories and tags, also that of tasks without a repository. */
export function projectViews(
  registry: Pick<RepoRegistry, 'list'>,
  { projects }: Pick<TaskService, 'projects'>,
): ProjectView[] {
  const repos = Map.groupBy(registry.list(), ({ projectId }) => projectId);
  return projects.list().map(({ id, key, name, archivedAt }) => ({
    id,
    key,
    name,
    repos: (repos.get(id) ?? []).map((repo) => repo.id),
    archived: archivedAt !== null,
    tags: [...projects.tags(id)],
  }));
}
