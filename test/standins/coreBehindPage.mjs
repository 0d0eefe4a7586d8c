import { testCore } from './testCore.ts';

/** @type {typeof import('./coreBehindPage.d.mts').coreBehindPage} */
export async function coreBehindPage(t) {
  const core = await testCore(t);
  return {
    host: {
      request: async (channel, args) => Reflect.apply(core.dispatch, undefined, [channel, args]),
      listen: (channel, listener) =>
        core.events.subscribe((pushed, payload) => {
          if (pushed === channel) listener(payload);
        }),
      pathOf: async () => null,
    },
    tell: (event) => core.events.emit('amx:event', event),
  };
}
