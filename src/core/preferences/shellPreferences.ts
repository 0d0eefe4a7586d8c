/*
 * Keeps appearance, layout and keymap in the settings store and joins the first two with the state
 * of the panels switch into one value for the windows. A write of appearance or layout goes to the
 * store first, then the whole value is read back, emitted and answered from, so caller and windows
 * see the same. Changes of the panels switch take the same push. The keymap is only saved and read
 * back.
 */
import type { ShellPreferences } from '../../shared/channels/settings.ts';
import type { Appearance } from '../../shared/records/appearance.ts';
import type { SavedKeymap, SavedKeymapRead } from '../../shared/records/keymap.ts';
import type { Layout } from '../../shared/records/layout.ts';
import type { CoreEventSink } from '../events.ts';
import type { SettingsStore } from '../storage/settings/settingsStore.ts';
import type { PanelsSwitch } from './panelsSwitch.ts';

export interface ShellPreferencesOptions {
  readonly settings: Pick<
    SettingsStore,
    'getAppearance' | 'setAppearance' | 'getLayout' | 'setLayout' | 'getKeymap' | 'setKeymap'
  >;
  readonly panels: Pick<PanelsSwitch, 'get' | 'subscribe'>;
  readonly emit: CoreEventSink;
  /** Makes the core speak the chosen language, or the computer's where none is chosen. */
  readonly speak: (language: string | undefined) => void;
}

/**
 * The one writer of how the windows look, where their panels stand and which keys they take. Every window hears the
 * whole value after each write, except for the keys, which each program reads for itself.
 */
export class ShellPreferencesService {
  readonly #options: ShellPreferencesOptions;

  constructor(options: ShellPreferencesOptions) {
    this.#options = options;
    // The switch tells its listeners after it has changed its own state, so the push already reads
    // the new one. Holding panels off arrives here too.
    options.panels.subscribe(() => this.#push());
  }

  get(): ShellPreferences {
    const { settings, panels } = this.#options;
    return {
      appearance: settings.getAppearance(),
      layout: settings.getLayout(),
      panels: panels.get(),
    };
  }

  setAppearance(look: Appearance): Appearance {
    this.#options.settings.setAppearance(look);
    // The language is spoken from what was read back, not from the argument, and only once the
    // windows have been told.
    const { appearance } = this.#push();
    this.#options.speak(appearance.language);
    return appearance;
  }

  setTheme(theme: Appearance['theme']): Appearance {
    // A color theme doesn't survive the choice of a theme: { theme: 'dark', colorTheme:
    // 'rose-pine' } turns into { theme: 'light' } on setTheme('light'). Size, language and the
    // rest stay.
    const { colorTheme: _, ...look } = this.#options.settings.getAppearance();
    return this.setAppearance({ ...look, theme });
  }

  setLayout(layout: Layout): Layout {
    this.#options.settings.setLayout(layout);
    return this.#push().layout;
  }

  /** Forgets everything that was kept about one panel. */
  clearPanel(panelId: string): Layout {
    return this.setLayout(withoutPanel(this.#options.settings.getLayout(), panelId));
  }

  keymap(): SavedKeymapRead {
    return this.#options.settings.getKeymap();
  }

  setKeymap(keymap: SavedKeymap): SavedKeymapRead {
    this.#options.settings.setKeymap(keymap);
    return this.keymap();
  }

  #push(): ShellPreferences {
    const preferences = this.get();
    this.#options.emit('amx:shell:preferences', preferences);
    return preferences;
  }
}

/**
 * Builds a new layout and leaves the given one as it was. A panel that the layout doesn't know
 * changes nothing in its content.
 */
function withoutPanel(layout: Layout, panelId: string): Layout {
  const { arrangement, morePick, ...records } = layout;
  const { [panelId]: _collapsed, ...collapsedPanels } = records.collapsedPanels;
  const { [panelId]: _hidden, ...hiddenPanels } = records.hiddenPanels;
  const { [panelId]: _placed, ...placements } = records.placements;
  const others = (ids: readonly string[]) => ids.filter((id) => id !== panelId);
  const slots = ({
    top,
    bottom,
  }: {
    readonly top: readonly string[];
    readonly bottom: readonly string[];
  }) => ({
    top: others(top),
    bottom: others(bottom),
  });
  // Optional keys are left out rather than set to undefined. Clearing 'now' while morePick is
  // 'now' drops the pick; with 'activity' picked it stays. The three records replace those that
  // the first spread brought in.
  return {
    ...records,
    collapsedPanels,
    hiddenPanels,
    placements,
    ...(arrangement && { arrangement: { left: slots(arrangement.left), right: slots(arrangement.right) } }),
    ...(morePick !== undefined && morePick !== panelId && { morePick }),
  };
}
