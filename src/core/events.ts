import type { CorePushChannel, PushPayload } from '../shared/ipc.ts';

/** Takes one push of the core; the payload always fits its channel. */
export type CoreEventSink = <Channel extends CorePushChannel>(
  channel: Channel,
  payload: PushPayload<Channel>,
) => void;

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
      return () => sinks.delete(sink);
    },
    emit(channel, payload) {
      for (const sink of sinks) sink(channel, payload);
    },
  };
}
