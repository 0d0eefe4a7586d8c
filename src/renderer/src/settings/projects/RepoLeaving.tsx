/*
 * Offers moving a repository to another project and removing it from the app, each as a row that
 * asks before it acts. The question comes from `ask` and the work is done in `act`, which finishes
 * by giving `onDone` the words to show. The move row exists only while there is somewhere to move
 * to.
 */
import { useState } from 'react';
import {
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
import { AskedRow } from '../../settingRows/AskedRow.tsx';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';
import { SettingSelect } from '../../settingRows/SettingSelect.tsx';

/** Stands for a project of its own among the projects' ids. */
const OWN = 'own';

export interface RepoLeavingProps {
  readonly repo: RepoView;
  readonly projects: readonly ProjectView[];
  /** Its project has other repositories. */
  readonly shares: boolean;
  /**
   * The id tells where to go on: the repository's own after a move, null after a removal, when it
   * has no page left.
   */
  readonly onDone: (repoId: string | null, words: string) => Promise<void>;
}

/** The ways out of a project: into another one, or out of the app. */
export function RepoLeaving({ repo, projects, shares, onDone }: RepoLeavingProps) {
  // The repository's present project is no destination for it.
  const others = projects.filter(({ id }) => id !== repo.projectId);
  // A project of its own is offered only when others share the present one, since a lone
  // repository already has that. With no other projects either, the list is empty and the move row
  // disappears.
  const choices = [
    ...(shares ? [{ value: OWN, label: settingsProjectsMoveOwn() }] : []),
    ...others.map(({ id, name }) => ({ value: id, label: name })),
  ];
  // Evaluated at the first render only, so this choice can outlive the project it names.
  const [chosen, setChosen] = useState(choices[0]?.value ?? OWN);
  // If the chosen project is no longer offered, the first choice takes its place. The select, the
  // question and the move all use `into`, so they name the same target.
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
            // The project's name is taken from the answer, because for a new project `into.label`
            // is only the wording of the choice.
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
          // Whether it can be removed is asked before the question is put. A refusal is thrown, so
          // `ask` gives no question to confirm.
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
