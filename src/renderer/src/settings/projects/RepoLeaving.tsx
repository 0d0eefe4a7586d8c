import { useState } from 'react';
import {
  designCancel,
  settingsProjectsLeaving,
  settingsProjectsMove,
  settingsProjectsMoveAsk,
  settingsProjectsMoveButton,
  settingsProjectsMoved,
  settingsProjectsMoveFailed,
  settingsProjectsMoveLine,
  settingsProjectsMoveOwn,
  settingsProjectsMoving,
  settingsProjectsProject,
  settingsProjectsRemove,
  settingsProjectsRemoveAsk,
  settingsProjectsRemoveButton,
  settingsProjectsRemoved,
  settingsProjectsRemoveFailed,
  settingsProjectsRemoveLine,
  settingsProjectsRemoveRepository,
  settingsProjectsRemoving,
} from '../../../../shared/i18n/messages.ts';
import type { ProjectView, RepoView } from '../../../../shared/records/repo.ts';
import { failureWords } from '../../common/failureWords.ts';
import { Button } from '../../design/index.ts';
import { closingOnEscape } from '../../settingRows/closingOnEscape.ts';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { SettingSelect } from '../../settingRows/SettingSelect.tsx';

/** Stands for a project of its own among the projects' ids. */
const OWN = 'own';

export interface RepoLeavingProps {
  readonly repo: RepoView;
  readonly projects: readonly ProjectView[];
  /** Its project has other repositories. */
  readonly shares: boolean;
  readonly onDone: (repoId: string | null, words: string) => Promise<void>;
}

/** The ways out of a project: into another one, or out of the app. */
export function RepoLeaving({ repo, projects, shares, onDone }: RepoLeavingProps) {
  const others = projects.filter(({ id }) => id !== repo.projectId);
  const choices = [
    ...(shares ? [{ value: OWN, label: settingsProjectsMoveOwn() }] : []),
    ...others.map(({ id, name }) => ({ value: id, label: name })),
  ];
  const [chosen, setChosen] = useState(choices[0]?.value ?? OWN);
  const into = choices.find(({ value }) => value === chosen) ?? choices[0];
  return (
    <SettingGroup title={settingsProjectsLeaving()}>
      {into && (
        <AskedRow
          name="move"
          title={settingsProjectsMove()}
          line={settingsProjectsMoveLine()}
          button={settingsProjectsMoveButton()}
          busy={settingsProjectsMoving()}
          failed={settingsProjectsMoveFailed()}
          ask={async () => settingsProjectsMoveAsk({ name: repo.name, project: into.label })}
          act={async () => {
            const target = { repoIds: [repo.id], ...(into.value !== OWN && { projectId: into.value }) };
            const { project } = await ambrovex.repos.move(target);
            await onDone(repo.id, settingsProjectsMoved({ name: repo.name, project: project.name }));
          }}
        >
          <SettingSelect
            label={settingsProjectsProject()}
            value={into.value}
            options={choices}
            onChange={setChosen}
          />
        </AskedRow>
      )}
      <AskedRow
        name="remove"
        title={shares ? settingsProjectsRemoveRepository() : settingsProjectsRemove()}
        line={settingsProjectsRemoveLine()}
        button={settingsProjectsRemoveButton()}
        busy={settingsProjectsRemoving()}
        failed={settingsProjectsRemoveFailed()}
        danger
        ask={async () => {
          const { refusal } = await ambrovex.repos.removal(repo.id);
          if (refusal !== null) throw new Error(refusal);
          return settingsProjectsRemoveAsk({ name: repo.name });
        }}
        act={async () => {
          const { name } = await ambrovex.repos.remove(repo.id);
          await onDone(null, settingsProjectsRemoved({ name, path: repo.path }));
        }}
      />
    </SettingGroup>
  );
}

interface AskedRowProps {
  readonly name: string;
  readonly title: string;
  readonly line: string;
  readonly button: string;
  readonly busy: string;
  /** Said where a failure has no words of its own. */
  readonly failed: string;
  readonly danger?: boolean;
  /** Answers the question that comes first, or throws why there is none. */
  readonly ask: () => Promise<string>;
  readonly act: () => Promise<void>;
  readonly children?: React.ReactNode;
}

/** A change that is asked about first. Cancel has the focus, so that Enter changes nothing. */
function AskedRow(props: AskedRowProps) {
  const { name, title, line, button, busy, failed, danger = false, ask, act, children } = props;
  const [question, setQuestion] = useState<string | null>(null);
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const attempt = async (work: () => Promise<void>) => {
    setBusy(true);
    setError(null);
    try {
      await work();
    } catch (problem) {
      setQuestion(null);
      setError(failureWords(problem, failed));
    } finally {
      setBusy(false);
    }
  };
  const close = () => setQuestion(null);
  return (
    <SettingRow
      name={name}
      title={title}
      line={line}
      error={error}
      below={
        question !== null && (
          // biome-ignore lint/a11y/noStaticElementInteractions: Escape leaves the question from any of its buttons.
          <div className="projects-question" onKeyDown={closingOnEscape(close)}>
            <p>{question}</p>
            <Button danger={danger} disabled={isBusy} onClick={() => void attempt(act)}>
              {isBusy ? busy : button}
            </Button>
            <Button autoFocus variant="ghost" onClick={close}>
              {designCancel()}
            </Button>
          </div>
        )
      }
    >
      {question === null && (
        <>
          {children}
          <Button
            danger={danger}
            disabled={isBusy}
            onClick={() => void attempt(async () => setQuestion(await ask()))}
          >
            {button}
          </Button>
        </>
      )}
    </SettingRow>
  );
}
