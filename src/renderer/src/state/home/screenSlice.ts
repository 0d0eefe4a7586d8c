import type { Slice } from '../slice.ts';

/** What the Devices section does once it shows. */
export type DeviceArrival =
  { readonly make: 'link' } | { readonly remove: string } | { readonly show: string };

export interface ScreenSlice {
  readonly view: 'home' | 'settings';
  /** The home's computer has a store that secrets can be kept under. */
  readonly keepsSecrets: boolean;
  /** The sections that this window's Settings has. */
  readonly settingsSections: readonly string[];
  /** The section that Settings opens at, and what it does there on arrival. */
  readonly settingsSection: string | null;
  readonly pendingForgeSignIn: string | null;
  readonly pendingDeviceArrival: DeviceArrival | null;
  readonly pendingPrivateSite: string | null;
  /** The task key of the project that the Projects section opens. */
  readonly pendingProject: string | null;
  /** The rule that the Automation section opens, or the kept job that it shows, after "kept:". */
  readonly pendingAutomation: string | null;
  /** What the Secrets section opens: a secret by its ref, or an area by its name. */
  readonly pendingSecret: string | null;
  /** What the Integrations section opens: a row's id, a kind, or "mcp?…" with what fills in its form. */
  readonly pendingIntegration: string | null;
  /** The Projects section asks for a folder to add. */
  readonly pendingProjectFolder: boolean;

  readonly commandSearchOpen: boolean;
  /** The person dictates. */
  readonly recording: boolean;
  /** Settings waits for the key to dictate with, or for a command's key. */
  readonly pickingDictationKey: boolean;
  readonly recordingKeys: boolean;

  readonly openCommandSearch: () => void;
  readonly closeCommandSearch: () => void;
  readonly offerSettings: (sections: readonly string[]) => void;
  readonly setView: (view: ScreenSlice['view']) => void;
  /**
   * Opens Settings at a section, or where it was left; false, and nothing changes, where this window has no such
   * section.
   */
  readonly openSettings: (section?: string | null, arrival?: SettingsArrival) => boolean;
}

/** What a section of Settings does once it shows. */
export type SettingsArrival = Partial<
  Pick<
    ScreenSlice,
    | 'pendingDeviceArrival'
    | 'pendingForgeSignIn'
    | 'pendingPrivateSite'
    | 'pendingProject'
    | 'pendingAutomation'
    | 'pendingSecret'
    | 'pendingIntegration'
    | 'pendingProjectFolder'
  >
>;

export const screenSlice: Slice<ScreenSlice> = ({ set, get }) => ({
  view: 'home',
  keepsSecrets: false,
  settingsSections: [],
  settingsSection: null,
  pendingForgeSignIn: null,
  pendingDeviceArrival: null,
  pendingPrivateSite: null,
  pendingProject: null,
  pendingAutomation: null,
  pendingSecret: null,
  pendingIntegration: null,
  pendingProjectFolder: false,

  commandSearchOpen: false,
  recording: false,
  pickingDictationKey: false,
  recordingKeys: false,

  openCommandSearch: () => set({ commandSearchOpen: true }),
  closeCommandSearch: () => set({ commandSearchOpen: false }),
  offerSettings: (settingsSections) => set({ settingsSections }),
  setView: (view) => set({ view }),
  openSettings(section, arrival = {}) {
    if (section && !get().settingsSections.includes(section)) return false;
    set({ view: 'settings', ...(section && { settingsSection: section }), ...arrival });
    return true;
  },
});
