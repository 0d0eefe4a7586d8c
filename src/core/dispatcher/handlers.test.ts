import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CORE_INVOKE_CHANNELS, type CoreInvokeChannel } from '../../shared/ipc.ts';
import { DEFAULT_SAVED_KEYMAP } from '../../shared/records/keymap.ts';
import { type HandlerTable, handlers, joinHandlers } from './handlers.ts';

const KEYS = 'amx:settings:keys:get';
const keys = handlers({ [KEYS]: () => ({ saved: DEFAULT_SAVED_KEYMAP, unreadable: false }) });
const others = CORE_INVOKE_CHANNELS.filter(
  (channel): channel is Exclude<CoreInvokeChannel, typeof KEYS> => channel !== KEYS,
);

test('a joined table holds each handler under its channel', () => {
  const table = joinHandlers([keys], others);
  assert.deepEqual([...table], [[KEYS, keys[KEYS]]]);
});

/** Never run: each line below must go on being refused by the compiler. */
export const refused = (): readonly HandlerTable[] => [
  // @ts-expect-error No area answers the channel.
  joinHandlers([], others),
  // @ts-expect-error Two areas answer it.
  joinHandlers([keys, keys], others),
  // @ts-expect-error It is awaited no more.
  joinHandlers([keys], CORE_INVOKE_CHANNELS),
];

export const refusedHandlers = () => [
  // @ts-expect-error The contract has no such channel.
  handlers({ 'amx:settings:keys:lose': () => true }),
  // @ts-expect-error The channel answers something else.
  handlers({ 'amx:settings:notifications:get': () => 'on' }),
];
