import type { ZwEvent } from '../../shared/records/event.ts';

export interface EventBatch {
  readonly add: (event: ZwEvent) => void;
  /** Sends what has collected, if anything has. */
  readonly flush: () => void;
}

/** Collects the events of one pass of synchronous work, and sends them together, each once and in order. */
export function eventBatch(send: (events: readonly ZwEvent[]) => void): EventBatch {
  let pending: ZwEvent[] = [];
  let queued = false;
  const flush = () => {
    if (pending.length === 0) return;
    const events = pending;
    pending = [];
    send(events);
  };
  return {
    add(event) {
      pending.push(event);
      if (queued) return;
      queued = true;
      queueMicrotask(() => {
        queued = false;
        flush();
      });
    },
    flush,
  };
}
