import { useEffect, useMemo, useState } from 'react';
import { modelOfKey } from '../../../shared/modelNames.ts';
import type { ProjectView, RepoView } from '../../../shared/records/repo.ts';
import type { TaskDetail } from '../../../shared/records/taskDetail.ts';
import { type TaskFacts, taskFactsOf } from '../../../shared/taskWords/taskFacts.ts';
import { ignored } from '../common/ignored.ts';
import { useShellStore } from '../state/shell.ts';

/** What is known of a task, and the name of its project, as its record and its summary both show it. */
export function useTaskFacts(detail: TaskDetail): {
  readonly facts: TaskFacts;
  readonly project: string | undefined;
} {
  const board = useShellStore((state) => state.board);
  const facts = useMemo(
    () =>
      taskFactsOf(detail, {
        modelName: (model) => modelOfKey(model)?.id ?? model,
        keyOf: (id) => board?.tasks.find((task) => task.id === id)?.key,
      }),
    [detail, board],
  );
  const project = board?.projects.find(({ id }) => id === detail.projectId);
  const needsRepo = project === undefined || project.repos.length > 1;
  const repo = useRepoName(needsRepo ? detail.repo : null);
  return { facts, project: projectFact(project, repo) };
}

/** A project by its name, with the repository where it has several; the repository alone before the board was read. */
export function projectFact(
  project: Pick<ProjectView, 'name' | 'repos'> | undefined,
  repo: string | undefined,
): string | undefined {
  if (!project) return repo;
  return project.repos.length > 1 && repo !== undefined ? `${project.name} · ${repo}` : project.name;
}

function useRepoName(repoId: string | null): string | undefined {
  const [repos, setRepos] = useState<readonly RepoView[]>([]);
  useEffect(() => {
    if (repoId !== null) ambrovex.repos.list().then(setRepos, ignored);
  }, [repoId]);
  return repos.find(({ id }) => id === repoId)?.name;
}
