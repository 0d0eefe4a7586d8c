import { existsSync } from 'node:fs';
import type { BrowserViewer } from '../../core/actor.ts';
import { HomeLink, type LinkPush } from '../../core/connection/homeLink.ts';
import { dialLocalDoor } from '../../core/connection/localDoor.ts';
import type { CoreEventSink } from '../../core/events.ts';
import type { ShellPreferencesService } from '../../core/preferences/shellPreferences.ts';
import { resetMarkPath } from '../../core/reset/resetMarkPath.ts';
import type { ShellPreferences } from '../../shared/channels/settings.ts';
import { type CoreInvokeChannel, declarationOf, type InvokeResponse } from '../../shared/ipc.ts';
import type { DeviceGrant } from '../../shared/records/device.ts';
import { DEFAULT_SAVED_KEYMAP, type SavedKeymapRead } from '../../shared/records/keymap.ts';
import type { OwnWindowAsked } from '../../shared/records/ownWindow.ts';
import type { CommandNotice, ThisMac } from '../../shared/records/thisMac.ts';
import { leadsSomewhere } from '../link/leadsSomewhere.ts';
import { type OpenPage, openOutside } from '../openOutside.ts';
import type { RelaunchOptions } from '../relaunch.ts';
import { type OwnedRun, type RunStatus, readRunStatus } from '../run/runRecords.ts';
import { stopRunningCommand } from '../run/runStop.ts';
import { WatchedBrowsers } from '../view/watchedBrowsers.ts';
import { commandNotice, isSameRun, runEnd } from './runEnd.ts';

/** What starts the run again, where something does. */
export interface CommandEntry {
  readonly inPlace: () => boolean;
  /** Whether it starts at login, after changing that where `set` says so. */
  readonly atLogin: (set?: boolean) => Promise<boolean>;
  /** Ends the run that this started, and takes it away. One that somebody started by hand goes on. */
  readonly letGo: () => Promise<void>;
}

export interface BesideWindowOptions {
  /** The data folder that the run holds. */
  readonly folder: string;
  /** The folder of the run's local door. */
  readonly door: string;
  readonly entry: CommandEntry;
  /** Names the installed build that is there now; nothing where none is installed. */
  readonly installedBuild: () => string | undefined;
  /** Hears everything that the windows are to hear. */
  readonly tell: CoreEventSink;
  /** Hears that this computer's place reads otherwise. */
  readonly placeChanged: () => void;
  readonly openPage: OpenPage;
  readonly speak: (language: string | undefined) => void;
  /** Starts the app again. */
  readonly relaunch: (options: RelaunchOptions) => void;
  readonly now: () => number;
  /** How long a run that runs may stay without an answer. */
  readonly answerWaitMs: number;
  /** How long the next run may take after one that asked for it. */
  readonly entryWaitMs: number;
  readonly lookMs?: number;
  readonly retryMs?: readonly number[];
  readonly readStatus?: (folder: string) => RunStatus;
}

const LOOK_MS = 500;
const RETRY_MS: readonly number[] = [250, 500, 1_000];
/** The door asks for its own key, and this computer stands on no list. */
const GRANT: DeviceGrant = { deviceId: '', kind: 'view', at: '', homeKey: '', key: '', cert: '' };

/**
 * What stands behind the windows while a command run holds the data folder: they ask its steerwright through the door that
 * it keeps open for this computer. Nothing here ever starts a steerwright by itself.
 */
export class BesideWindow {
  readonly #options: BesideWindowOptions;
  readonly #link: HomeLink;
  readonly #browsers = new WatchedBrowsers((...asked) => this.#link.invoke(...asked));
  /** As the run's steerwright told them last. */
  #preferences: ShellPreferences | undefined;
  #keymap: SavedKeymapRead = { saved: DEFAULT_SAVED_KEYMAP, unreadable: false };
  readonly #firstWelcome = Promise.withResolvers<void>();
  readonly #build: string | undefined;
  #timer: NodeJS.Timeout | undefined;
  #isWelcomed = false;
  #welcomes = 0;
  #caughtUp = 0;
  #isFront = false;
  /** The run that the records name, and since when it has been without an answer. */
  #run: OwnedRun | null = null;
  #silentSince: number;
  #joined: OwnedRun | null = null;
  #goneSince: number | undefined;
  #startsOver = false;
  #notice: CommandNotice | null = null;

  constructor(options: BesideWindowOptions) {
    this.#options = options;
    const { door, now, retryMs = RETRY_MS } = options;
    this.#build = options.installedBuild();
    this.#silentSince = now();
    this.#link = new HomeLink({
      ...{ grant: GRANT, as: 'view', now, retryMs },
      dial: async () => ({ socket: await dialLocalDoor(door) }),
      onPush: (push) => this.#hear(push),
      onCatchUp: (how) => this.#welcomed(how),
    });
    this.#link.onState(({ contact }) => {
      if (contact === 'in-reach' || !this.#isWelcomed) return;
      this.#isWelcomed = false;
      this.#silentSince = now();
      this.#look();
    });
  }

  /** How the windows look, and which keys they take: the run's steerwright keeps both. */
  get preferences(): Pick<ShellPreferencesService, 'get' | 'keymap'> | undefined {
    const preferences = this.#preferences;
    return preferences && { get: () => preferences, keymap: () => this.#keymap };
  }

  start(): void {
    this.#look();
    this.#link.start();
    this.#timer = setInterval(() => this.#look(), this.#options.lookMs ?? LOOK_MS);
    setTimeout(this.#firstWelcome.resolve, this.#options.answerWaitMs).unref();
  }

  dispatch<Channel extends CoreInvokeChannel>(
    channel: Channel,
    args: readonly unknown[],
    viewer?: BrowserViewer,
  ): Promise<InvokeResponse<Channel>>;
  async dispatch(
    channel: CoreInvokeChannel,
    args: readonly unknown[],
    viewer?: BrowserViewer,
  ): Promise<unknown> {
    const watching = this.#browsers.asked(channel, args, viewer);
    if (watching) return watching;
    // A window that opens reads at once; whatever would change something is refused while the run doesn't answer.
    if (declarationOf(channel).effect === 'read') await this.#firstWelcome.promise;
    const answer = await this.#link.invoke(channel, args);
    if (channel === 'amx:settings:keys:set') this.#keymap = answer as SavedKeymapRead;
    return answer;
  }

  thisMac(): ThisMac {
    return {
      ...{ role: 'home', left: null, byCommand: true },
      ...(this.#notice && { command: this.#notice }),
      ...(this.#caughtUp > 0 && { caughtUp: this.#caughtUp }),
      ...(this.#welcomes > 1 && { linkBack: this.#welcomes - 1 }),
    };
  }

  /** The steerwright of this computer starts in this program, in place of a run that has stopped or doesn't answer. */
  startHere(): boolean {
    if (this.#notice?.state !== 'stopped') return false;
    // Only the run that the notice is about: another may have taken its place since.
    if (this.#notice.ending === 'not-answering' && this.#run) {
      stopRunningCommand(this.#options.folder, undefined, undefined, this.#run);
    }
    this.#options.relaunch({ startHere: true });
    return true;
  }

  windowFront(front: boolean): void {
    if (front === this.#isFront) return;
    this.#isFront = front;
    this.#tellFront();
  }

  async dispose(): Promise<void> {
    clearInterval(this.#timer);
    this.#firstWelcome.resolve();
    await this.#link.close();
  }

  #welcomed(how: 'reload' | 'replay'): void {
    const { folder, installedBuild, relaunch, readStatus = readRunStatus } = this.#options;
    this.#isWelcomed = true;
    this.#welcomes += 1;
    if (how === 'reload') this.#caughtUp += 1;
    this.#joined = readStatus(folder).run ?? this.#joined;
    this.#goneSince = undefined;
    // An update has put another program in this one's place: what it loads late would no longer fit.
    if (installedBuild() !== this.#build) relaunch({});
    // The line takes requests once this welcome is over.
    queueMicrotask(() => {
      this.#link.invoke('amx:own-window:here', []).then(
        () => this.#tellFront(),
        () => {},
      );
      this.#readLook().catch(() => {});
      this.#browsers.again();
      this.#firstWelcome.resolve();
    });
    this.#setNotice(null);
    this.#options.placeChanged();
  }

  async #readLook(): Promise<void> {
    this.#keymap = (await this.#link.invoke('amx:settings:keys:get', [])) as SavedKeymapRead;
    const preferences = (await this.#link.invoke('amx:shell:preferences', [])) as ShellPreferences;
    this.#takeLook(preferences);
  }

  #takeLook(preferences: ShellPreferences): void {
    this.#preferences = preferences;
    this.#options.speak(preferences.appearance.language);
    this.#options.tell('amx:shell:preferences', preferences);
  }

  /** Reads how the run stands, while it doesn't answer. */
  #look(): void {
    if (this.#isWelcomed) return;
    const { folder, entry, now, answerWaitMs, entryWaitMs, readStatus = readRunStatus } = this.#options;
    const status = readStatus(folder);
    const { run } = status;
    if (status.running && run) {
      if (!this.#run || !isSameRun(this.#run, run)) {
        this.#run = { pid: run.pid, startedAt: run.startedAt };
        this.#silentSince = now();
      }
      this.#goneSince = undefined;
      const isSilent = now() - this.#silentSince >= answerWaitMs;
      this.#setNotice(isSilent ? { state: 'stopped', ending: 'not-answering' } : null);
      return;
    }
    const end = runEnd(status, this.#joined);
    // What the window shows is about to be deleted, and nothing else may be there to do it.
    if (end && !this.#startsOver && existsSync(resetMarkPath(folder))) {
      this.#startsOver = true;
      this.#options.relaunch({});
    }
    if (end) this.#goneSince ??= end.at ?? now();
    const goneFor = now() - (this.#goneSince ?? now());
    this.#setNotice(commandNotice(end, entry.inPlace(), goneFor, entryWaitMs));
  }

  #setNotice(notice: CommandNotice | null): void {
    const isSame = notice?.state === this.#notice?.state && notice?.ending === this.#notice?.ending;
    this.#notice = notice;
    if (!isSame) this.#options.placeChanged();
  }

  #tellFront(): void {
    if (this.#isWelcomed) this.#link.invoke('amx:own-window:focused', [this.#isFront]).catch(() => {});
  }

  #hear({ channel, payload, isMissed }: LinkPush): void {
    const push = [channel, payload] as unknown as Parameters<CoreEventSink>;
    const { tell, openPage } = this.#options;
    switch (push[0]) {
      case 'amx:event':
        if (!isMissed || !leadsSomewhere(push[1])) tell(...push);
        return;
      case 'amx:shell:preferences':
        this.#takeLook(push[1]);
        return;
      case 'amx:app:open-page':
      case 'amx:app:sign-in-page':
        openOutside(push[1].url, openPage).catch(() => {});
        return;
      case 'amx:browser:frame':
        this.#browsers.show(push[1]);
        return;
      case 'amx:own-window:ask':
        void this.#answer(push[1]);
        return;
      default:
        tell(...push);
    }
  }

  async #answer({ id, ask }: OwnWindowAsked): Promise<void> {
    const answer = { kind: ask.kind, enabled: await this.#options.entry.atLogin(ask.set) };
    await this.#link.invoke('amx:own-window:answer', [id, answer]);
  }
}
