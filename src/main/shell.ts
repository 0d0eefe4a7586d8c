import type { BrowserViewer } from '../core/actor.ts';
import { CAPTAIN } from '../core/actor.ts';

import type { Core } from '../core/index.ts';
import { corePartMissing } from '../shared/i18n/messages.ts';
import type { CoreInvokeChannel, InvokeResponse } from '../shared/ipc.ts';
import type { JoinResult, ThisMac } from '../shared/records/thisMac.ts';
import { Attendance, type PresenceWatch } from './attendance.ts';
import type { RequestDoor } from './requestDoor.ts';
import type { ShellPush } from './windowEvents.ts';

export interface ShellOptions {
  /** There is no window, and nobody to see one. */
  readonly headless?: boolean;
  /** Starts this computer's own core; called once. */
  readonly startCore: () => Promise<Core>;
  /** Hears everything that the windows are to hear. */
  readonly tell: (...push: ShellPush) => void;
  readonly presence?: PresenceWatch;
  readonly now?: () => number;
}

/**
 * Owns where the steerwright lives that the windows show. So far that is always this computer: the windows ask its own
 * core, and hear it.
 */
export class Shell implements RequestDoor {
  readonly #options: ShellOptions;
  readonly #attendance: Attendance | undefined;
  #core: Core | null = null;
  #starting: Promise<Core> | undefined;
  #ended: Promise<void> | undefined;

  constructor(options: ShellOptions) {
    this.#options = options;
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
    this.#starting = this.#options.startCore();
    const core = await this.#starting;
    this.#core = core;
    if (this.#attendance) core.services.someoneHere.tell(this.#attendance.here);
    core.events.subscribe((...push) => {
      if (push[0] === 'amx:window:captain-on-phone') this.#attendance?.captainOnPhone();
      this.#options.tell(...push);
    });
  }

  async dispatch<Channel extends CoreInvokeChannel>(
    channel: Channel,
    args: readonly unknown[],
    viewer?: BrowserViewer,
  ): Promise<InvokeResponse<Channel>> {
    const core = this.#core ?? (await this.#starting);
    if (core === undefined) throw new Error(corePartMissing());
    return core.dispatch(channel, args, CAPTAIN, viewer);
  }

  thisMac(): ThisMac {
    return { role: 'home', left: null };
  }

  /** Shows another computer's steerwright here. */
  async join(_link: string): Promise<JoinResult> {
    throw new Error(corePartMissing());
  }

  /** Ends showing another computer's steerwright, where one is shown. */
  async leave(): Promise<void> {}

  /** Taken up only beside a command run that has stopped. */
  startHere(): boolean {
    return false;
  }

  restartCommand(): boolean {
    return false;
  }

  /** Whether one of the app's windows is in front. */
  windowFront(front: boolean): void {
    this.#attendance?.windowFront(front);
  }

  /** Resolves when the core has let go of the data folder, also one that was still starting. */
  dispose(): Promise<void> {
    this.#ended ??= this.#end();
    return this.#ended;
  }

  async #end(): Promise<void> {
    this.#attendance?.dispose();
    const core = await this.#starting?.catch(() => undefined);
    await core?.dispose();
  }
}
