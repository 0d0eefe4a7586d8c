/*
 * Lets the person pick which computer a repository's tasks run on, and tells when the picked one
 * is gone. The list of devices is followed live, while the choice itself comes from `repo.runsOn`.
 * During a save the new choice is shown ahead of `repo`, and afterwards the row relies on `repo`
 * again.
 */
import { useState } from 'react';
import {
  settingsProjectsRunsOn,
  settingsProjectsRunsOnGone,
  settingsProjectsRunsOnHere,
  settingsProjectsRunsOnHereLine,
  settingsProjectsRunsOnKept,
  settingsProjectsRunsOnLine,
} from '../../../../shared/i18n/messages.ts';
import type { RepoView } from '../../../../shared/records/repo.ts';
import { RUNS_ON_THIS_MAC } from '../../../../shared/records/taskPolicies.ts';
import { workComputers } from '../../../../shared/records/workComputers.ts';
import { deviceLabel } from '../../../../shared/words/deviceWords.ts';
import { failureWords } from '../../common/failureWords.ts';
import { ChoicePills } from '../../design/index.ts';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { useSettingSave } from '../../settingRows/useSettingSave.ts';

/** The computer that a repository's tasks run on. Without another one that runs work, there is nothing to choose. */
export function RunsOnRow({ repo }: { readonly repo: RepoView }) {
  const { value: devices } = useSettingSave(ambrovex.devices.list, {
    follow: ({ apply }) => ambrovex.devices.onList(apply),
  });
  // Set only while a save is under way, so it also serves as the sign that disables the pills.
  const [chosen, setChosen] = useState<string>();
  const [error, setError] = useState<string>();
  const computers = workComputers(devices ?? []);
  // A repository tied to a computer keeps its row even when no computer is left, so that it can be
  // brought back to this one.
  if (computers.length === 0 && repo.runsOn === null) return null;
  // The choice being saved comes first, then the saved one, then this Mac.
  const shown = chosen ?? repo.runsOn ?? RUNS_ON_THIS_MAC;
  const device = computers.find(({ id }) => id === shown);
  // While the list hasn't been read, `devices` is null and a computer that can't be found isn't
  // yet called gone.
  const isGone = devices !== null && shown !== RUNS_ON_THIS_MAC && device === undefined;
  const choose = async (computer: string) => {
    setChosen(computer);
    setError(undefined);
    try {
      await ambrovex.devices.runsOn(repo.id, computer);
    } catch (problem) {
      setError(failureWords(problem));
    } finally {
      // Cleared after success and failure alike. After a failure the pill falls back to
      // `repo.runsOn`, with the error beside it.
      setChosen(undefined);
    }
  };
  // Without an address the other computers can't be picked, but this Mac still can. That
  // explanation takes precedence over the one for a computer that is gone.
  const isKept = repo.origin === null;
  const line = device
    ? settingsProjectsRunsOnLine({ computer: deviceLabel(device) })
    : settingsProjectsRunsOnHereLine();
  return (
    <SettingRow
      name="runs-on"
      title={settingsProjectsRunsOn()}
      line={isKept ? settingsProjectsRunsOnKept() : isGone ? settingsProjectsRunsOnGone() : line}
      error={error}
    >
      <ChoicePills
        label={settingsProjectsRunsOn()}
        value={shown}
        options={[
          { id: RUNS_ON_THIS_MAC, label: settingsProjectsRunsOnHere(), disabled: chosen !== undefined },
          ...computers.map((computer) => ({
            id: computer.id,
            label: deviceLabel(computer),
            disabled: isKept || chosen !== undefined,
          })),
        ]}
        onChange={(computer) => void choose(computer)}
      />
    </SettingRow>
  );
}
