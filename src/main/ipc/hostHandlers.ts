import type { HostInvokeChannel, InvokeRequest, InvokeResponse } from '../../shared/ipc.ts';
import type { WebWindow } from '../webview/webview.ts';

type Arguments<Channel extends HostInvokeChannel> =
  InvokeRequest<Channel> extends infer Args extends readonly unknown[] ? Args : never;

/** Answers one channel for the window that asks; a refusal is a thrown error whose message a person reads. */
export type HostHandler<Channel extends HostInvokeChannel> = (
  window: WebWindow,
  ...args: Arguments<Channel>
) => InvokeResponse<Channel> | Promise<InvokeResponse<Channel>>;

type HostHandlersFor<Channels extends HostInvokeChannel> = {
  readonly [Channel in Channels]: HostHandler<Channel>;
};

/** One handler for each such channel of the contract: a missing one does not compile. */
export type HostHandlers = HostHandlersFor<HostInvokeChannel>;

export const OK = { ok: true } as const;

/**
 * Some of the handlers, which `windowApp.ts` joins. A channel that the contract doesn't declare, or an answer other than
 * its own, does not compile.
 */
export function hostHandlers<const Channel extends HostInvokeChannel>(
  table: HostHandlersFor<Channel>,
): HostHandlersFor<Channel> {
  return table;
}
