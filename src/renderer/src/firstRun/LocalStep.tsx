/*
 * Reads the local orchestrator setting from the app and shows its fields in an aside, with a
 * button to leave. The hook holds the value, the error and the saving state; its result comes in
 * as a prop, so the step keeps no state of its own.
 */
import { accountsConnectCancel, settingsLocalSeat } from '../../../shared/i18n/messages.ts';
import type { LocalOrchestratorSetting } from '../../../shared/records/steerwrightSeat.ts';
import { AsideFrame } from '../accounts/AsideFrame.tsx';
import { Button } from '../design/index.ts';
import { SettingError } from '../settingRows/SettingError.tsx';
import { type HeldSetting, useSettingSave } from '../settingRows/useSettingSave.ts';
import { LocalSeatFields } from '../settings/intelligence/LocalSeatSection.tsx';

export interface LocalModel {
  /** Null where this build offers none: only a run from source does. */
  readonly setting: LocalOrchestratorSetting | null;
}

/**
 * The setting is wrapped in an object to keep two cases apart: no `value` means that nothing has
 * been read, while a null `setting` means that there is none to offer.
 */
export function useLocalModel(): HeldSetting<LocalModel> {
  return useSettingSave(async () => ({ setting: await ambrovex.settings.getLocalOrchestrator() }));
}

export interface LocalStepProps {
  readonly model: HeldSetting<LocalModel>;
  readonly onClose: () => void;
}

/** Seats the steerwright on a model of the person's own. */
export function LocalStep({ model: { value, error, saving, save }, onClose }: LocalStepProps) {
  // The fields are drawn only for a setting that is there, while the error stands outside that
  // condition and can show without them.
  return (
    <AsideFrame title={settingsLocalSeat()}>
      {value?.setting && (
        <LocalSeatFields
          autoFocus
          saved={value.setting}
          saving={saving}
          onSave={(setting) =>
            void save(async () => ({ setting: await ambrovex.settings.setLocalOrchestrator(setting) }))
          }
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
