/*
 * Draws the switch for dictation and, while it is on, the choice of its key. Two things load side
 * by side: the saved setting, which later pushes keep current, and the state of the speech model,
 * read once at mount. Until both are there the row has its title alone, plus an error if saving or
 * loading reports one.
 */
import { useEffect, useState } from 'react';
import {
  voiceSettingsDictation,
  voiceSettingsDictationLine,
  voiceSettingsKey,
  voiceSettingsNone,
} from '../../../../shared/i18n/messages.ts';
import type { SpeechModelState } from '../../../../shared/records/voice.ts';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { SettingSelect } from '../../settingRows/SettingSelect.tsx';
import { SwitchRow } from '../../settingRows/SwitchRow.tsx';
import { useSettingSave } from '../../settingRows/useSettingSave.ts';
import { DICTATION_KEYS, dictationKeyName } from '../../voice/keyName.ts';

/** Whether the captain can speak instead of typing, and the key for that. */
export function DictationRows() {
  const { value, error, save } = useSettingSave(ambrovex.settings.getDictation, {
    follow: ({ apply }) => ambrovex.settings.onDictation(apply),
  });
  // Undefined means no answer yet, which differs from 'none', the answer that there is no model.
  const [model, setModel] = useState<SpeechModelState['model']>();
  useEffect(() => {
    // A failed read counts as 'none', so the row ends on words instead of waiting for good.
    ambrovex.voice.state().then(
      (state) => setModel(state.model),
      () => setModel('none'),
    );
  }, []);
  const row = { name: 'dictation', title: voiceSettingsDictation(), error };
  if (value === null || model === undefined) return <SettingRow {...row} />;
  if (model === 'none') return <SettingRow {...row} line={voiceSettingsNone()} />;
  // A saved key outside DICTATION_KEYS is added at the end, so the select still has an option for
  // it; the Set drops it when it is already listed.
  const codes = [...new Set([...DICTATION_KEYS, value.key])];
  return (
    <>
      <SwitchRow
        {...row}
        line={voiceSettingsDictationLine()}
        checked={value.enabled}
        onChange={(enabled) => void save(() => ambrovex.settings.setDictation({ ...value, enabled }))}
      />
      {value.enabled && (
        <SettingRow name="dictation-key" title={voiceSettingsKey()}>
          <SettingSelect
            label={voiceSettingsKey()}
            value={value.key}
            options={codes.map((code) => ({ value: code, label: dictationKeyName(code) }))}
            onChange={(key) => void save(() => ambrovex.settings.setDictation({ ...value, key }))}
          />
        </SettingRow>
      )}
    </>
  );
}
