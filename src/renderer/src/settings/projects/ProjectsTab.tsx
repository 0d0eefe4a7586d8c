/*
 * Shows either the list of projects or the page of one of them, depending on whether `page` names
 * a project that is still in `held`. Both views draw from the one snapshot that `useProjects`
 * gives, and changes made below come back through `reread`. What adds, moves or removes a
 * repository ends in `showAt`, which reads again first and then follows the repository to the
 * project that holds it now. Requests from elsewhere in the app arrive through the shell store: a
 * pending project opens its page once, and a pending folder starts the tab with the adding form
 * open.
 */
import { useEffect, useState } from 'react';
import {
  settingsAddProject,
  settingsProjects,
  settingsProjectsChoose,
  settingsProjectsChoosing,
  settingsProjectsDefault,
  settingsProjectsEmpty,
  settingsProjectsEmptyLine,
  settingsProjectsFolderGroup,
  settingsProjectsFolderUse,
  settingsProjectsFolderUseDefault,
  settingsProjectsNewIn,
  settingsProjectsRepositoryCount,
} from '../../../../shared/i18n/messages.ts';
import type { ProjectsFolder, ProjectView, RepoSetupAnswer } from '../../../../shared/records/repo.ts';
import { projectRowWords } from '../../../../shared/words/projectRowWords.ts';
import { Badge, Button, ChevronGlyph, PlusGlyph } from '../../design/index.ts';
import { SettingError } from '../../settingRows/SettingError.tsx';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { useRequest } from '../../settingRows/useRequest.ts';
import { shellStore, useShellStore } from '../../state/shell.ts';
import { TextForm } from './AddByText.tsx';
import { AddProject } from './AddProject.tsx';
import { CodeHosts } from './CodeHosts.tsx';
import { ProjectPage } from './ProjectPage.tsx';
import { useFolderChooser } from './useFolderChooser.ts';
import { useHostArrival } from './useForges.ts';
import { type Projects, useProjects } from './useProjects.ts';
import './projects.css';

/** The page that is shown: a project, at one of its repositories. */
interface OpenPage {
  readonly projectId: string;
  readonly repoId: string;
}

/** The captain's projects, and the page of each. */
export function ProjectsTab() {
  // `held` is null until there is something to show. The hooks all stand before the early return
  // for that case, since React needs them called in the same order on every render.
  const { held, error, reread, choose, refusals } = useProjects();
  const [page, setPage] = useState<OpenPage | null>(null);
  const [notice, setNotice] = useState<string | null>(null);
  const asksForFolder = useShellStore(({ pendingProjectFolder }) => pendingProjectFolder);
  const asked = useShellStore(({ pendingProject }) => pendingProject);
  const signsIn = useHostArrival();
  // Only the first render reads these two values. A request for a folder that turns up while the
  // tab is already mounted doesn't open the form through this line.
  const [isAdding, setAdding] = useState(asksForFolder || signsIn);
  /** The project whose page was left last: its row has the focus again. */
  const [left, setLeft] = useState<string | null>(null);
  // Waits until both the projects and a request are there, so a request made before the first
  // reading is kept until it can be answered. The key is compared in capitals: asking for "abc"
  // finds the project "ABC".
  useEffect(() => {
    const wanted = held?.projects.find(({ key }) => key === asked?.toUpperCase());
    if (held === null || asked === null) return;
    // Taken out of the store before the page opens. Otherwise each later change of `held` would
    // run the effect with the same request and pull the person back to that page. A key that
    // matches nothing is dropped here too.
    shellStore.setState({ pendingProject: null });
    // The page opens at the project's first repository. Without a matching project or a repository
    // in it, whatever is shown now stays.
    const repo = held.repos.find(({ projectId }) => projectId === wanted?.id);
    if (repo) setPage({ projectId: repo.projectId, repoId: repo.id });
  }, [asked, held]);
  if (held === null) return <SettingError error={error} surface="projects" />;

  // Moving on by hand drops the notice, which belonged to the action before it.
  const open = (projectId: string, repoId: string) => {
    setNotice(null);
    setPage({ projectId, repoId });
  };
  /** Shows the words of what was done, at the page where a repository is now. */
  const showAt = async (repoId: string | null, words: string) => {
    // What was done is done, also where it can't be read again just now.
    const { repos } = await reread().catch(() => held);
    // The project is taken from the repository as just read, because a move may have put it into
    // another one. A null id, as after a removal, matches nothing and leads back to the list.
    const repo = repos.find(({ id }) => id === repoId);
    setPage(repo ? { projectId: repo.projectId, repoId: repo.id } : null);
    setNotice(words);
    setAdding(false);
  };
  const added = ({ repo }: RepoSetupAnswer, words: string) => void showAt(repo.id, words);
  // Looked up anew on each render instead of being kept in state. When the project has vanished
  // from `held`, this is undefined and the list is shown, although `page` is still set.
  const project = held.projects.find(({ id }) => id === page?.projectId);
  const status = notice && (
    <p ref={scrollToNotice} className="projects-notice" role="status">
      {notice}
    </p>
  );
  // The page is keyed by the project's id, so state typed or opened for one project isn't carried
  // over to another. Switching repositories within a project keeps the same page mounted.
  if (page && project) {
    return (
      <>
        {status}
        <ProjectPage
          key={project.id}
          project={project}
          repoId={page.repoId}
          all={held}
          refusals={refusals}
          choose={choose}
          reread={reread}
          onRepo={(repoId) => open(project.id, repoId)}
          onAdded={added}
          onDone={showAt}
          onBack={() => {
            // The list's rows are mounted again once the page closes, and `autoFocus` takes effect
            // at mounting, so the id has to be set together with closing the page.
            setLeft(project.id);
            setPage(null);
            setNotice(null);
          }}
        />
      </>
    );
  }
  // With no projects the adding form is always open, so the button that would toggle it is left
  // out.
  const isEmpty = held.projects.length === 0;
  return (
    <>
      {status}
      <SettingGroup
        title={settingsProjects()}
        aside={
          !isEmpty && (
            <Button size="sm" aria-expanded={isAdding} onClick={() => setAdding(!isAdding)}>
              <PlusGlyph size={12} />
              {settingsAddProject()}
            </Button>
          )
        }
      >
        {isEmpty ? (
          <SettingRow name="no-projects" title={settingsProjectsEmpty()} line={settingsProjectsEmptyLine()} />
        ) : (
          held.projects.map((one) => (
            <ProjectRow
              key={one.id}
              project={one}
              all={held}
              autoFocus={one.id === left}
              onOpen={(repoId) => open(one.id, repoId)}
            />
          ))
        )}
      </SettingGroup>
      {(isEmpty || isAdding) && <AddProject repos={held.repos} onAdded={added} />}
      <CodeHosts isAdding={isEmpty || isAdding} />
      <FolderGroup folder={held.folder} onChanged={reread} />
    </>
  );
}

interface ProjectRowProps {
  readonly project: ProjectView;
  readonly all: Projects;
  readonly autoFocus: boolean;
  readonly onOpen: (repoId: string) => void;
}

function ProjectRow({ project, all: { repos, folder }, autoFocus, onOpen }: ProjectRowProps) {
  // The row stands for the whole project but opens its first repository, in the order of `repos`.
  // A project without repositories gets no row.
  const [first, ...more] = repos.filter(({ projectId }) => projectId === project.id);
  if (first === undefined) return null;
  // Several repositories are only counted: with three, `more` holds two and the count is 2 + 1 =
  // 3. A single one is described in words that take the projects folder into account.
  const words =
    more.length > 0
      ? [settingsProjectsRepositoryCount({ count: more.length + 1 })]
      : projectRowWords(first, folder.path);
  return (
    <button
      type="button"
      // biome-ignore lint/a11y/noAutofocus: The person comes back from its page.
      autoFocus={autoFocus}
      className="projects-row"
      data-project={project.key}
      onClick={() => onOpen(first.id)}
    >
      <strong>{project.name}</strong>
      <Badge outline>{project.key}</Badge>
      <span className="projects-row-words">{words.join(' · ')}</span>
      <ChevronGlyph size={14} />
    </button>
  );
}

interface FolderGroupProps {
  readonly folder: ProjectsFolder;
  readonly onChanged: () => Promise<unknown>;
}

/** What was asked for may have been far down the page. */
function scrollToNotice(notice: HTMLElement | null): void {
  // React calls this with the element when the notice appears and with null when it goes. Being
  // defined outside the component, it is the same function on each render, so an ordinary rerender
  // doesn't scroll again. With `nearest`, a notice already in view stays where it is.
  notice?.scrollIntoView({ block: 'nearest' });
}

/** Where new projects are made. */
function FolderGroup({ folder, onChanged }: FolderGroupProps) {
  const { isBusy, error, run } = useRequest();
  // The picker would show this computer's folders, not those of the steerwright's.
  const isHere = useShellStore(({ thisMac }) => thisMac.role === 'home');
  const chooser = useFolderChooser();
  // The answer has three meanings: a path sets the folder, null goes back to the default, and
  // undefined leaves the setting alone. The picker's null therefore has to be turned into
  // undefined below, or calling it off would reset a custom folder. The folder is read again in
  // each case, after the write has finished.
  const change = (choose: () => Promise<string | null | undefined>) =>
    run(async () => {
      const path = await choose();
      if (path !== undefined) await ambrovex.settings.setProjectsFolder(path);
      await onChanged();
    });
  // The path is isolated and kept left to right, so that its slashes and parts stay in order
  // inside right-to-left text.
  const line = (
    <>
      <bdi dir="ltr">{folder.path}</bdi>
      {!folder.custom && ` · ${settingsProjectsDefault()}`}
    </>
  );
  return (
    <SettingGroup title={settingsProjectsFolderGroup()}>
      <SettingRow
        name="projects-folder"
        title={settingsProjectsNewIn()}
        line={line}
        error={error}
        below={
          chooser.isMissing && (
            <TextForm
              label={settingsProjectsNewIn()}
              placeholder={folder.path}
              button={settingsProjectsFolderUse()}
              isBusy={isBusy}
              onAdd={(path) => change(async () => path)}
            />
          )
        }
      >
        {folder.custom && (
          <Button variant="ghost" disabled={isBusy} onClick={() => void change(async () => null)}>
            {settingsProjectsFolderUseDefault()}
          </Button>
        )}
        {isHere && (
          <Button
            disabled={isBusy}
            onClick={() => void change(async () => (await chooser.choose()) ?? undefined)}
          >
            {isBusy ? settingsProjectsChoosing() : settingsProjectsChoose()}
          </Button>
        )}
      </SettingRow>
    </SettingGroup>
  );
}
