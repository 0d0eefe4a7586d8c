import type { CoreInvokeChannel, InvokeRequest, InvokeResponse } from '../../shared/ipc.ts';

type Arguments<Channel extends CoreInvokeChannel> =
  InvokeRequest<Channel> extends infer Args extends readonly unknown[] ? Args : never;

/** Answers one channel with its parsed arguments; a refusal is a thrown error whose message a person reads. */
export type Handler<Channel extends CoreInvokeChannel> = (
  ...args: Arguments<Channel>
) => InvokeResponse<Channel> | Promise<InvokeResponse<Channel>>;

/**
 * The handlers of some channels. Each area makes its own, such as
 * `function cardHandlers(cards: CardService): HandlersFor<'amx:cards:list' | 'amx:cards:act'>`, and the
 * dispatcher joins them into one `CoreHandlers`: a missing handler, or one for a channel that the contract
 * does not declare, does not compile.
 */
export type HandlersFor<Channels extends CoreInvokeChannel> = {
  readonly [Channel in Channels]: Handler<Channel>;
};

export type CoreHandlers = HandlersFor<CoreInvokeChannel>;
