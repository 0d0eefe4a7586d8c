import type { PageHost } from '../main/webview/page/host.ts';
import { PAGE_API, type PageMethods, type SteerwrightApi } from '../shared/pageApi.ts';
import type { ZwEvent } from '../shared/records/event.ts';

const EVENTS = { onEvent: 'amx:event', onEvents: 'amx:events' } as const;

/** The page's way to the program, one method for each thing it may ask or hear. */
export function createApi(host: PageHost): SteerwrightApi {
  const methods = methodsOf(PAGE_API, host);
  return Object.freeze({
    ...methods,
    files: Object.freeze({
      ...methods.files,
      placeOf: async (file: object) => methods.files.place(await host.pathOf(file)),
    }),
    on: (listener: (event: ZwEvent) => void) => hearEvents(host, listener),
  });
}

function methodsOf<Table extends object>(table: Table, host: PageHost): PageMethods<Table>;
function methodsOf(table: object, host: PageHost): unknown {
  const methods = Object.entries(table).map(([name, line]) => [
    name,
    typeof line === 'string' ? methodOf(name, line, host) : methodsOf(line, host),
  ]);
  return Object.freeze(Object.fromEntries(methods));
}

function methodOf(name: string, channel: string, { request, listen }: PageHost) {
  return /^on[A-Z]/.test(name)
    ? (listener: (payload: unknown) => void) => listen(channel, listener)
    : (...args: readonly unknown[]) => request(channel, args);
}

/** Hears events that come singly or as the batch of one pass. A listener that throws on one still hears the next. */
function hearEvents(host: PageHost, listener: (event: ZwEvent) => void): () => void {
  const hear = (event: ZwEvent) => {
    try {
      listener(event);
    } catch (error) {
      queueMicrotask(() => {
        throw error;
      });
    }
  };
  const { onEvent, onEvents } = methodsOf(EVENTS, host);
  const ends = [onEvent(hear), onEvents((events) => events.forEach(hear))];
  return () => {
    for (const end of ends) end();
  };
}
