import type { BuildFlavor } from '../shared/codeNames.ts';
import type { FrameLibPins } from '../shared/records/frameLib.ts';
import type { MediaProbe } from './media/mediaProbe.ts';

export type HostPlatform = 'darwin' | 'win32' | 'linux';

/** Facts of the running build. */
export interface HostApp {
  readonly version: string;
  readonly platform: HostPlatform;
  /** An installed build, not a run from source. */
  readonly packaged: boolean;
  readonly userDataDir: string;
  readonly flavor: BuildFlavor;
  /** A run from source that names no data folder of its own, so that it runs on the person's own data. */
  readonly sourceOnOwnData?: boolean;
  /** Whether this program shows a window of its own, where outside pages can open. */
  readonly ownWindow: boolean;
}

export interface HostNotice {
  /** A card that became ready, or a card that came back with an answer. */
  readonly kind: 'card' | 'reply';
  readonly title: string;
  /** Plain text, never markup. */
  readonly body: string;
  readonly cardId?: string;
}

export interface HostNotifications {
  readonly supported: boolean;
  show(notice: HostNotice): void;
}

export interface HostPresence {
  /** Whether the app shows in the Dock or the task bar. */
  setShowInDock(show: boolean): void;
}

export interface HostKeychainQuery {
  readonly service: string;
  readonly account?: string;
  /** Whether the system may show a dialog for this call. */
  readonly interactive?: boolean;
}

export interface HostKeychainFailure {
  readonly outcome: 'failed';
  readonly code?: number;
  readonly message: string;
}

/** Absent means that the keychain said the item does not exist; every fault is a failure, never absent. */
export type HostKeychainFind =
  | {
      readonly outcome: 'found';
      readonly modifiedAt?: string;
      readonly locked?: boolean;
      readonly account?: string;
    }
  | { readonly outcome: 'absent' }
  | HostKeychainFailure;
export type HostKeychainRead =
  | { readonly outcome: 'value'; readonly value: string }
  | { readonly outcome: 'absent' }
  | HostKeychainFailure;
export type HostKeychainUnlockOutcome = { readonly outcome: 'unlocked' } | HostKeychainFailure;
export type HostKeychainOutcome = HostKeychainFind | HostKeychainRead | HostKeychainUnlockOutcome;

/** The system keychain's generic passwords. No operation throws, and a find never shows a dialog. */
export interface HostKeychain {
  findGenericPassword(query: HostKeychainQuery): Promise<HostKeychainFind>;
  readGenericPassword(query: HostKeychainQuery): Promise<HostKeychainRead>;
  /** Absent where the host allows no interaction. */
  unlockKeychain?(query: HostKeychainQuery): Promise<HostKeychainUnlockOutcome>;
}

export type OutputStream = 'stdout' | 'stderr';

/** A child process that the core talks to by messages and may kill at any moment. */
export interface HostChildProcess {
  /** Nothing when the child has none to show. */
  readonly pid: number | undefined;
  postMessage(message: unknown): void;
  onMessage(listener: (message: unknown) => void): void;
  /** Called exactly once however the process ended; no code when it was killed or crashed. */
  onExit(listener: (code: number | undefined) => void): void;
  /** Hears each printed line until both streams close, which may be after the exit. */
  onOutput?(listener: (line: string, stream: OutputStream) => void): void;
  kill(): void;
}

export interface HostChildSpawner {
  spawn(): HostChildProcess;
}

/** What a process has around it that runs code which isn't the app's. */
export interface OthersProcess {
  readonly env: Readonly<Record<string, string>>;
  /** It can read these folders, and reaches no other file, no program and no network. Without them, it may whatever the captain may. */
  readonly confinedTo?: readonly string[];
}

export interface VoiceDownloadProgress {
  readonly received: number;
  readonly total?: number;
}

export interface HostVoice {
  /** Resolves when the speech model is ready. */
  ensureModel(report: (progress: VoiceDownloadProgress) => void): Promise<void>;
}

/** The frame library's files as this build made them. */
export interface HostFrameLib {
  readonly pins: FrameLibPins;
  readonly dir: string;
}

/**
 * Everything the core needs from the program it runs in, and nothing more. An absent capability is one this
 * host does not have: what would use it says so and works without it. Areas that need a capability of their
 * own (task browsers, secret custody, updates) add it here with its type beside its owner.
 */
export interface HostCapabilities {
  readonly app: HostApp;
  /** Opens an address in the system's default handler; rejects when it could not be opened. */
  openExternal(url: string): Promise<void>;
  readonly presence: HostPresence;
  readonly notifications: HostNotifications;
  /** Absent on a system whose credentials lie in plain owner-only files alone. */
  readonly keychain?: HostKeychain;
  readonly voice?: HostVoice;
  readonly frameLib?: HostFrameLib;
  readonly recordReader?: HostChildSpawner;
  readonly queryProcess?: HostChildSpawner;
  /** Outlives the program by a moment, to end what its agents left running. */
  readonly agentKeeper?: HostChildSpawner;
  /** Starts the processes in which the server modules of panels run. */
  readonly panelServer?: (how: OthersProcess) => HostChildSpawner;
  /** Starts the processes in which the scripts of programs run, each with this around it. */
  readonly programRunner?: (env: OthersProcess['env']) => HostChildSpawner;
  /** How long a crewmate's shell command is waited on before it goes on as a background job; the core's own cap if absent. */
  readonly commandCapMs?: number;
  /** Plays the recordings that cards show. */
  readonly mediaProbe?: MediaProbe | undefined;
}
