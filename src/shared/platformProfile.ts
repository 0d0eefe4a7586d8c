// Waits for the list of computers.

/** A system as devices name theirs. */
export type DeviceSystem = 'macos' | 'linux' | 'windows';
export type DeviceChip = 'arm64' | 'x64';

export interface PlatformProfile {
  readonly mac: boolean;
  readonly windows: boolean;
  /** The shell to ask when the person's own is not known. */
  readonly loginShell: string;
  /** The system keeps a list of programs to open at login, which the app can join. */
  readonly nativeLoginItem: boolean;
  /** Null on a system that devices have no word for. */
  readonly system: DeviceSystem | null;
}

const UNIX = { mac: false, windows: false, loginShell: '/bin/sh', nativeLoginItem: false } as const;

/** What differs between the systems, by the platform's name. */
export function platformProfile(platform: string): PlatformProfile {
  switch (platform) {
    case 'darwin':
      return { mac: true, windows: false, loginShell: '/bin/zsh', nativeLoginItem: true, system: 'macos' };
    case 'win32':
      return { mac: false, windows: true, loginShell: 'cmd.exe', nativeLoginItem: true, system: 'windows' };
    case 'linux':
      return { ...UNIX, system: 'linux' };
    default:
      return { ...UNIX, system: null };
  }
}

export function deviceChipOf(processor: string): DeviceChip | null {
  return processor === 'arm64' || processor === 'x64' ? processor : null;
}
