import type { HostInvokeChannel, InvokeRequest, InvokeResponse } from '../../shared/ipc.ts';
import type { WebWindow } from '../webview/webview.ts';

type Arguments<Channel extends HostInvokeChannel> =
  InvokeRequest<Channel> extends infer Args extends readonly unknown[] ? Args : never;

/** Answers one channel for the window that asks; a refusal is a thrown error whose message a person reads. */
export type HostHandler<Channel extends HostInvokeChannel> = (
  window: WebWindow,
  ...args: Arguments<Channel>
) => InvokeResponse<Channel> | Promise<InvokeResponse<Channel>>;

/** The handlers of some channels that this program answers itself. `windowApp.ts` joins them. */
export type HostHandlersFor<Channels extends HostInvokeChannel> = {
  readonly [Channel in Channels]: HostHandler<Channel>;
};

/** One handler for each such channel of the contract: a missing one does not compile. */
export type HostHandlers = HostHandlersFor<HostInvokeChannel>;

export const OK = { ok: true } as const;
