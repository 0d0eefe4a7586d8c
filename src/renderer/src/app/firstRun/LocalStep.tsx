/*
 * Draws the form for the local seat in an aside: the fields appear once the saved setting is
 * there, and a save goes through the same hook that read it. Closing is the caller's part: the
 * cancel button calls onClose, while a save by itself leaves the form open.
 */
import { accountsConnectCancel, settingsLocalSeat } from '../../../../shared/i18n/messages.ts';
import { AsideFrame } from '../../accounts/AsideFrame.tsx';
import { Button } from '../../design/index.ts';
import { LocalSeatFields } from '../../settings/intelligence/LocalSeatSection.tsx';
import { SettingError } from '../../settings/SettingError.tsx';
import { useSettingSave } from '../../settings/useSettingSave.ts';

/** Seats the steerwright on a model of the person's own. */
export function LocalStep({ onClose }: { readonly onClose: () => void }) {
  // The error line stands outside the check on value, so it keeps its place even while there are
  // no fields to draw.
  const { value, error, saving, save } = useSettingSave(ambrovex.settings.getLocalOrchestrator);
  return (
    <AsideFrame title={settingsLocalSeat()}>
      {value && (
        <LocalSeatFields
          saved={value}
          saving={saving}
          onSave={(setting) => void save(() => ambrovex.settings.setLocalOrchestrator(setting))}
          cancel={
            <Button variant="ghost" onClick={onClose}>
              {accountsConnectCancel()}
            </Button>
          }
        />
      )}
      <SettingError error={error} surface="local-seat" />
    </AsideFrame>
  );
}
