import type { CorePushChannel, PushPayload } from '../shared/ipc.ts';

/** One push of the core: comparing its channel tells the compiler what the payload is. */
export type CorePush = {
  [Channel in CorePushChannel]: [channel: Channel, payload: PushPayload<Channel>];
}[CorePushChannel];

export type CoreEventSink = (...push: CorePush) => void;

/** The core's only way out. Services emit and never know who listens. */
export interface CoreEventBus {
  /** Adds a sink, once however often it is subscribed, and returns what removes it. */
  readonly subscribe: (sink: CoreEventSink) => () => void;
  /** Calls every sink in subscription order before it returns; a sink handles its own failures. */
  readonly emit: CoreEventSink;
}

export function createCoreEventBus(): CoreEventBus {
  const sinks = new Set<CoreEventSink>();
  return {
    subscribe(sink) {
      sinks.add(sink);
      let subscribed = true;
      return () => {
        if (subscribed) sinks.delete(sink);
        subscribed = false;
      };
    },
    emit(...push) {
      for (const sink of sinks) sink(...push);
    },
  };
}
