import type { BrowserViewer } from '../core/actor.ts';
import { dataPath } from '../core/common/dataFolder.ts';
import { JoinedHome, type JoinedRecord, type LeftHome } from '../core/connection/joinedHome.ts';
import type { HostApp } from '../core/host.ts';
import type { Core } from '../core/index.ts';
import type { ShellPreferencesService } from '../core/preferences/shellPreferences.ts';
import type { UpdateChecker } from '../core/update/updateChecker.ts';
import { corePartMissing } from '../shared/i18n/messages.ts';
import type { CoreInvokeChannel, InvokeResponse } from '../shared/ipc.ts';
import type { JoinResult, ThisMac } from '../shared/records/thisMac.ts';
import { Attendance, type PresenceWatch } from './attendance.ts';
import type { BesideWindow, BesideWindowOptions } from './beside/besideWindow.ts';
import type { LocalWindow } from './link/localWindow.ts';
import type { StartedConnection } from './link/startConnection.ts';
import type { OpenPage } from './openOutside.ts';
import type { RelaunchOptions } from './relaunch.ts';
import type { RequestDoor } from './requestDoor.ts';
import type { TriedLinks } from './view/joinByLink.ts';
import type { ViewBackend, ViewBackendOptions } from './view/viewBackend.ts';
import type { ShellPush } from './windowEvents.ts';

export interface ShellOptions {
  readonly app: Pick<HostApp, 'userDataDir' | 'packaged' | 'version' | 'commit' | 'platform'>;
  /** There is no window, and nobody to see one. */
  readonly headless?: boolean;
  /** Starts this computer's own core; called once. */
  readonly startCore: () => Promise<Core>;
  /** Hears everything that the windows are to hear. */
  readonly tell: (...push: ShellPush) => void;
  readonly windows?: ShellWindows;
  /** A command run holds the data folder, or is about to: the windows show its steerwright, and none starts here. */
  readonly beside?: BesideCommand | undefined;
  readonly presence?: PresenceWatch;
  readonly now?: () => number;
  /** How a view connects, where a test says so. */
  readonly link?: ViewBackendOptions['link'];
}

/** What the launch knows of the command run that its window opens beside. */
export type BesideCommand = Pick<
  BesideWindowOptions,
  'entry' | 'installedBuild' | 'answerWaitMs' | 'entryWaitMs'
>;

/** What the shell does with the app's windows. */
export interface ShellWindows {
  /** Has them read everything anew, from another steerwright. */
  readonly restart: () => void;
  /** Ends the app, and starts it again. */
  readonly relaunch: (options?: RelaunchOptions) => void;
  readonly openPage: OpenPage;
  /** How this computer's own app is updated while its windows show another steerwright. */
  readonly updates: () => UpdateChecker;
  readonly speak: (language: string | undefined) => void;
}

/**
 * Owns where the steerwright lives that the windows show: on this computer, whose core then runs here, or on another one
 * that it joined.
 */
export class Shell implements RequestDoor {
  readonly #options: ShellOptions;
  readonly #joined: JoinedHome;
  readonly #attendance: Attendance | undefined;
  #core: Core | null = null;
  /** The one core that this process ever starts. */
  #starting: Promise<Core> | undefined;
  #connection: StartedConnection | undefined;
  /** How the windows reach the core that runs here. */
  #window: LocalWindow | undefined;
  #stopHearing: (() => void) | undefined;
  #view: ViewBackend | undefined;
  #beside: BesideWindow | undefined;
  /** Requests wait while the windows change from one steerwright to the other. */
  #changing: Promise<unknown> | undefined;
  #isJoining = false;
  readonly #triedLinks: TriedLinks = new Map();
  /** The view that this computer has left, while its windows still show it. */
  #leftView: ViewBackend | undefined;
  readonly #ending = new AbortController();
  #ended: Promise<void> | undefined;

  constructor(options: ShellOptions) {
    this.#options = options;
    this.#joined = new JoinedHome(this.#folder);
    if (options.headless) return;
    this.#attendance = new Attendance({
      presence: options.presence,
      now: options.now ?? Date.now,
      tell: (here) => this.#core?.services.someoneHere.tell(here),
    });
  }

  /** This computer's own core, while it runs here. */
  get core(): Core | null {
    return this.#core;
  }

  /** Starts nothing once the shell has ended: the data folder may be another's by then. */
  async start(): Promise<void> {
    if (this.#ended) return;
    const { headless, beside } = this.#options;
    const record = headless || beside ? null : this.#joined.read();
    if (beside) this.#changing = this.#startBeside(beside);
    else if (record && record.grant.kind !== 'work') this.#changing = this.#startView(record);
    else this.#changing = this.#startHome();
    await this.#changing;
  }

  async dispatch<Channel extends CoreInvokeChannel>(
    channel: Channel,
    args: readonly unknown[],
    viewer?: BrowserViewer,
  ): Promise<InvokeResponse<Channel>> {
    await this.#changing;
    if (this.#view) return this.#view.dispatch(channel, args, viewer);
    if (this.#beside) return this.#beside.dispatch(channel, args, viewer);
    if (this.#window) return this.#window.dispatch(channel, args, viewer);
    if (!this.#core) throw new Error(corePartMissing());
    return this.#core.dispatch(channel, args, undefined, viewer);
  }

  /** Resolves once all that the core told before this was asked has come here, or can't come. */
  async heard(): Promise<void> {
    // An answer follows the pushes that were sent before it.
    await this.dispatch('amx:app:healthcheck', []).catch(() => {});
  }

  thisMac(): ThisMac {
    if (this.#view) return this.#view.thisMac();
    if (this.#beside) return this.#beside.thisMac();
    const left = this.#joined.left();
    const counts = this.#window?.counts();
    if (!left) return { role: 'home', left, ...counts };
    const { at: _, ...told } = left;
    return { role: 'home', left: told, ...counts };
  }

  /** How the windows look, once whoever answers them is there. */
  get preferences(): Pick<ShellPreferencesService, 'get' | 'keymap'> | undefined {
    return this.#view?.preferences ?? this.#beside?.preferences ?? this.#core?.services.preferences;
  }

  /** Shows another computer's steerwright here, by the link that it made. */
  async join(text: string): Promise<JoinResult> {
    const refused = (why: Extract<JoinResult, { readonly ok: false }>['refused']) =>
      ({ ok: false, refused: why }) as const;
    if (this.#isJoining) return refused('other');
    this.#isJoining = true;
    try {
      const { joinByLink } = await import('./view/joinByLink.ts');
      const outcome = await joinByLink(text, {
        app: this.#options.app,
        tried: this.#triedLinks,
        ownKey: this.#core?.services.devicePairing.identity().pin,
      });
      if (!outcome.ok) return outcome;
      this.#joined.join(outcome.grant, this.#now());
      const record = this.#joined.read();
      if (!record) return refused('other');
      await this.#changeTo(async () => {
        this.#stopHearing?.();
        await this.#endBackends();
        this.#core = null;
        await this.#options.beside?.entry.letGo();
        await this.#startView(record);
      });
      return { ok: true };
    } finally {
      this.#isJoining = false;
    }
  }

  /** Ends showing another computer's steerwright, where one is shown, and brings this computer's own back. */
  async leave(): Promise<void> {
    const view = this.#view;
    if (!view) return;
    const hasLeft = await view.leave();
    await this.#comeHome(view, { reason: 'left', ...(!hasLeft && { stillListed: true }) });
  }

  /** Taken up only beside a command run that has stopped. */
  startHere(): boolean {
    return this.#beside?.startHere() ?? false;
  }

  // No run can be ended by force yet, so none is started again either.
  restartCommand(): boolean {
    return false;
  }

  /** Whether one of the app's windows is in front. */
  windowFront(front: boolean): void {
    this.#attendance?.windowFront(front);
    this.#beside?.windowFront(front);
  }

  /** Resolves when the core has let go of the data folder, also one that was still starting. */
  dispose(): Promise<void> {
    this.#ended ??= this.#end();
    return this.#ended;
  }

  get #folder(): string {
    return dataPath(this.#options.app.userDataDir, 'joined');
  }

  #now(): number {
    return (this.#options.now ?? Date.now)();
  }

  async #startHome(): Promise<void> {
    this.#starting = this.#options.startCore();
    const core = await this.#starting;
    this.#core = core;
    if (this.#attendance) core.services.someoneHere.tell(this.#attendance.here);
    this.#stopHearing = core.events.subscribe((...[channel]) => {
      if (channel === 'amx:window:captain-on-phone') this.#attendance?.captainOnPhone();
    });
    await this.#connect(core);
    if (!this.#options.headless && !this.#ending.signal.aborted) await this.#openLocalWindow(core);
  }

  async #connect(core: Core): Promise<void> {
    try {
      if (this.#ending.signal.aborted) return;
      const { startConnection } = await import('./link/startConnection.ts');
      this.#connection = await startConnection(core, this.#options.app);
    } catch (error) {
      console.error('[shell] no other computer can reach this one:', error);
    }
  }

  async #openLocalWindow(core: Core): Promise<void> {
    const { app, tell, windows } = this.#options;
    const { LocalWindow } = await import('./link/localWindow.ts');
    this.#window = new LocalWindow({
      ...{ core, tell, door: dataPath(app.userDataDir, 'local-door') },
      openPage: windows?.openPage ?? (async () => {}),
      placeChanged: () => this.#tellPlace(),
    });
    await this.#window.start();
  }

  async #startBeside(command: BesideCommand): Promise<void> {
    const { windows, tell, app, now = Date.now } = this.#options;
    if (!windows) throw new Error('Only windows open beside a command run.');
    const { BesideWindow } = await import('./beside/besideWindow.ts');
    const { openPage, speak, relaunch } = windows;
    this.#beside = new BesideWindow({
      ...command,
      ...{ tell, openPage, speak, relaunch, now },
      ...{ folder: app.userDataDir, door: dataPath(app.userDataDir, 'local-door') },
      placeChanged: () => this.#tellPlace(),
    });
    this.#beside.start();
    this.#tellPlace();
  }

  async #startView(record: JoinedRecord): Promise<void> {
    const { windows, tell, app, link } = this.#options;
    if (!windows) throw new Error('Only windows show another computer.');
    const { ViewBackend } = await import('./view/viewBackend.ts');
    const view: ViewBackend = new ViewBackend({
      ...{ joined: this.#joined, record, folder: this.#folder, app, tell },
      ...{ openPage: windows.openPage, speak: windows.speak, now: () => this.#now() },
      updates: windows.updates(),
      placeChanged: () => this.#tellPlace(),
      removed: () => {
        this.#comeHome(view, { reason: 'removed' }).catch((error: unknown) => {
          console.error('[shell] the steerwright of this computer could not start:', error);
        });
      },
      ...(link && { link }),
    });
    this.#view = view;
    view.start();
    tell('amx:shell:preferences', view.preferences.get());
    this.#tellPlace();
  }

  /** This computer's own steerwright again: a process that ran its core before starts anew, since none is started twice. */
  async #comeHome(view: ViewBackend, left: Pick<LeftHome, 'reason' | 'stillListed'>): Promise<void> {
    // A second click, or the home's word that this computer was removed, may follow the first.
    if (this.#view !== view || this.#leftView === view || this.#ending.signal.aborted) return;
    const { name } = view.thisMac();
    this.#joined.leave({ ...left, name, at: this.#now() });
    this.#leftView = view;
    // Nor beside a command run, which may hold the folder still.
    if (this.#starting || this.#options.beside) {
      this.#options.windows?.relaunch();
      return;
    }
    await this.#changeTo(async () => {
      await this.#endBackends();
      this.#view = undefined;
      await this.#startHome();
    });
  }

  async #changeTo(change: () => Promise<void>): Promise<void> {
    const changing = change();
    this.#changing = changing;
    await changing;
    this.#tellPlace();
    // The answer to whoever asked leaves before its window goes.
    setImmediate(() => this.#options.windows?.restart());
  }

  #tellPlace(): void {
    this.#options.tell('amx:devices:this-mac', this.thisMac());
  }

  async #endBackends(): Promise<void> {
    await this.#view?.dispose();
    await this.#beside?.dispose();
    this.#beside = undefined;
    await this.#window?.dispose();
    this.#window = undefined;
    await this.#connection?.close();
    this.#connection = undefined;
    await this.#core?.dispose();
  }

  async #end(): Promise<void> {
    this.#ending.abort();
    this.#attendance?.dispose();
    // One that was still starting is waited for, and ended too.
    await this.#changing?.catch(() => {});
    await this.#endBackends();
  }
}
