import type { HostTaskBrowser } from '../shared/browser/engine.ts';
import type { BuildFlavor } from '../shared/codeNames.ts';
import type { GoogleEndpoints } from '../shared/integrations/googleClient.ts';
import type { FrameLibPins } from '../shared/records/frameLib.ts';
import type { ReleaseSource } from '../shared/records/releaseSource.ts';
import type { ResetOutsideKind } from '../shared/records/reset.ts';
import type { BuildSharing } from '../shared/records/sharing.ts';
import type { StarterSession } from '../shared/records/starterSession.ts';
import type { MediaProbe } from './media/mediaProbe.ts';

export type HostPlatform = 'darwin' | 'win32' | 'linux';

/** Facts of the running build. */
export interface HostApp {
  readonly version: string;
  readonly platform: HostPlatform;
  /** The commit that runs; absent where its files can differ from every one. */
  readonly commit?: string | undefined;
  /** An installed build, not a run from source. */
  readonly packaged: boolean;
  readonly userDataDir: string;
  readonly flavor: BuildFlavor;
  /** A run from source that names no data folder of its own, so that it runs on the person's own data. */
  readonly sourceOnOwnData?: boolean;
  /** Absent in a build that shares nothing, as every run from source is one. */
  readonly sharing?: BuildSharing | undefined;
  /** Whether this program shows a window of its own, where outside pages can open. */
  readonly ownWindow: boolean;
  /** Which checkout this runs from, where a starter stands by to bring it to a newer commit. */
  readonly starter?: StarterSession | undefined;
  /** Where newer versions are told of; absent in a build that was given no address. */
  readonly releases?: ReleaseSource | undefined;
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

/** What the system's own protected store keeps for the app: the key of the secrets, and the head of what was decided about them. */
export type CustodySlot = 'root' | 'authority-head';

export type CustodyRead =
  /** The bytes are the caller's, who fills them with zeros after use. */
  | { readonly kind: 'value'; readonly bytes: Uint8Array }
  | { readonly kind: 'absent' }
  | { readonly kind: 'locked' }
  | { readonly kind: 'unavailable' };

/** No call opens a dialog that the person didn't ask for, and nothing is ever written anywhere else. */
export interface SecretCustody {
  read(slot: CustodySlot): Promise<CustodyRead>;
  /** Rejects when the answer was lost: the caller reads, and never writes the same again. */
  write(slot: CustodySlot, bytes: Uint8Array): Promise<'stored' | 'locked' | 'unavailable'>;
  remove?(slot: CustodySlot): Promise<'removed' | 'absent' | 'locked' | 'unavailable'>;
  /** Has the system ask the person to open its store: true only once it is open. */
  unlock?(): Promise<boolean>;
}

export interface CustodyChoice {
  /** A standby copy's lock never mixes with this computer's own secrets. */
  readonly store: 'secrets' | 'standby-lock';
  /** The person asked for this, so the system may show its dialog. */
  readonly interactive?: boolean;
}

/** What the person is asked to confirm. Some systems word their dialog by it, and can't show the reason. */
export type ConfirmedAct = 'use' | 'decisions' | 'approver' | 'recovery' | 'copy' | 'standby' | 'reset';

/** Has the system itself ask whether the captain is there. The app never sees their password. */
export interface FreshAuthentication {
  /** Why this computer can't ask now, and the command that changes it; nothing when it can. */
  missing(): Promise<string | undefined>;
  /** False when they declined, and also when nobody could be asked. `reason` is a whole sentence. */
  confirm(act: ConfirmedAct, reason: string): Promise<boolean>;
}

/** Writes to a clipboard that no other computer and no history shares. */
export interface SecretClipboard {
  /** Clipboard tools that honour the mark skip what is written. */
  readonly concealed: boolean;
  write(value: Uint8Array): boolean;
  /** Takes the last written value off again, unless something else was copied since. */
  clear(): void;
}

/** The two files of a recovery, each where the person says; nothing when they chose no place. */
export interface SecretRecoveryFiles {
  save(archive: Uint8Array, key: Uint8Array): Promise<'saved' | 'archive-only' | 'failed' | undefined>;
  read(): Promise<{ readonly archive: Uint8Array; readonly key: Uint8Array } | undefined>;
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

/** A thread that watches the one that the core runs on. */
export interface HostWatchdog {
  post(message: unknown): void;
  onMessage(listener: (message: unknown) => void): void;
}

/** The system let the next version in, and it is a release: all that is missing is the app's end. */
export interface AllowedInstall {
  readonly ok: true;
  /** From now on the next version is put in place as soon as this process has ended. */
  readonly install: () => void;
  /** Nothing is installed, and the person is asked anew the next time. */
  readonly withdraw: () => void;
}

export interface RefusedInstall {
  readonly ok: false;
  /** The person refused the password; there is nothing that could ask for it; or what the installer thinks of the package. */
  readonly reason: 'declined' | 'no-dialog' | 'unreadable' | 'not-copied' | 'not-released' | 'not-newer';
}

/** What this computer's system does for a package that is to take the app's place. */
export interface PackageInstaller {
  /** Has the system ask for a password. */
  readonly ask: (file: string) => Promise<AllowedInstall | RefusedInstall>;
  /** What a person types instead where nothing can ask. */
  readonly command: (file: string) => string;
}

/** That a window of the app is in front, that one is open, or that there is none to see. */
export type WindowState = 'front' | 'open' | 'hidden';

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

/** What a reset has to know of this computer before the data folder is gone. */
export interface HostReset {
  /** What the app keeps outside that folder, and this program clears. */
  readonly outside: readonly ResetOutsideKind[];
  /** What its stores in the system's keyring are called. */
  readonly stores: readonly string[];
}

/**
 * Everything the core needs from the program it runs in, and nothing more. An absent capability is one this
 * host does not have: what would use it says so and works without it. Areas that need a capability of their
 * own (secret custody, updates) add it here with its type beside its owner.
 */
export interface HostCapabilities {
  readonly app: HostApp;
  /** Opens an address in the system's default handler; rejects when it could not be opened. */
  openExternal(url: string): Promise<void>;
  readonly presence: HostPresence;
  readonly notifications: HostNotifications;
  /** Answers whether the app starts when the person logs in, after changing it where `set` says so. */
  readonly startAtLogin?: (set?: boolean) => Promise<boolean>;
  /** Absent on a system whose credentials lie in plain owner-only files alone. */
  readonly keychain?: HostKeychain;
  /** Absent on a computer that keeps no secrets. */
  readonly secretCustody?: (choice: CustodyChoice) => SecretCustody;
  /** Absent where the system can't confirm the person at all. */
  readonly freshAuthentication?: FreshAuthentication;
  readonly secretClipboard?: SecretClipboard;
  readonly secretRecoveryFiles?: SecretRecoveryFiles;
  readonly voice?: HostVoice;
  readonly frameLib?: HostFrameLib;
  readonly recordReader?: HostChildSpawner;
  readonly queryProcess?: HostChildSpawner;
  /** Outlives the program by a moment, to end what its agents left running. */
  readonly agentKeeper?: HostChildSpawner;
  /** Takes the connections of the tasks' commands. */
  readonly taskChannel?: HostChildSpawner;
  /** Starts the processes in which the server modules of panels run. */
  readonly panelServer?: (how: OthersProcess) => HostChildSpawner;
  /** Starts the processes in which the scripts of programs run, each with this around it. */
  readonly programRunner?: (env: OthersProcess['env']) => HostChildSpawner;
  /** How long a crewmate's shell command is waited on before it goes on as a background job; the core's own cap if absent. */
  readonly commandCapMs?: number;
  /** Only in builds that record when they stop answering. */
  readonly watchdog?: HostWatchdog | undefined;
  readonly windowState?: () => WindowState;
  /** Absent where tasks have no browsers. It starts nothing before the first page is opened. */
  readonly taskBrowser?: HostTaskBrowser;
  /** Absent where this program clears nothing outside the data folder. */
  readonly reset?: HostReset;
  /** Ends the app, and starts it again once it has let go of everything. */
  readonly startAgain?: () => void;
  /** Ends the app for an update that is ready to take its place. Absent where nothing would start it again. */
  readonly endForUpdate?: () => void;
  /** Absent where the app isn't a package of the system's. */
  readonly packageInstaller?: PackageInstaller;
  /** Plays the recordings that cards show. */
  readonly mediaProbe?: MediaProbe | undefined;
  /** Where a stand-in of Google answers on this computer; absent where Google itself is meant. */
  readonly googleHere?: GoogleEndpoints;
}
