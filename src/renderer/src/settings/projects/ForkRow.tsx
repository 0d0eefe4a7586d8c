/*
 * Lets a person choose whether work on a fork stays there or goes to the original project. A pick
 * is shown at once and sent through ambrovex.repos.configure; when that ends, the row goes back to
 * what the repository itself says. The answer isn't read here, so a lasting change has to arrive
 * through the repo prop.
 */
import { useState } from 'react';
import { contributeTo } from '../../../../shared/forge/contributions.ts';
import {
  settingsProjectsFork,
  settingsProjectsForkOriginal,
  settingsProjectsForkOriginalLine,
  settingsProjectsForkOwn,
  settingsProjectsForkOwnLine,
  settingsProjectsForkWaits,
} from '../../../../shared/i18n/messages.ts';
import type { RepoPatch, RepoView } from '../../../../shared/records/repo.ts';
import { failureWords } from '../../common/failureWords.ts';
import { ChoicePills } from '../../design/index.ts';
import { SettingRow } from '../../settingRows/SettingRow.tsx';

type Destination = NonNullable<RepoPatch['contributeTo']>;

/** Whether work on the captain's own fork stays there. The code host is asked first, so the choice is sent alone. */
export function ForkRow({ repo }: { readonly repo: RepoView }) {
  // The pick that is being sent, and undefined at all other times. While it is set, both pills are
  // disabled, so a second choice can't overtake the first.
  const [chosen, setChosen] = useState<Destination>();
  const [error, setError] = useState<string>();
  const shown = chosen ?? contributeTo(repo);
  const choose = async (to: Destination) => {
    setChosen(to);
    setError(undefined);
    try {
      await ambrovex.repos.configure(repo.id, { contributeTo: to });
    } catch (problem) {
      setError(failureWords(problem));
    } finally {
      // Dropped after success and failure alike. After a refusal the pill thus returns to the
      // repository's own setting, with the error beside it.
      setChosen(undefined);
    }
  };
  const line = shown === 'fork' ? settingsProjectsForkOwnLine() : settingsProjectsForkOriginalLine();
  // A next contribution on the repository means that a choice is still waiting. This isn't told
  // while a new pick is being sent, since that line belongs to the pick.
  const isWaiting = chosen === undefined && repo.contribution?.next !== undefined;
  return (
    <SettingRow
      name="fork"
      title={settingsProjectsFork()}
      line={isWaiting ? settingsProjectsForkWaits() : line}
      error={error}
    >
      <ChoicePills
        label={settingsProjectsFork()}
        value={shown}
        options={[
          { id: 'fork', label: settingsProjectsForkOwn(), disabled: chosen !== undefined },
          { id: 'upstream', label: settingsProjectsForkOriginal(), disabled: chosen !== undefined },
        ]}
        onChange={(to) => void choose(to)}
      />
    </SettingRow>
  );
}
