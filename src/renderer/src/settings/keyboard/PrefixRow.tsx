/*
 * Shows the prefix key and records another in its place. While recording, presses come from
 * useKeyRecorder and the last usable one is kept as chord, which every render judges with
 * keymapRefusal. Enter saves it through onSave unless it is refused; Escape or the button drops
 * it.
 */
import { useState } from 'react';
import {
  settingsKeysEnterSaves,
  settingsKeysPrefix,
  settingsKeysPrefixLine,
  settingsKeysPrefixRecord,
  settingsKeysPrefixRecording,
  settingsKeysPress,
  settingsKeysRecord,
  settingsKeysRecording,
  settingsKeysReset,
} from '../../../../shared/i18n/messages.ts';
import { chordOfPress } from '../../../../shared/keyboard/chords.ts';
import { keymapRefusal } from '../../../../shared/keyboard/keymap.ts';
import { chordLabel } from '../../../../shared/keyboard/keyWords.ts';
import { PRESET_PREFIXES } from '../../../../shared/keyboard/presets.ts';
import type { KeyChord } from '../../../../shared/records/keymap.ts';
import { Button, KeyCap } from '../../design/index.ts';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { useShellStore } from '../../state/shell.ts';
import type { KeysProps } from './KeyboardTab.tsx';
import { isSwitch } from './recordedKey.ts';
import { useKeyRecorder } from './useKeyRecorder.ts';

/** The key that begins the preset's two-key shortcuts. */
export function PrefixRow({ saved, onSave }: KeysProps) {
  const system = useShellStore((state) => state.keySystem);
  const [isRecording, setRecording] = useState(false);
  const [chord, setChord] = useState<KeyChord | null>(null);
  // What was just pressed comes before the person's own prefix, and that before the preset's.
  const shown = chord ?? saved.prefix ?? PRESET_PREFIXES[saved.preset];
  // Only the prefix differs from the saved keymap, and before a key is pressed there is nothing to
  // refuse.
  const refusal = chord ? keymapRefusal({ ...saved, prefix: chord }, saved, system) : undefined;
  const end = () => {
    setRecording(false);
    setChord(null);
  };
  // Escape and Enter are taken by name, whatever is held with them, so neither can become a
  // prefix.
  useKeyRecorder(isRecording, (press) => {
    if (press.key === 'Escape') return end();
    if (press.key !== 'Enter') {
      // For Ctrl+B the press of Control is passed over, and B with ctrl held becomes the chord. A
      // later key replaces it.
      if (!isSwitch(press)) setChord(chordOfPress(press));
      return;
    }
    // Recording goes on after a refusal, so that another key can be tried at once.
    if (!chord || refusal !== undefined) return;
    // This clears the state, but the chord of this render is still at hand for the save below.
    end();
    void onSave({ ...saved, prefix: chord });
  });
  // The prefix is left out, not set to some value, so that the preset's own counts again.
  const { prefix: _, ...usual } = saved;
  return (
    <SettingRow
      name="key-prefix"
      title={settingsKeysPrefix()}
      line={isRecording ? (chord ? settingsKeysEnterSaves() : settingsKeysPress()) : settingsKeysPrefixLine()}
      error={refusal}
    >
      {shown && <KeyCap lit={isRecording}>{chordLabel(shown, system)}</KeyCap>}
      {saved.prefix && !isRecording && (
        <Button size="sm" variant="ghost" onClick={() => void onSave(usual)}>
          {settingsKeysReset()}
        </Button>
      )}
      <Button
        size="sm"
        aria-label={isRecording ? settingsKeysPrefixRecording() : settingsKeysPrefixRecord()}
        aria-pressed={isRecording}
        onClick={() => (isRecording ? end() : setRecording(true))}
      >
        {isRecording ? settingsKeysRecording() : settingsKeysRecord()}
      </Button>
    </SettingRow>
  );
}
