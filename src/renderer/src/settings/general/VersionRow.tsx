/*
 * Draws the version row from the release notes in the store, with the update step and the notes
 * shown earlier below its line.
 */
import {
  settingsVersion,
  settingsVersionNamed,
  settingsVersionReading,
} from '../../../../shared/i18n/messages.ts';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { useShellStore } from '../../state/shell.ts';
import { ReleaseNotesList, titled } from './ReleaseNotesList.tsx';
import { UpdateStep } from './UpdateStep.tsx';

/** Which version runs, whether there is a newer one, and what the last ones changed. */
export function VersionRow() {
  // Until these are loaded, the line says so and the list gets an empty array, for which it
  // renders nothing. The update step doesn't wait for them.
  const releaseNotes = useShellStore((state) => state.releaseNotes);
  return (
    <SettingRow
      name="version"
      title={settingsVersion()}
      line={
        releaseNotes ? settingsVersionNamed({ name: titled(releaseNotes.name) }) : settingsVersionReading()
      }
      below={
        <>
          <UpdateStep />
          <ReleaseNotesList notes={releaseNotes?.notes ?? []} />
        </>
      }
    />
  );
}
