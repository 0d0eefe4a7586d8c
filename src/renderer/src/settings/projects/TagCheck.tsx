/*
 * Starts, follows and stops a check that looks at a project's older tasks for tags. The view is
 * read once and then kept up to date by two subscriptions: one brings new views of the check, the
 * other has it read again when decisions change. A running check takes precedence over the form:
 * its progress and the stop button replace the choice of tasks and the start button. The form is
 * open either because the person opened it here or because the parent offers it.
 */
import { useState } from 'react';
import { formatNumber } from '../../../../shared/i18n/language.ts';
import {
  settingsProjectsTagsAutoOn,
  settingsProjectsTagsAutoOnBy,
  settingsProjectsTagsCheck,
  settingsProjectsTagsCheckCost,
  settingsProjectsTagsCheckCostBy,
  settingsProjectsTagsCheckEvery,
  settingsProjectsTagsCheckNone,
  settingsProjectsTagsCheckNotNow,
  settingsProjectsTagsCheckOpen,
  settingsProjectsTagsCheckProgress,
  settingsProjectsTagsCheckStart,
  settingsProjectsTagsCheckStop,
  settingsProjectsTagsCheckWhich,
} from '../../../../shared/i18n/messages.ts';
import type { TagCheckChange, TagCheckReach, TagCheckView } from '../../../../shared/records/tagCheck.ts';
import { Button } from '../../design/index.ts';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { SettingSelect } from '../../settingRows/SettingSelect.tsx';
import { useSettingSave } from '../../settingRows/useSettingSave.ts';

export interface TagCheckProps {
  readonly projectId: string;
  /** A tag was just added or describes other tasks now. */
  readonly isOffered: boolean;
  readonly onClose: () => void;
}

/** Says who tags new tasks, and has the older ones looked at. Nothing stands here while tasks aren't tagged by themselves. */
export function TagCheck({ projectId, isOffered, onClose }: TagCheckProps) {
  const [isOpen, setOpen] = useState(false);
  const [reach, setReach] = useState<TagCheckReach>('open');
  const { value, error, saving, save } = useSettingSave(() => ambrovex.projects.getTagCheck(projectId), {
    follow({ apply, refresh }) {
      // Views of other projects arrive here too and must be passed over, or their progress would
      // show in this row. A change in decisions carries no view, so it leads to a fresh reading.
      const ends = [
        ambrovex.projects.onTagCheck((view) => view.projectId === projectId && apply(view)),
        ambrovex.decisions.onChanged(() => void refresh()),
      ];
      // Both subscriptions have to be ended, or they would go on updating a row that is no longer
      // there.
      return () => {
        for (const end of ends) end();
      };
    },
  });
  // Covers both a view that hasn't been read yet and tagging that is switched off.
  if (!value?.isOn) return null;
  const { running, answerer } = value;
  const change = (wanted: TagCheckChange) => save(() => ambrovex.projects.tagCheck(wanted));
  // The offer opens the form without touching `isOpen`. While a check runs the form is hidden,
  // whatever these two say.
  const isAsking = (isOpen || isOffered) && !running;
  // Both sides have to be told: `isOpen` belongs to this row, `isOffered` to the parent. Resetting
  // only one would leave the form open when the other had opened it.
  const close = () => {
    setOpen(false);
    onClose();
  };
  return (
    <SettingRow
      name="tag-check"
      title={settingsProjectsTagsCheck()}
      line={answerer ? settingsProjectsTagsAutoOnBy({ model: answerer }) : settingsProjectsTagsAutoOn()}
      error={error}
      below={
        (isAsking || running) && (
          <div className="projects-buttons">
            {running ? (
              <span role="status">
                {settingsProjectsTagsCheckProgress({
                  done: formatNumber(running.done),
                  count: formatNumber(running.of),
                })}
              </span>
            ) : (
              <>
                <SettingSelect
                  label={settingsProjectsTagsCheckWhich()}
                  value={reach}
                  options={[
                    { value: 'open', label: settingsProjectsTagsCheckOpen() },
                    { value: 'every', label: settingsProjectsTagsCheckEvery() },
                  ]}
                  onChange={setReach}
                />
                <Button
                  size="sm"
                  variant="primary"
                  disabled={saving || value.requests[reach] === 0}
                  onClick={async () => {
                    // The form closes only when the save gives a truthy result. Otherwise it stays
                    // open with the chosen reach, next to the error.
                    if (await change({ op: 'start', projectId, reach })) close();
                  }}
                >
                  {settingsProjectsTagsCheckStart()}
                </Button>
                <Button size="sm" variant="ghost" onClick={close}>
                  {settingsProjectsTagsCheckNotNow()}
                </Button>
                <span>{costOf(value, reach)}</span>
              </>
            )}
          </div>
        )
      }
    >
      {running ? (
        <Button size="sm" onClick={() => void change({ op: 'stop', projectId })}>
          {settingsProjectsTagsCheckStop()}
        </Button>
      ) : (
        !isAsking && (
          <Button size="sm" onClick={() => setOpen(true)}>
            {settingsProjectsTagsCheck()}
          </Button>
        )
      )}
    </SettingRow>
  );
}

/**
 * Words the cost of the chosen reach in requests. With `requests` at 0 for `open` and 12 for
 * `every`, the first gives the words for nothing to check, matching the disabled start button, and
 * the second gives a count of 12. The model is named only when the view has an answerer.
 */
function costOf({ requests, answerer: model }: TagCheckView, reach: TagCheckReach): string {
  const count = requests[reach];
  if (count === 0) return settingsProjectsTagsCheckNone();
  return model ? settingsProjectsTagsCheckCostBy({ count, model }) : settingsProjectsTagsCheckCost({ count });
}
