import { join } from 'node:path';
import { z } from 'zod';
import { Listeners } from '../../core/common/listeners.ts';
import { RecordFile } from '../../core/common/recordFile.ts';
import type { CoreEventSink } from '../../core/events.ts';
import { ShellPreferencesService } from '../../core/preferences/shellPreferences.ts';
import type { ShellPreferences } from '../../shared/channels/settings.ts';
import { type Appearance, appearanceSchema, DEFAULT_APPEARANCE } from '../../shared/records/appearance.ts';
import { DEFAULT_SAVED_KEYMAP, savedKeymapSchema } from '../../shared/records/keymap.ts';
import { DEFAULT_LAYOUT, layoutSchema } from '../../shared/records/layout.ts';

const lookSchema = z.object({
  appearance: appearanceSchema.default(DEFAULT_APPEARANCE),
  layout: layoutSchema.default(DEFAULT_LAYOUT),
  keymap: savedKeymapSchema.default(DEFAULT_SAVED_KEYMAP),
});
type OwnLook = z.infer<typeof lookSchema>;

type PanelsState = ShellPreferences['panels'];

/** Whether the home lets panels run that aren't the app's own. None does before the home has said so. */
export class HomePanels {
  readonly #changes = new Listeners<[enabled: boolean]>();
  #state: PanelsState = { enabled: false, offReason: null };

  readonly subscribe = this.#changes.subscribe;

  get(): PanelsState {
    return this.#state;
  }

  follow(state: PanelsState): void {
    const { enabled, offReason } = this.#state;
    if (state.enabled === enabled && state.offReason === offReason) return;
    this.#state = state;
    this.#changes.tell(state.enabled);
  }
}

/** How this computer's window looks while it shows another one's steerwright: the choices are its own, and stay here. */
export function createViewLook(
  folder: string,
  panels: HomePanels,
  emit: CoreEventSink,
  speak: (language: string | undefined) => void,
): ShellPreferencesService {
  const file = new RecordFile(join(folder, 'look.json'), lookSchema, lookSchema.parse({}));
  let look = file.read();
  const save = (change: Partial<OwnLook>) => {
    look = { ...look, ...change };
    file.write(look);
  };
  speak(look.appearance.language);
  return new ShellPreferencesService({
    settings: {
      getAppearance: () => look.appearance,
      setAppearance: (appearance) => save({ appearance: { ...kept(look.appearance), ...appearance } }),
      getLayout: () => look.layout,
      setLayout: (layout) => save({ layout }),
      getKeymap: () => ({ saved: look.keymap, unreadable: false }),
      setKeymap: (keymap) => save({ keymap }),
    },
    ...{ panels, emit, speak },
  });
}

/** A look that is written without these takes the saved ones away; any other field that it leaves out stays. */
function kept({
  colorTheme: _,
  fonts: __,
  language: ___,
  ...others
}: Appearance): Omit<Appearance, 'colorTheme'> {
  return others;
}
