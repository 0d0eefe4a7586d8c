/*
 * Keeps what the Projects section shows: one combined read, with choices not yet answered laid
 * over the repositories at each drawing. A choice goes into a `PolicyQueue`, which asks for a
 * redraw at once and sends later. A saved answer replaces its repository in the held value; a
 * refusal is kept under the repository's id and starts a fresh read. Setup and configuration
 * events also read again.
 */
import { useEffect, useRef, useState } from 'react';
import type { ProjectsFolder, ProjectView, RepoPatch, RepoView } from '../../../../shared/records/repo.ts';
import { failureWords } from '../../common/failureWords.ts';
import { useSettingSave } from '../../settingRows/useSettingSave.ts';
import { PolicyQueue } from './policyQueue.ts';

/** What the Projects section shows, all read at one moment. */
export interface Projects {
  /** Those that have repositories, in the order of their names. */
  readonly projects: readonly ProjectView[];
  readonly repos: readonly RepoView[];
  readonly folder: ProjectsFolder;
}

export interface HeldProjects {
  readonly held: Projects | null;
  readonly error: string | null;
  /** Reads everything again, and answers it. */
  readonly reread: () => Promise<Projects>;
  /** Shows a choice at once and saves it with those that follow. */
  readonly choose: (repoId: string, patch: RepoPatch) => void;
  /** Why the last choice of a repository was not saved. */
  readonly refusals: Readonly<Record<string, string>>;
}

export function useProjects(): HeldProjects {
  const { value, error, apply, refresh } = useSettingSave(readProjects, {
    follow: (setting) =>
      ambrovex.on(({ type }) => {
        if (type === 'repo_setup' || type === 'repo_configured') void setting.refresh();
      }),
  });
  // The queue's callbacks are made once and would go on seeing the first drawing's value; the ref
  // gives them the newest.
  const latest = useRef(value);
  latest.current = value;
  const [, drawAgain] = useState(0);
  const [refusals, setRefusals] = useState<Readonly<Record<string, string>>>({});
  // Made in a state initializer so that one queue lasts across drawings; a new one each time would
  // lose sight of waiting choices.
  const [queue] = useState(
    () =>
      new PolicyQueue({
        configure: ambrovex.repos.configure,
        changed: () => drawAgain((times) => times + 1),
        saved: (repo) => {
          const now = latest.current;
          if (now) apply({ ...now, repos: now.repos.map((one) => (one.id === repo.id ? repo : one)) });
        },
        refused: (repoId, problem) => {
          setRefusals((others) => ({ ...others, [repoId]: failureWords(problem) }));
          void refresh();
        },
      }),
  );
  // Sends waiting choices on unmount, without waiting out their delay.
  useEffect(() => () => void queue.leave(), [queue]);
  return {
    held: value && { ...value, repos: value.repos.map((repo) => queue.shown(repo)) },
    error,
    // A failed read rejects to the caller and leaves the held value as it was.
    reread: async () => {
      const now = await readProjects();
      apply(now);
      return now;
    },
    choose: (repoId, patch) => {
      setRefusals(({ [repoId]: _, ...others }) => others);
      queue.choose(repoId, patch);
    },
    refusals,
  };
}

async function readProjects(): Promise<Projects> {
  // One failing call fails the whole read, so no half-read state is applied.
  const [all, repos, folder] = await Promise.all([
    ambrovex.projects.list(),
    ambrovex.repos.list(),
    ambrovex.settings.getProjectsFolder(),
  ]);
  // Only `projects` is narrowed; `repos` still has the repositories of archived projects.
  const live = all.filter((project) => !project.archived && project.repos.length > 0);
  return { projects: live.toSorted((one, other) => one.name.localeCompare(other.name)), repos, folder };
}
