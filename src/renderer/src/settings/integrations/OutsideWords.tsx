/*
 * Starts the deletion of outside words and puts its progress or result into one line. Progress
 * comes from the parent's view as long as a deletion runs, and the result is what the request
 * returns, kept here. While either the request or a deletion in the view is under way, the button
 * is disabled.
 */
import { useState } from 'react';
import {
  settingsIntegrationsWords,
  settingsIntegrationsWordsConfirm,
  settingsIntegrationsWordsDelete,
  settingsIntegrationsWordsDeleted,
  settingsIntegrationsWordsDeleting,
  settingsIntegrationsWordsKept,
  settingsIntegrationsWordsLine,
  settingsIntegrationsWordsWaiting,
} from '../../../../shared/i18n/messages.ts';
import type { DeletedWords } from '../../../../shared/integrations/deletedWords.ts';
import { ResetButton } from '../../settingRows/ResetButton.tsx';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { useRequest } from '../../settingRows/useRequest.ts';

/** Deletes what the crew read outside, and says how far that is. */
export function OutsideWords({ deleting }: { readonly deleting: DeletedWords | undefined }) {
  // Lives as long as the component: leaving the page forgets the result.
  const [deleted, setDeleted] = useState<DeletedWords | null>(null);
  const { isBusy, error, run } = useRequest();
  const start = () =>
    void run(async () => {
      // The last result goes first, so that a failed attempt doesn't leave old numbers beside its
      // error.
      setDeleted(null);
      setDeleted(await ambrovex.integrations.deleteOutside());
    });
  return (
    <SettingGroup title={settingsIntegrationsWords()} line={settingsIntegrationsWordsLine()}>
      <SettingRow
        name="outside-words"
        title={settingsIntegrationsWordsKept()}
        line={<span role="status">{standing(deleting, deleted)}</span>}
        error={error}
      >
        <ResetButton
          label={settingsIntegrationsWordsDelete()}
          confirm={settingsIntegrationsWordsConfirm()}
          disabled={isBusy || deleting !== undefined}
          onReset={start}
        />
      </SettingRow>
    </SettingGroup>
  );
}

function standing(deleting: DeletedWords | undefined, deleted: DeletedWords | null): string {
  // A running deletion wins over a finished one. With 3 conversations and 1 waiting the line has
  // two sentences; with none waiting, just the first.
  const { conversations: count = 0, waiting = 0 } = deleting ?? deleted ?? {};
  // Empty before the first deletion, yet the status element around it is already on the page, so
  // that screen readers announce the words once they change.
  if (!deleting && !deleted) return '';
  const words = deleting ? settingsIntegrationsWordsDeleting : settingsIntegrationsWordsDeleted;
  return [
    words({ count }),
    ...(waiting > 0 ? [settingsIntegrationsWordsWaiting({ count: waiting })] : []),
  ].join(' ');
}
