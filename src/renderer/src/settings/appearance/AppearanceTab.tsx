/*
 * Draws the appearance page of the settings: size, crew model names and language are built here,
 * while the theme, font and sound rows come from their own components. The rows built here each
 * read one field of `appearance` from the shell store, with a fallback where it is unset, and hand
 * a change to `changeAppearance` as the field's name and a patch. What went wrong with a field is
 * read from `appearanceErrors` under the same name and shown in its row. The language row also
 * leaves a note in a module variable for its own next mount, so that the focus outlives a
 * redrawing of the window.
 */
import { useState } from 'react';
import {
  choosableLanguages,
  computerLanguage,
  currentLanguage,
  isCatalogLanguage,
  ownLanguageName,
} from '../../../../shared/i18n/language.ts';
import {
  panelSettingsAppearance,
  settingsCrewModelNames,
  settingsCrewModelNamesLine,
  settingsFonts,
  settingsLanguage,
  settingsLanguageDefault,
  settingsSize,
  settingsSizeLine,
  settingsSound,
} from '../../../../shared/i18n/messages.ts';
import { DEFAULT_APPEARANCE, WINDOW_SIZES } from '../../../../shared/records/appearance.ts';
import { LOCALE_HERE, languageHere } from '../../common/languageHere.ts';
import { ChoicePills } from '../../design/index.ts';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { SettingSelect } from '../../settingRows/SettingSelect.tsx';
import { SwitchRow } from '../../settingRows/SwitchRow.tsx';
import { shellStore, useShellStore } from '../../state/shell.ts';
import { FontRows } from './FontRows.tsx';
import { SoundRows } from './SoundRows.tsx';
import { ThemeRow } from './ThemeRow.tsx';

/** How the window looks and sounds. Each choice shows at once, and is saved behind it. */
export function AppearanceTab() {
  return (
    <>
      <SettingGroup title={panelSettingsAppearance()}>
        <ThemeRow />
        <SizeRow />
        <CrewNamesRow />
        <LanguageRow />
      </SettingGroup>
      <SettingGroup title={settingsFonts()}>
        <FontRows />
      </SettingGroup>
      <SettingGroup title={settingsSound()}>
        <SoundRows />
      </SettingGroup>
    </>
  );
}

function SizeRow() {
  // An unset size counts as the default one; the fallback is made at reading and is not written to
  // the store.
  const size = useShellStore(({ appearance }) => appearance.size ?? DEFAULT_APPEARANCE.size);
  const error = useShellStore(({ appearanceErrors }) => appearanceErrors.size);
  return (
    <SettingRow name="size" title={settingsSize()} line={settingsSizeLine()} error={error}>
      <ChoicePills
        label={settingsSize()}
        options={WINDOW_SIZES.map((percent) => ({ id: String(percent), label: `${percent}%` }))}
        value={String(size)}
        onChange={(id) => {
          // The pills deal in strings, so the id is matched back to the number it was made from: a
          // size of 110 has the id "110" and the label "110%". An id that fits no size gives
          // undefined.
          const chosen = WINDOW_SIZES.find((percent) => String(percent) === id);
          void shellStore.getState().changeAppearance('size', { size: chosen });
        }}
      />
    </SettingRow>
  );
}

function CrewNamesRow() {
  // The fallback must be `??` and not `||`: a stored false is a choice, and must not turn into the
  // default.
  const isOn = useShellStore(
    ({ appearance }) => appearance.showCrewModelNames ?? DEFAULT_APPEARANCE.showCrewModelNames,
  );
  const error = useShellStore(({ appearanceErrors }) => appearanceErrors.showCrewModelNames);
  return (
    <SwitchRow
      name="crew-model-names"
      title={settingsCrewModelNames()}
      line={settingsCrewModelNamesLine()}
      error={error}
      checked={isOn}
      onChange={(on) =>
        void shellStore.getState().changeAppearance('showCrewModelNames', { showCrewModelNames: on })
      }
    />
  );
}

/** Stands for the computer's own language. */
const FOLLOWS = '';

/** Another language draws the window anew, and the picker that chose it takes its focus back. */
let pickerChanged = false;

function notePickerChange(chosen: string): void {
  // Picking a language that comes to the one already spoken leaves the flag false, since no
  // redrawing follows that could lose the focus.
  pickerChanged = languageHere(chosen || undefined) !== currentLanguage();
}

/**
 * Reads the note and wipes it, so one change gives the focus to one mount. Left standing, it would
 * pull the focus to the picker whenever the tab is opened later.
 */
function takePickerChange(): boolean {
  const changed = pickerChanged;
  pickerChanged = false;
  return changed;
}

function LanguageRow() {
  // The function is handed over, not called, so React runs it at the mount alone. The answer then
  // holds for the life of this row, although the flag itself is already cleared.
  const [isBack] = useState(takePickerChange);
  const language = useShellStore(({ appearance }) => appearance.language ?? FOLLOWS);
  const error = useShellStore(({ appearanceErrors }) => appearanceErrors.language);
  // Worked out from LOCALE_HERE and not from the stored choice, so the default entry tells where
  // it leads even while another language is chosen.
  const own = ownLanguageName(computerLanguage([LOCALE_HERE]));
  const languages = choosableLanguages().map((tag) => ({ value: tag, label: ownLanguageName(tag) }));
  // One that no list offers, as for looking at the layout, still shows as what it is.
  const isOther = isCatalogLanguage(language) && !choosableLanguages().includes(language);
  return (
    <SettingRow name="language" title={settingsLanguage()} error={error}>
      <SettingSelect<string>
        label={settingsLanguage()}
        autoFocus={isBack}
        value={language}
        options={[
          { value: FOLLOWS, label: settingsLanguageDefault({ language2: own }) },
          ...languages,
          ...(isOther ? [{ value: language, label: ownLanguageName(language) }] : []),
        ]}
        onChange={(chosen) => {
          // This has to come before the store changes: it compares the coming language with the
          // current one, and afterwards the two could already be the same.
          notePickerChange(chosen);
          // Following the computer is stored as undefined, which the selector above turns back
          // into FOLLOWS.
          const language = chosen === FOLLOWS ? undefined : chosen;
          void shellStore.getState().changeAppearance('language', { language });
        }}
      />
    </SettingRow>
  );
}
