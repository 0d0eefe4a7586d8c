import type { CoreInvokeChannel, InvokeRequest, InvokeResponse } from '../../shared/ipc.ts';

type Arguments<Channel extends CoreInvokeChannel> =
  InvokeRequest<Channel> extends infer Args extends readonly unknown[] ? Args : never;

/** Answers one channel with its parsed arguments; a refusal is a thrown error whose message a person reads. */
export type Handler<Channel extends CoreInvokeChannel> = (
  ...args: Arguments<Channel>
) => InvokeResponse<Channel> | Promise<InvokeResponse<Channel>>;

export type HandlersFor<Channels extends CoreInvokeChannel> = {
  readonly [Channel in Channels]: Handler<Channel>;
};

/** The answer of a change with nothing to report. */
export const OK = { ok: true } as const;

/**
 * The handlers of an area, `return handlers({ 'amx:cards:list': () => cards.snapshot(), … })`, which `table.ts` joins. A
 * channel that the contract doesn't declare, or an answer other than its own, does not compile.
 */
export function handlers<const Channel extends CoreInvokeChannel>(
  table: HandlersFor<Channel>,
): HandlersFor<Channel> {
  return table;
}

export type HandlerTable = ReadonlyMap<string, Handler<CoreInvokeChannel>>;

type Modules = readonly Partial<HandlersFor<CoreInvokeChannel>>[];
type Answered<Joined extends Modules> = { [Index in keyof Joined]: keyof Joined[Index] }[number];
type Repeated<Joined extends Modules, Before = never> = Joined extends readonly [
  infer First,
  ...infer Rest extends Modules,
]
  ? (keyof First & Before) | Repeated<Rest, Before | keyof First>
  : never;

/** The table where every channel has exactly one place; else the channels that the compiler then names. */
type Complete<Joined extends Modules, Awaited extends CoreInvokeChannel> = [
  Exclude<CoreInvokeChannel, Answered<Joined> | Awaited>,
] extends [never]
  ? [Repeated<Joined> | (Answered<Joined> & Awaited)] extends [never]
    ? HandlerTable
    : { readonly channelsWithTwoPlaces: Repeated<Joined> | (Answered<Joined> & Awaited) }
  : { readonly channelsWithoutHandler: Exclude<CoreInvokeChannel, Answered<Joined> | Awaited> };

/**
 * Joins the areas' handlers. What it answers is a `HandlerTable` only when every core channel of the contract has exactly
 * one place: in one area, or among the awaited ones.
 */
export function joinHandlers<const Joined extends Modules, const Awaited extends CoreInvokeChannel>(
  modules: Joined,
  awaited: readonly Awaited[],
): Complete<Joined, Awaited>;
export function joinHandlers(modules: Modules): unknown {
  return new Map(modules.flatMap((module) => Object.entries(module)));
}
