/*
 * Puts together the page of one project: its head, a form to add a repository, the name and tabs
 * when it has several, then the choices of the selected repository and the project's tags. Which
 * repository is selected belongs to the parent and comes in as repoId; a press on a tab only
 * reports through onRepo. Changes to a repository go out through choose, and their refusals come
 * back by repository id. Renaming is done here, and its outcome is handed to onDone so that the
 * parent can show it.
 */
import { type FormEvent, useState } from 'react';
import {
  designSave,
  settingsAddRepository,
  settingsProjectsBack,
  settingsProjectsDelivery,
  settingsProjectsDetails,
  settingsProjectsName,
  settingsProjectsNoGate,
  settingsProjectsProject,
  settingsProjectsRenamed,
  settingsProjectsRepositories,
  settingsProjectsWorkspace,
} from '../../../../shared/i18n/messages.ts';
import type { ProjectView, RepoPatch, RepoSetupAnswer, RepoView } from '../../../../shared/records/repo.ts';
import { failureWords } from '../../common/failureWords.ts';
import { Badge, Button, PlusGlyph, stepTabs, TextField } from '../../design/index.ts';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';
import { SettingPageHead } from '../../settingRows/SettingPageHead.tsx';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { AddProject } from './AddProject.tsx';
import { ProjectTags } from './ProjectTags.tsx';
import { RepoChoices } from './RepoChoices.tsx';
import { RepoDetails } from './RepoDetails.tsx';
import { RepoLeaving } from './RepoLeaving.tsx';
import type { Projects } from './useProjects.ts';

export interface ProjectPageProps {
  readonly project: ProjectView;
  /**
   * The selected repository. It may name one that is no longer in this project; the page then
   * falls back to the first that is.
   */
  readonly repoId: string;
  readonly all: Projects;
  /**
   * Words for choices that were refused, keyed by repository id, so one repository's refusal
   * doesn't show on another's tab.
   */
  readonly refusals: Readonly<Record<string, string>>;
  readonly choose: (repoId: string, patch: RepoPatch) => void;
  /**
   * Passed to the tags, which await it after each change so that the project comes back with its
   * new list.
   */
  readonly reread: () => Promise<unknown>;
  readonly onRepo: (repoId: string) => void;
  readonly onAdded: (answer: RepoSetupAnswer, words: string) => void;
  /** Something took a repository elsewhere: shows the words at its page, or at the list where it is gone. */
  readonly onDone: (repoId: string | null, words: string) => Promise<void>;
  readonly onBack: () => void;
}

/** One project: what holds for all of it, and the choices of each of its repositories. */
export function ProjectPage(props: ProjectPageProps) {
  const { project, repoId, all, refusals, choose, reread, onRepo, onAdded, onDone, onBack } = props;
  const [isAdding, setAdding] = useState(false);
  // Taken from the full list on each render, so a repository that joins or leaves shows up here
  // without any state to keep in step.
  const repos = all.repos.filter(({ projectId }) => projectId === project.id);
  const repo = repos.find(({ id }) => id === repoId) ?? repos[0];
  // A project without repositories has nothing to show. The test stands below the hook, because
  // hooks have to run on every render.
  if (repo === undefined) return null;
  // The group with name and tabs appears from two repositories on. Of the tabs only the selected
  // one can be reached with the Tab key, and stepTabs takes the key presses on the list. The
  // details and the leaving section are keyed by repository, so switching tabs mounts them anew
  // and nothing half-entered carries over to the next one. A personal workspace gets its own short
  // section and can't leave.
  return (
    <>
      <SettingPageHead
        label={settingsProjectsBack()}
        title={
          <>
            {project.name} <Badge outline>{project.key}</Badge>
          </>
        }
        onBack={onBack}
      >
        <Button size="sm" aria-expanded={isAdding} onClick={() => setAdding(!isAdding)}>
          <PlusGlyph size={12} />
          {settingsAddRepository()}
        </Button>
      </SettingPageHead>
      {isAdding && (
        <AddProject
          repos={all.repos}
          joined={project}
          onAdded={(answer, words) => {
            // Closes the form before the parent is told, since the parent may move on to another
            // page with the answer.
            setAdding(false);
            onAdded(answer, words);
          }}
        />
      )}
      {repos.length > 1 && (
        <SettingGroup title={settingsProjectsProject()}>
          <NameRow project={project} onDone={(words) => onDone(repo.id, words)} />
          <SettingRow
            name="repositories"
            title={settingsProjectsRepositories()}
            below={
              <div
                className="projects-repos"
                role="tablist"
                aria-label={settingsProjectsRepositories()}
                onKeyDown={stepTabs}
              >
                {repos.map(({ id, name }) => (
                  <button
                    key={id}
                    type="button"
                    role="tab"
                    aria-selected={id === repo.id}
                    tabIndex={id === repo.id ? 0 : -1}
                    onClick={() => onRepo(id)}
                  >
                    {name}
                  </button>
                ))}
              </div>
            }
          />
        </SettingGroup>
      )}
      {repo.kind === 'personal' ? (
        <PersonalWorkspace repo={repo} />
      ) : (
        <>
          <RepoDetails key={`${repo.id} details`} repo={repo} />
          <RepoChoices repo={repo} error={refusals[repo.id]} choose={(patch) => choose(repo.id, patch)} />
        </>
      )}
      <ProjectTags project={project} onChanged={reread} />
      {repo.kind === 'project' && (
        <RepoLeaving
          key={repo.id}
          repo={repo}
          projects={all.projects}
          shares={repos.length > 1}
          onDone={onDone}
        />
      )}
    </>
  );
}

/** Its tasks work in the folder itself, and nothing of it can be chosen. */
function PersonalWorkspace({ repo }: { readonly repo: RepoView }) {
  // The path is isolated and set left to right, so that its slashes and names keep their order in
  // a right-to-left language.
  return (
    <SettingGroup title={settingsProjectsDetails()}>
      <SettingRow
        name="workspace"
        title={settingsProjectsWorkspace()}
        line={<bdi dir="ltr">{repo.path}</bdi>}
      />
      <SettingRow name="delivery" title={settingsProjectsDelivery()} line={settingsProjectsNoGate()} />
    </SettingGroup>
  );
}

interface NameRowProps {
  readonly project: ProjectView;
  readonly onDone: (words: string) => Promise<void>;
}

function NameRow({ project, onDone }: NameRowProps) {
  // Starts from the saved name and belongs to the person from then on: a later change of the prop
  // doesn't overwrite what is being typed.
  const [name, setName] = useState(project.name);
  const [error, setError] = useState<string | null>(null);
  // Renames the project, then waits for the parent to show the outcome. Both steps are inside the
  // try, so a failure of either ends up as the error of this row, with the typed name still in the
  // field.
  const save = async (event: FormEvent) => {
    event.preventDefault();
    setError(null);
    try {
      const renamed = await ambrovex.projects.rename(project.id, name);
      // The words use the name that came back, since the typed one was sent untrimmed and may
      // differ from it.
      await onDone(settingsProjectsRenamed({ name: renamed.name }));
    } catch (problem) {
      setError(failureWords(problem));
    }
  };
  // The button stays disabled for a blank name and for one that differs from the saved name only
  // by spaces around it.
  return (
    <SettingRow
      name="project-name"
      title={settingsProjectsName()}
      error={error}
      below={
        <form className="projects-field-form" onSubmit={(event) => void save(event)}>
          <TextField
            aria-label={settingsProjectsName()}
            value={name}
            onChange={({ target }) => setName(target.value)}
          />
          <Button type="submit" disabled={name.trim() === '' || name.trim() === project.name}>
            {designSave()}
          </Button>
        </form>
      }
    />
  );
}
