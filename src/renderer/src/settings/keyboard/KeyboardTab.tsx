/*
 * Draws the keyboard settings: the preset, its prefix, the reminders switch and a searchable list
 * of commands with their keys. KeyboardTab reads the saved keymap through useSettingSave and
 * passes one save function down, and each change to the keymap travels through it as a whole
 * SavedKeymap. After a save that succeeds, the shell store loads its keys again. CommandKeys works
 * out what its rows show from the saved keymap and the key system, and itself keeps only the
 * search text and the command that is recording.
 */
import { useDeferredValue, useState } from 'react';
import { sameValue } from '../../../../shared/common/sameValue.ts';
import { inLanguage, SOURCE_LANGUAGE } from '../../../../shared/i18n/language.ts';
import {
  panelSettingsKeyboard,
  settingsKeysCommands,
  settingsKeysPreset,
  settingsKeysPresetLine,
  settingsKeysReminders,
  settingsKeysRemindersLine,
  settingsKeysResetAll,
  settingsKeysResetConfirm,
  settingsKeysSearch,
  settingsKeysUnreadable,
  shellNoCommand,
} from '../../../../shared/i18n/messages.ts';
import {
  COMMAND_IDS,
  type CommandId,
  isWindowCommand,
  KEYBOARD_COMMANDS,
} from '../../../../shared/keyboard/commands.ts';
import { droppedCatalogKeys, resolveBindings } from '../../../../shared/keyboard/keymap.ts';
import { offeredPresets, PRESET_PREFIXES } from '../../../../shared/keyboard/presets.ts';
import { DEFAULT_SAVED_KEYMAP, type PresetId, type SavedKeymap } from '../../../../shared/records/keymap.ts';
import { SHELL_COMMANDS } from '../../commands/shellCommands.ts';
import { ChoicePills, Empty } from '../../design/index.ts';
import { commandMatches } from '../../search/commandRows.ts';
import { ResetButton } from '../../settingRows/ResetButton.tsx';
import { SettingError } from '../../settingRows/SettingError.tsx';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { SettingSearch } from '../../settingRows/SettingSearch.tsx';
import { SwitchRow } from '../../settingRows/SwitchRow.tsx';
import { useSettingSave } from '../../settingRows/useSettingSave.ts';
import { shellStore, useShellStore } from '../../state/shell.ts';
import { CommandKeysRow } from './CommandKeysRow.tsx';
import { PrefixRow } from './PrefixRow.tsx';
import './KeyboardTab.css';

/** The names of the presets are those of what they follow. */
const PRESET_NAMES: Readonly<Record<PresetId, string>> = { vim: 'Vim', emacs: 'Emacs', legacy: 'Legacy' };

/** The commands that this window has, and those that edit a message. */
const COMMANDS = COMMAND_IDS.filter((id) => SHELL_COMMANDS[id] !== undefined || !isWindowCommand(id));

/** The keys of every command. */
export function KeyboardTab() {
  // Without a value the preset, the prefix and the commands are left out, and an error is told at
  // the foot of the first group instead of at a row.
  const keys = useSettingSave(ambrovex.settings.getKeys);
  const system = useShellStore((state) => state.keySystem);
  // Reminders live in the shell store and not in the keymap, so their switch is drawn even while
  // there is no value.
  const reminders = useShellStore((state) => state.keyReminders.on);
  const { value, error, saving } = keys;
  /** The command whose keys were changed last, where a refusal is told. */
  const [changed, setChanged] = useState<CommandId | null>(null);
  // The command is noted before the call, so that an error already has its row when it arrives. A
  // change without a command, such as a preset, a prefix or the reset of all keys, leaves null
  // here, and its error is told at the preset row.
  const save = async (keymap: SavedKeymap, command: CommandId | null = null) => {
    setChanged(command);
    const isSaved = await keys.save(() => ambrovex.settings.setKeys(keymap));
    // The shell is brought up to date only after a success, and before the promise settles, so
    // whoever awaits save finds the keys loaded.
    if (isSaved) await shellStore.getState().loadKeys();
    return isSaved;
  };
  return (
    <>
      <SettingGroup title={panelSettingsKeyboard()}>
        {value && (
          <SettingRow
            name="key-preset"
            title={settingsKeysPreset()}
            line={value.unreadable ? settingsKeysUnreadable() : settingsKeysPresetLine()}
            error={changed === null ? error : null}
          >
            <ChoicePills
              label={settingsKeysPreset()}
              options={offeredPresets(system).map((id) => ({ id, label: PRESET_NAMES[id] }))}
              value={value.saved.preset}
              // Each preset has a prefix of its own.
              onChange={(preset) => void save({ version: 2, preset, keys: value.saved.keys })}
            />
          </SettingRow>
        )}
        {value && PRESET_PREFIXES[value.saved.preset] && (
          <PrefixRow saved={value.saved} saving={saving} onSave={save} />
        )}
        <SwitchRow
          name="key-reminders"
          title={settingsKeysReminders()}
          line={settingsKeysRemindersLine()}
          checked={reminders}
          onChange={(on) => shellStore.getState().setKeyReminders(on)}
        />
        {!value && <SettingError error={error} surface="keys" />}
      </SettingGroup>
      {value && (
        <CommandKeys
          saved={value.saved}
          saving={saving}
          refused={changed && error && { command: changed, error }}
          onSave={save}
        />
      )}
    </>
  );
}

/**
 * Both keymaps here are whole ones: a row copies saved, changes its own part and hands back the
 * rest with it, or the rest would be lost. The promise gives false when the keymap was not saved.
 */
export interface KeysProps {
  readonly saved: SavedKeymap;
  readonly saving: boolean;
  /** Saves new keys; a refusal is told at the command that they were for. */
  readonly onSave: (keymap: SavedKeymap, command?: CommandId) => Promise<boolean>;
}

interface CommandKeysProps extends KeysProps {
  /**
   * The empty string and null come from the && chain that builds this value: no changed command
   * gives null, and an error without text gives ''. Both count as no refusal.
   */
  readonly refused: { readonly command: CommandId; readonly error: string } | '' | null;
}

function CommandKeys({ saved, saving, refused, onSave }: CommandKeysProps) {
  const [query, setQuery] = useState('');
  // One id serves the whole list, so at most one row records: starting a second row replaces the
  // first.
  const [recording, setRecording] = useState<CommandId | null>(null);
  const system = useShellStore((state) => state.keySystem);
  const bindings = resolveBindings(saved, system);
  // The field shows query at once, while the filtered list may lag behind it, so that typing stays
  // quick as many rows are drawn again.
  const searched = useDeferredValue(query);
  // Holds entries only for some commands; a row that finds none of its own gets an empty list.
  const givenUp = droppedCatalogKeys(saved, bindings, system);
  const found = COMMANDS.filter((id) => matches(id, searched));
  // The whole keymap is compared, not just the commands' own keys, so another preset or prefix
  // also brings up the reset button. That button saves the default keymap and so puts those back
  // too.
  const isUsual = sameValue(saved, DEFAULT_SAVED_KEYMAP);
  return (
    <SettingGroup
      title={settingsKeysCommands()}
      aside={
        !isUsual && (
          <ResetButton
            label={settingsKeysResetAll()}
            confirm={settingsKeysResetConfirm()}
            onReset={() => void onSave(DEFAULT_SAVED_KEYMAP)}
          />
        )
      }
    >
      <SettingSearch label={settingsKeysSearch()} value={query} onChange={setQuery} />
      {found.map((id) => (
        <CommandKeysRow
          key={id}
          command={id}
          keys={bindings[id]}
          givenUp={givenUp.find(({ command }) => command === id)?.keys ?? []}
          saved={saved}
          saving={saving}
          isRecording={recording === id}
          error={refused && refused.command === id ? refused.error : null}
          onRecord={(on) => setRecording(on ? id : null)}
          onSave={onSave}
        />
      ))}
      {found.length === 0 && <Empty style={{ padding: 16 }}>{shellNoCommand()}</Empty>}
    </SettingGroup>
  );
}

function matches(id: CommandId, query: string): boolean {
  // A command without other words is searched by its label alone.
  const { label, otherWords = () => '' } = KEYBOARD_COMMANDS[id];
  // The label is read inside the function and not before it, because the function runs up to
  // twice: first in the current language, then in the source language. Words read beforehand would
  // be the same in both runs, and a search in the source language would find nothing more.
  const isMatch = () => commandMatches(label(), query, otherWords());
  return isMatch() || inLanguage(SOURCE_LANGUAGE, isMatch);
}
