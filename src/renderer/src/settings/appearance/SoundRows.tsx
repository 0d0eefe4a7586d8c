/*
 * Draws the settings of the ambient music: on or off, style, volume, whether it pauses while the
 * person is away, and the styles of their own. The switch, the picker and the button for
 * describing music go through helpers of `musicChoices` that are handed the store's state, while
 * the away switch and the removal of a style call the store directly. A person's own styles show
 * up twice, as the last group of the picker and as a list with remove buttons.
 */
import { ownStyleFaults } from '../../../../shared/ambient/ownStyle.ts';
import {
  ambientDescribe,
  ambientFamilyYours,
  ambientUnplayable,
  designRemove,
  designRemoveNamed,
  settingsSoundAway,
  settingsSoundMusic,
  settingsSoundOwn,
  settingsSoundStyle,
  settingsSoundVolume,
  settingsSoundVolumeLine,
} from '../../../../shared/i18n/messages.ts';
import type { SavedOwnAmbientStyle } from '../../../../shared/records/appearance.ts';
import { AMBIENT_FAMILIES, ambientStyleName } from '../../../../shared/words/ambientStyleName.ts';
import { chooseStyle, describeMusic, isMusicOn, styleChoice, turnMusic } from '../../ambient/musicChoices.ts';
import { VolumeSlider } from '../../ambient/VolumeSlider.tsx';
import { Button } from '../../design/index.ts';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { SettingSelect } from '../../settingRows/SettingSelect.tsx';
import { SwitchRow } from '../../settingRows/SwitchRow.tsx';
import { mainMessageRefusal } from '../../state/composer/mainMessageRefusal.ts';
import { shellStore, useShellStore } from '../../state/shell.ts';
import './SoundRows.css';

/** The ambient music: whether, what and how loud it plays. */
export function SoundRows() {
  // The whole record is selected, since `isMusicOn` and `styleChoice` each need it; any change of
  // the appearance therefore draws these rows anew.
  const appearance = useShellStore((state) => state.appearance);
  const errors = useShellStore(({ appearanceErrors }) => appearanceErrors);
  // The picker and the list below both draw from this one array, so a removed style leaves both at
  // once.
  const own = appearance.ambientOwnStyles ?? [];
  // The away switch is the reverse of its field: it is on when the music pauses, while the field
  // says that it plays. Unset or false shows it on, and turning it off stores true. In the style
  // picker the ids of the families go through `String`, so `chooseStyle` gets a string for either
  // kind of style. The handlers ask for the store's state at the press, not at the drawing.
  return (
    <>
      <SwitchRow
        name="ambient-music"
        title={settingsSoundMusic()}
        error={errors.ambientMusic}
        checked={isMusicOn(appearance)}
        onChange={(on) => turnMusic(shellStore.getState(), on)}
      />
      <SettingRow name="ambient-style" title={settingsSoundStyle()} error={errors.ambientStyle}>
        <SettingSelect
          label={settingsSoundStyle()}
          value={styleChoice(appearance)}
          groups={[
            ...AMBIENT_FAMILIES.map((family) => ({
              label: family.name(),
              options: family.styles.map((id) => ({ value: String(id), label: ambientStyleName(id) })),
            })),
            { label: ambientFamilyYours(), options: own.map(({ id, name }) => ({ value: id, label: name })) },
          ]}
          onChange={(id) => chooseStyle(shellStore.getState(), id)}
        />
      </SettingRow>
      <SettingRow
        name="ambient-volume"
        title={settingsSoundVolume()}
        line={settingsSoundVolumeLine()}
        error={errors.ambientVolume}
      >
        <VolumeSlider />
      </SettingRow>
      <SwitchRow
        name="ambient-away"
        title={settingsSoundAway()}
        error={errors.ambientPlaysWhenAway}
        checked={appearance.ambientPlaysWhenAway !== true}
        onChange={(pauses) =>
          void shellStore
            .getState()
            .changeAppearance('ambientPlaysWhenAway', { ambientPlaysWhenAway: !pauses })
        }
      />
      <OwnMusicRow own={own} error={errors.ambientOwnStyles} />
    </>
  );
}

interface OwnMusicRowProps {
  readonly own: readonly SavedOwnAmbientStyle[];
  readonly error: string | undefined;
}

function OwnMusicRow({ own, error }: OwnMusicRowProps) {
  // One value does two jobs: undefined leaves the button usable, anything else disables it and
  // becomes its title, so the person can read why.
  const refusal = useShellStore(mainMessageRefusal);
  // Without own styles `below` is false and no empty list is drawn; the button is there either
  // way.
  return (
    <SettingRow
      name="ambient-own-styles"
      title={settingsSoundOwn()}
      error={error}
      below={
        own.length > 0 && (
          <ul className="own-music">
            {own.map((style) => (
              <OwnStyle key={style.id} style={style} />
            ))}
          </ul>
        )
      }
    >
      <Button
        disabled={refusal !== undefined}
        title={refusal}
        onClick={() => describeMusic(shellStore.getState())}
      >
        {ambientDescribe()}
      </Button>
    </SettingRow>
  );
}

function OwnStyle({ style }: { readonly style: SavedOwnAmbientStyle }) {
  const { id, name } = style;
  // Only the first fault is told. A style without faults leaves this undefined, and the paragraph
  // is left out; a faulty one stays in the list and can still be removed.
  const [fault] = ownStyleFaults(style);
  // The name is free text in whatever script, so `dir="auto"` lets the browser take its direction
  // from the letters and not from the window's language.
  return (
    <li>
      <div>
        <span dir="auto">{name}</span>
        {fault !== undefined && <p>{ambientUnplayable({ usual: ambientStyleName(), fault })}</p>}
      </div>
      <Button
        variant="ghost"
        aria-label={designRemoveNamed({ name })}
        onClick={() => void shellStore.getState().removeAmbientOwnStyle(id)}
      >
        {designRemove()}
      </Button>
    </li>
  );
}
