import { ACTIONS } from '../../shared/actions/catalog.ts';
import { corePartMissing } from '../../shared/i18n/messages.ts';
import {
  type CoreInvokeChannel,
  type InvokeChannel,
  type InvokeResponse,
  isViewInvokeChannel,
  isWorkInvokeChannel,
  parseInvokeRequest,
} from '../../shared/ipc.ts';
import { asActor, type BrowserViewer, CAPTAIN, type CoreActor } from '../actor.ts';
import type { CoreEventSink } from '../events.ts';
import type { HostCapabilities } from '../host.ts';
import type { CoreServices } from '../services.ts';
import { ActionTrail } from './actionTrail.ts';
import { createCatalogDispatch } from './catalogDispatch.ts';
import { coreHandlers } from './table.ts';

/**
 * The core's door for requests. Everything is checked before a handler runs, and a refusal is a rejection whose
 * message says why. The answer comes after every push that the request caused.
 */
export type CoreDispatch = <Channel extends CoreInvokeChannel>(
  channel: Channel,
  args: readonly unknown[],
  actor?: CoreActor,
  viewer?: BrowserViewer,
) => Promise<InvokeResponse<Channel>>;

/** What only this computer's own window can ask, since it is about that very window. */
const OWN_WINDOW_CHANNELS: ReadonlySet<string> = new Set([
  'amx:own-window:here',
  'amx:own-window:focused',
  'amx:own-window:answer',
  'amx:update:hold',
]);

export function createCoreDispatcher(
  services: CoreServices,
  host: HostCapabilities,
  emit: CoreEventSink,
): CoreDispatch {
  const { activityTrail: activity, activityRun, broadcastEvent, ticker, viewWindows } = services;
  const handlers = coreHandlers(services, host, emit, (channel) => answer(channel, []));
  const answer = (channel: InvokeChannel, args: readonly unknown[]) => {
    const handler = handlers.get(channel);
    if (handler === undefined) throw new Error(corePartMissing());
    // The table holds each handler under its own channel, and the arguments are parsed by that channel's schema.
    return Reflect.apply(handler, undefined, args);
  };
  const trail = new ActionTrail({ activity, activityRun, broadcastEvent, now: ticker.now });
  const carryOut = createCatalogDispatch({ lines: ACTIONS, answer, trail, windows: viewWindows });
  function dispatch<Channel extends CoreInvokeChannel>(
    channel: Channel,
    args: readonly unknown[],
    actor?: CoreActor,
    viewer?: BrowserViewer,
  ): Promise<InvokeResponse<Channel>>;
  async function dispatch(
    channel: CoreInvokeChannel,
    args: readonly unknown[],
    actor: CoreActor = CAPTAIN,
    viewer?: BrowserViewer,
  ): Promise<unknown> {
    refuseActor(channel, actor, viewer);
    const parsed = parseInvokeRequest(channel, args);
    return asActor(actor, () => carryOut(channel, parsed), viewer);
  }
  return dispatch;
}

function refuseActor(channel: CoreInvokeChannel, actor: CoreActor, viewer: BrowserViewer | undefined): void {
  if (isWorkInvokeChannel(channel) !== (actor.kind === 'device')) {
    throw new Error(
      actor.kind === 'device'
        ? `${channel} is not a request a computer that runs work asks`
        : `${channel} is asked only by a computer that runs work`,
    );
  }
  if (actor.kind === 'captain' && actor.view !== undefined && !isViewInvokeChannel(channel)) {
    throw new Error(`${channel} is answered only on the computer where your steerwright lives`);
  }
  if (OWN_WINDOW_CHANNELS.has(channel) && viewer === undefined) {
    throw new Error(`Only this computer's own window may ask ${channel}`);
  }
}
