import type { BrowserViewer } from '../../core/actor.ts';
import { CAPTAIN } from '../../core/actor.ts';
import { settledWithin } from '../../core/common/settledWithin.ts';
import { HomeLink, type LinkPush } from '../../core/connection/homeLink.ts';
import { dialLocalDoor } from '../../core/connection/localDoor.ts';
import type { CoreEventSink } from '../../core/events.ts';
import type { Core } from '../../core/index.ts';
import type { CoreInvokeChannel, InvokeResponse } from '../../shared/ipc.ts';
import type { DeviceGrant } from '../../shared/records/device.ts';
import { type OpenPage, openOutside } from '../openOutside.ts';
import { leadsSomewhere } from './leadsSomewhere.ts';

export interface LocalWindowOptions {
  readonly core: Pick<Core, 'dispatch' | 'events'>;
  /** The folder of the door that this process keeps open. */
  readonly door: string;
  /** Hears everything that the windows are to hear. */
  readonly tell: CoreEventSink;
  /** Hears that the windows have something to read again. */
  readonly placeChanged: () => void;
  readonly openPage: OpenPage;
  /** How long the first welcome may take before the window does without the door. */
  readonly readyMs?: number;
  readonly dial?: typeof dialLocalDoor;
  readonly retryMs?: readonly number[];
}

const READY_MS = 1_000;

/** The door asks for its own key, and this computer stands on no list. */
const GRANT: DeviceGrant = { deviceId: '', kind: 'view', at: '', homeKey: '', key: '', cert: '' };

/**
 * This computer's own windows at the core of their own process: they reach it through the local door, as every other
 * client does, and so hear each push under the number that all of them know it by. Without the door they ask the core itself.
 */
export class LocalWindow {
  readonly #options: LocalWindowOptions;
  #link: HomeLink | undefined;
  #stopHearing: (() => void) | undefined;
  #welcomes = 0;
  #caughtUp = 0;

  constructor(options: LocalWindowOptions) {
    this.#options = options;
  }

  /** Resolves once the windows can ask. */
  async start(): Promise<void> {
    const { door, dial = dialLocalDoor, readyMs = READY_MS, retryMs } = this.#options;
    const { promise: settled, resolve: settle } = Promise.withResolvers<void>();
    const link = new HomeLink({
      ...{ grant: GRANT, as: 'view', now: Date.now, ...(retryMs && { retryMs }) },
      dial: async () => ({ socket: await dial(door) }),
      onPush: (push) => this.#hear(push),
      onCatchUp: (how) => {
        this.#welcomed(how);
        settle();
      },
    });
    link.onState(({ removed }) => {
      if (removed) this.#refused(link);
      if (removed) settle();
    });
    this.#link = link;
    link.start();
    await settledWithin(settled, readyMs);
    if (this.#welcomes === 0) this.#goDirect();
  }

  dispatch<Channel extends CoreInvokeChannel>(
    channel: Channel,
    args: readonly unknown[],
    viewer?: BrowserViewer,
  ): Promise<InvokeResponse<Channel>>;
  dispatch(channel: CoreInvokeChannel, args: readonly unknown[], viewer?: BrowserViewer): Promise<unknown> {
    const { dispatch } = this.#options.core;
    return this.#link && !isForOneWindow(channel)
      ? this.#link.invoke(channel, args)
      : dispatch(channel, args, CAPTAIN, viewer);
  }

  /** How often the windows had to read everything again, and how often their link came back. */
  counts(): { readonly caughtUp?: number; readonly linkBack?: number } {
    const linkBack = Math.max(this.#welcomes - 1, 0);
    return { ...(this.#caughtUp > 0 && { caughtUp: this.#caughtUp }), ...(linkBack > 0 && { linkBack }) };
  }

  async dispose(): Promise<void> {
    this.#stopHearing?.();
    await this.#link?.close();
  }

  #welcomed(how: 'reload' | 'replay'): void {
    this.#welcomes += 1;
    // The windows read all there is when they open.
    if (this.#welcomes === 1) return;
    if (how === 'reload') this.#caughtUp += 1;
    this.#options.placeChanged();
  }

  #refused(link: HomeLink): void {
    if (link !== this.#link || this.#welcomes === 0) return;
    console.error('[shell] the local door refused the window; it asks its steerwright directly');
    this.#goDirect();
    this.#caughtUp += 1;
    this.#options.placeChanged();
  }

  /** In one step, so that no push comes both ways. */
  #goDirect(): void {
    void this.#link?.close();
    this.#link = undefined;
    this.#stopHearing = this.#options.core.events.subscribe(this.#options.tell);
  }

  #hear({ channel, payload, isMissed }: LinkPush): void {
    if (!this.#link) return;
    const push = [channel, payload] as unknown as Parameters<CoreEventSink>;
    const { tell, openPage } = this.#options;
    // Whoever asked for the page from another computer has gone from it.
    if (push[0] === 'amx:app:open-page' || push[0] === 'amx:app:sign-in-page') {
      openOutside(push[1].url, openPage).catch(() => {});
    } else if (push[0] !== 'amx:event' || !isMissed || !leadsSomewhere(push[1])) tell(...push);
  }
}

/** What the core keeps for each window by itself. Over the link all windows of a program are one. */
function isForOneWindow(channel: CoreInvokeChannel): boolean {
  return /^amx:(?:own-window:.*|browser:(?:un)?watch|plugins:mounts)$/.test(channel);
}
