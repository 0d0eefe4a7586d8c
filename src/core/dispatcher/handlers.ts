import type { CoreInvokeChannel, InvokeRequest, InvokeResponse } from '../../shared/ipc.ts';

type Arguments<Channel extends CoreInvokeChannel> =
  InvokeRequest<Channel> extends infer Args extends readonly unknown[] ? Args : never;

/** Answers one channel with its parsed arguments; a refusal is a thrown error whose message a person reads. */
export type Handler<Channel extends CoreInvokeChannel> = (
  ...args: Arguments<Channel>
) => InvokeResponse<Channel> | Promise<InvokeResponse<Channel>>;

/**
 * The handlers of some channels. Each area makes its own in its `handlers.ts`, such as
 * `function cardHandlers(cards: CardService): HandlersFor<'amx:cards:list' | 'amx:cards:act'>`, and `table.ts`
 * joins them. A handler for a channel that the contract does not declare does not compile.
 */
export type HandlersFor<Channels extends CoreInvokeChannel> = {
  readonly [Channel in Channels]: Handler<Channel>;
};

export type HandlerTable = ReadonlyMap<string, Handler<CoreInvokeChannel>>;

type Modules = readonly Partial<HandlersFor<CoreInvokeChannel>>[];
type Answered<Joined extends Modules> = { [Index in keyof Joined]: keyof Joined[Index] }[number];
type Repeated<Joined extends Modules, Before = never> = Joined extends readonly [
  infer First,
  ...infer Rest extends Modules,
]
  ? (keyof First & Before) | Repeated<Rest, Before | keyof First>
  : never;

/** Nothing to add where every channel has exactly one place; else what the compiler then names. */
type Complete<Joined extends Modules, Awaited extends CoreInvokeChannel> = [
  Exclude<CoreInvokeChannel, Answered<Joined> | Awaited>,
] extends [never]
  ? [Repeated<Joined> | (Answered<Joined> & Awaited)] extends [never]
    ? unknown
    : { readonly channelsWithTwoPlaces: Repeated<Joined> | (Answered<Joined> & Awaited) }
  : { readonly channelsWithoutHandler: Exclude<CoreInvokeChannel, Answered<Joined> | Awaited> };

/**
 * Joins the areas' handlers. It compiles only when every core channel of the contract has exactly one place: in one
 * area, or among the awaited ones.
 */
export function joinHandlers<const Joined extends Modules, const Awaited extends CoreInvokeChannel>(
  modules: Joined & Complete<Joined, Awaited>,
  _awaited: readonly Awaited[],
): HandlerTable {
  return new Map(modules.flatMap((module) => Object.entries(module)));
}
