/*
 * Switches the note about AI help on or off and lets its words be changed. One field of the patch
 * carries it all: null when it is switched on, an empty text when it is switched off, and any
 * other text for words of the project's own. What contributorDisclosure makes of the repository
 * decides whether the switch is on and the words are shown.
 */
import { useState } from 'react';
import {
  settingsProjectsDisclose,
  settingsProjectsDiscloseLine,
  settingsProjectsDisclosure,
  settingsProjectsDisclosureLine,
} from '../../../../shared/i18n/messages.ts';
import type { RepoPatch, RepoView } from '../../../../shared/records/repo.ts';
import {
  contributorDisclosure,
  DEFAULT_CONTRIBUTOR_DISCLOSURE,
} from '../../../../shared/story/disclosure.ts';
import { TextField } from '../../design/index.ts';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { SwitchRow } from '../../settingRows/SwitchRow.tsx';

export interface DisclosureRowsProps {
  readonly repo: RepoView;
  readonly choose: (patch: RepoPatch) => void;
}

/** Whether contributions to somebody else's project say that an AI helped, and in which words. */
export function DisclosureRows({ repo, choose }: DisclosureRowsProps) {
  const line = contributorDisclosure(repo);
  const [typed, setTyped] = useState<string>();
  // Clearing the field saves null, the same as switching on, so it doesn't turn the note off.
  // Typing the default words does the same and stores no copy of them. Untouched or unchanged
  // words save nothing, which also covers leaving the field after Enter has taken them.
  const take = () => {
    setTyped(undefined);
    const words = typed?.trim();
    if (words !== undefined && words !== line) {
      choose({ disclosure: words === '' || words === DEFAULT_CONTRIBUTOR_DISCLOSURE ? null : words });
    }
  };
  return (
    <>
      <SwitchRow
        name="disclose"
        title={settingsProjectsDisclose()}
        line={settingsProjectsDiscloseLine()}
        checked={line !== undefined}
        onChange={(on) => choose({ disclosure: on ? null : '' })}
      />
      {line !== undefined && (
        <SettingRow
          name="disclosure"
          title={settingsProjectsDisclosure()}
          line={settingsProjectsDisclosureLine()}
          below={
            <TextField
              aria-label={settingsProjectsDisclosure()}
              value={typed ?? line}
              onChange={({ target }) => setTyped(target.value)}
              onBlur={take}
              onKeyDown={({ key }) => key === 'Enter' && take()}
            />
          }
        />
      )}
    </>
  );
}
