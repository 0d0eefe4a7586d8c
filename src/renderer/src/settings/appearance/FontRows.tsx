/*
 * Draws one font picker for each entry of SLOTS, with the computer's fonts supplied by
 * `useInstalledFonts`. The slots share one stored record, so a change in one picker writes the
 * whole record anew with the other slots carried over. A slot left at its usual font has no key
 * there, and a record without keys is stored as undefined.
 */
import {
  settingsFontApp,
  settingsFontAsApp,
  settingsFontCode,
  settingsFontCodeLine,
  settingsFontGone,
  settingsFontInstalled,
  settingsFontOfComputer,
  settingsFontOwn,
  settingsFontReading,
  settingsFontReadingLine,
} from '../../../../shared/i18n/messages.ts';
import type { TypefaceFile } from '../../../../shared/looks/typefaces.ts';
import type { Appearance } from '../../../../shared/records/appearance.ts';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { SettingSelect } from '../../settingRows/SettingSelect.tsx';
import { shellStore, useShellStore } from '../../state/shell.ts';
import { useInstalledFonts } from './useInstalledFonts.ts';

type Slot = keyof NonNullable<Appearance['fonts']>;

interface FontSlot {
  readonly slot: Slot;
  readonly title: () => string;
  readonly line?: () => string;
  /** What stands there while the person chose none. */
  readonly usual: () => string;
  /** What a font that no computer has leads to: the system's own. */
  readonly system: string;
}

/**
 * Gives a function and not the words, so the message is made when a row is drawn, in the language
 * of that moment, and not when this module loads.
 */
const own = (font: TypefaceFile['family']) => () => settingsFontOwn({ font });

const SLOTS: readonly FontSlot[] = [
  { slot: 'app', title: settingsFontApp, usual: own('Space Grotesk'), system: 'system-ui' },
  {
    slot: 'code',
    title: settingsFontCode,
    line: settingsFontCodeLine,
    usual: own('JetBrains Mono'),
    system: 'ui-monospace',
  },
  {
    slot: 'reading',
    title: settingsFontReading,
    line: settingsFontReadingLine,
    usual: settingsFontAsApp,
    system: 'system-ui',
  },
];
const USUAL = '';

/** The fonts of the app, of code and of long texts. */
export function FontRows() {
  const fonts = useShellStore(({ appearance }) => appearance.fonts);
  // One error covers the whole record, so it is shown once, in the app's row, and not under each
  // slot.
  const error = useShellStore(({ appearanceErrors }) => appearanceErrors.fonts);
  const { installed, look } = useInstalledFonts();
  return SLOTS.map(({ slot, title, line, usual, system }) => {
    const chosen = fonts?.[slot];
    // Only a list that was read and lacks the font makes it unknown. Before the lookup `includes`
    // is not reached and gives undefined, which is not false, so a font is not called gone too
    // early.
    const isKnown = chosen === undefined || chosen === system || installed?.includes(chosen) !== false;
    const label = chosen !== undefined && !isKnown ? settingsFontGone({ font: chosen }) : chosen;
    // Without `!== false`, a list not yet read counts as not listing the font. A stored "Inter" so
    // gets an option of its own at first, loses it once the list contains "Inter", and keeps it
    // with the words for a missing font if the list lacks it.
    const isListed = chosen === undefined || chosen === system || installed?.includes(chosen);
    // `look` hangs on the capture phase, so the fonts are asked for before the picker inside
    // handles the press. Further presses cost nothing once the list is known.
    return (
      <div key={slot} onPointerDownCapture={look} onKeyDownCapture={look}>
        <SettingRow
          name={`font-${slot}`}
          title={title()}
          line={line?.()}
          error={slot === 'app' ? error : undefined}
        >
          <SettingSelect
            label={title()}
            value={chosen ?? USUAL}
            options={[
              { value: USUAL, label: usual() },
              { value: system, label: settingsFontOfComputer() },
              ...(!isListed && chosen && label ? [{ value: chosen, label }] : []),
            ]}
            groups={[
              {
                label: settingsFontInstalled(),
                options: (installed ?? []).map((font) => ({ value: font, label: font })),
              },
            ]}
            onChange={(font) => {
              const { [slot]: _, ...others } = fonts ?? {};
              // With app "Inter" and code "Fira Code" stored, setting app back to usual leaves
              // only code; setting code back as well leaves an empty record, which is saved as
              // undefined.
              const next = font === USUAL ? others : { ...others, [slot]: font };
              const isUsual = Object.keys(next).length === 0;
              void shellStore.getState().changeAppearance('fonts', { fonts: isUsual ? undefined : next });
            }}
          />
        </SettingRow>
      </div>
    );
  });
}
