/*
 * Offers the ways to add a project, or to add a repository to the `joined` project, and sends them
 * all through `add`. Each way supplies a function that makes its spec; `add` runs it, puts in the
 * project or key, calls the setup and reports the result to `onAdded`. `busy` and `error` are
 * shared and carry the way they belong to, so the right form shows its progress and the words of a
 * failure land in the right place. Forms get back true or false, which decides whether their text
 * is cleared.
 */
import { useEffect, useEffectEvent, useId, useState } from 'react';
import { forgeKindName, forgeKindSchema } from '../../../../shared/forge/forgeKinds.ts';
import { formatList } from '../../../../shared/i18n/formats.ts';
import {
  settingsAddProject,
  settingsAddProjectAdd,
  settingsAddProjectAdded,
  settingsAddProjectAddedGit,
  settingsAddProjectAddedLeftFolder,
  settingsAddProjectAlreadyAdded,
  settingsAddProjectFolder,
  settingsAddProjectFolderAdd,
  settingsAddProjectFolderLine,
  settingsAddProjectFolderPath,
  settingsAddProjectFolderThere,
  settingsAddProjectKey,
  settingsAddProjectKeyHint,
  settingsAddProjectKeyLine,
  settingsAddProjectLink,
  settingsAddProjectLinkLine,
  settingsAddProjectName,
  settingsAddProjectNew,
  settingsAddProjectNewLine,
  settingsAddProjectStart,
  settingsAddRepositoryAdded,
  settingsAddRepositoryNew,
  settingsAddRepositoryTo,
  settingsProjectsChoose,
  settingsProjectsChoosing,
} from '../../../../shared/i18n/messages.ts';
import type {
  ProjectView,
  RepoSetupAnswer,
  RepoSetupSpec,
  RepoView,
} from '../../../../shared/records/repo.ts';
import { failureWords } from '../../common/failureWords.ts';
import { Button, TextField } from '../../design/index.ts';
import { SettingError } from '../../settingRows/SettingError.tsx';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { shellStore, useShellStore } from '../../state/shell.ts';
import { AddByText, TextForm } from './AddByText.tsx';
import { AddFromHosts } from './AddFromHosts.tsx';
import { useFolderChooser } from './useFolderChooser.ts';

/**
 * 'folder' stands for both the chooser and a typed path.
 */
type Way = 'folder' | 'host' | 'link' | 'new';

export interface AddProjectProps {
  /** Those that are there already. */
  readonly repos: readonly RepoView[];
  /** The project that gets the repository; without one, each gets a project of its own. */
  readonly joined?: ProjectView;
  /** Told what was added, with the words that say so. */
  readonly onAdded: (answer: RepoSetupAnswer, words: string) => void;
}

/** The ways to add a project: a folder of the person's, a repository by its address, or a new one. */
export function AddProject({ repos, joined, onAdded }: AddProjectProps) {
  // Holds the way under way, so that its own button alone changes its words while the other ways
  // are refused.
  const [busy, setBusy] = useState<Way | null>(null);
  // A folder's failure shows in its own row when the folder is on this computer. The others, and a
  // folder on another computer, show at the foot of the group, because `AddByText` takes no error.
  const [error, setError] = useState<{ readonly way: Way; readonly words: string } | null>(null);
  const [key, setKey] = useState('');
  const chooser = useFolderChooser();
  // Set when this Mac only views another computer. The folder is then on that one, so its path is
  // typed and the chooser isn't offered.
  const home = useShellStore(({ thisMac }) => (thisMac.role === 'view' ? thisMac.name : undefined));
  const keyId = useId();

  /** One at a time; answers whether it was added. */
  const add = async (way: Way, spec: () => Promise<RepoSetupSpec | null>): Promise<boolean> => {
    // Answers false, so a form that is refused for this reason keeps its text.
    if (busy !== null) return false;
    setBusy(way);
    // Clears the last failure whichever way it came from, so old words don't stand beside a new
    // attempt.
    setError(null);
    try {
      // Runs after `busy` is set, so the time spent in the folder chooser counts as busy too.
      const chosen = await spec();
      // No folder came back: nothing is added and no error is shown, and `finally` still frees the
      // form.
      if (chosen === null) return false;
      // A joined project wins over a typed key. Otherwise ' AB' goes out as 'AB', and a blank key
      // is left out altogether rather than sent empty.
      const joining = joined ? { project: joined.key } : { ...(key.trim() !== '' && { key: key.trim() }) };
      const answer = await ambrovex.repos.setup({ ...chosen, ...joining });
      // A repository that was there already used no key, so what was typed stays for the next try.
      if (answer.created) setKey('');
      onAdded(answer, addedWords(answer, joined));
      return true;
    } catch (problem) {
      // Turned into words here and not thrown on, since the forms just await true or false.
      setError({ way, words: failureWords(problem) });
      return false;
    } finally {
      // Runs on success, refusal and failure alike; without it one failed attempt would block all
      // the ways.
      setBusy(null);
    }
  };
  const addFolder = () => void add('folder', async () => adoption(await chooser.choose()));
  // An effect event sees the current props and state, so the effect below can run on mount alone.
  const onArrival = useEffectEvent(() => {
    // A pending folder request is left standing when a repository is being joined or the folder is
    // on another computer.
    if (joined || home !== undefined || !shellStore.getState().pendingProjectFolder) return;
    // Put down before the chooser opens, so mounting again doesn't open it a second time.
    shellStore.setState({ pendingProjectFolder: false });
    addFolder();
  });
  useEffect(() => onArrival(), []);
  // Names the kinds of host in one phrase with 'or', for the title and label of the link form.
  const hosts = formatList(forgeKindSchema.options.map(forgeKindName), 'or');
  return (
    <SettingGroup title={joined ? settingsAddRepositoryTo({ project: joined.name }) : settingsAddProject()}>
      {home === undefined ? (
        <SettingRow
          name="add-folder"
          title={settingsAddProjectFolder()}
          line={settingsAddProjectFolderLine()}
          error={error?.way === 'folder' ? error.words : null}
          below={
            chooser.isMissing && (
              <TextForm
                label={settingsAddProjectFolder()}
                placeholder="~/code/name"
                button={settingsAddProjectFolderAdd()}
                isBusy={busy === 'folder'}
                onAdd={(path) => add('folder', async () => adoption(path))}
              />
            )
          }
        >
          <Button aria-disabled={busy !== null} onClick={addFolder}>
            {busy === 'folder' ? settingsProjectsChoosing() : settingsProjectsChoose()}
          </Button>
        </SettingRow>
      ) : (
        <AddByText
          name="add-folder"
          title={settingsAddProjectFolderThere({ computer: home })}
          line={settingsAddProjectFolderLine()}
          label={settingsAddProjectFolderPath({ computer: home })}
          button={settingsAddProjectFolderAdd()}
          isBusy={busy === 'folder'}
          onAdd={(path) => add('folder', async () => ({ kind: 'adopt', path }))}
        />
      )}
      <AddFromHosts
        repos={repos}
        onAdd={({ cloneUrl }) => add('host', async () => ({ kind: 'clone', origin: cloneUrl }))}
      />
      <AddByText
        name="add-link"
        title={settingsAddProjectLink({ host: hosts })}
        line={settingsAddProjectLinkLine()}
        label={settingsAddProjectLink({ host: hosts })}
        placeholder="https://github.com/owner/name"
        button={settingsAddProjectAdd()}
        isBusy={busy === 'link'}
        onAdd={(origin) => add('link', async () => ({ kind: 'clone', origin }))}
      />
      <AddByText
        name="add-new"
        title={joined ? settingsAddRepositoryNew() : settingsAddProjectNew()}
        line={settingsAddProjectNewLine()}
        label={settingsAddProjectName()}
        placeholder={settingsAddProjectName()}
        button={joined ? settingsAddProjectAdd() : settingsAddProjectStart()}
        isBusy={busy === 'new'}
        onAdd={(name) => add('new', async () => ({ kind: 'init', name }))}
      />
      {!joined && (
        <SettingRow
          name="add-key"
          title={<label htmlFor={keyId}>{settingsAddProjectKey()}</label>}
          line={settingsAddProjectKeyLine()}
        >
          <span className="projects-key-field">
            <TextField
              id={keyId}
              maxLength={4}
              placeholder={settingsAddProjectKeyHint()}
              value={key}
              onChange={({ target }) => setKey(target.value.toUpperCase())}
            />
          </span>
        </SettingRow>
      )}
      {error && !(error.way === 'folder' && home === undefined) && (
        <div className="projects-error">
          <SettingError error={error.words} surface="add-project" />
        </div>
      )}
    </SettingGroup>
  );
}

/**
 * Keeps null as null, which `add` takes as nothing chosen.
 */
function adoption(path: string | null): RepoSetupSpec | null {
  return path === null ? null : { kind: 'adopt', path };
}

/**
 * The first case that holds picks the words. A repository that was there already is told as such
 * even when `joined` is given, and a joined one is told with its project even if git was set up or
 * a folder was left.
 */
function addedWords(
  { repo, created, initializedGit, leftFolder }: RepoSetupAnswer,
  joined?: ProjectView,
): string {
  const { name } = repo;
  if (!created) return settingsAddProjectAlreadyAdded({ name });
  if (joined) return settingsAddRepositoryAdded({ name, project: joined.name });
  if (initializedGit) return settingsAddProjectAddedGit({ name });
  // Compared with undefined, so the path is told whenever the answer carries one.
  if (leftFolder !== undefined) return settingsAddProjectAddedLeftFolder({ name, path: leftFolder });
  return settingsAddProjectAdded({ name });
}
