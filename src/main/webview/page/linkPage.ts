import type { PageHost } from './host.ts';

/** What the page sends through its binding, each as JSON. */
export type PageMessage =
  /** The places of missing arguments come last, since JSON writes them as null. */
  | readonly ['request', id: string, channel: string, args: readonly unknown[], missing: readonly number[]]
  | readonly ['file', id: string]
  | readonly ['open', address: string];

/** What the program sends to the page, many at a time. */
export type ProgramMessage =
  | readonly ['push', channel: string, payload: unknown]
  | readonly ['answer', id: string, value?: unknown]
  | readonly ['refuse', id: string, name: string, message: string];

/** The page's end of the link, which the program calls by evaluating its name. */
export interface PageLink {
  take(messages: string): void;
  /** The file of an unanswered `file` message. */
  file(id: string): object | undefined;
}

interface LinkedPage {
  open: unknown;
  readonly location: { readonly href: string };
  queueMicrotask(task: () => void): void;
}

interface Waiting {
  readonly file?: object;
  resolve(value: unknown): void;
  reject(error: Error): void;
}

/**
 * Sets up the page's end of the link to the program. Stands alone: its text is run in the page, so it reads
 * nothing but its arguments and what every document has.
 */
export function linkPage(
  page: LinkedPage,
  send: (message: string) => void,
): { host: PageHost; link: PageLink } {
  const document = Math.random().toString(36).slice(2);
  const waiting = new Map<string, Waiting>();
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  let last = 0;

  const tell = (message: PageMessage) => send(JSON.stringify(message));
  const ask = (message: (id: string) => PageMessage, file?: object) =>
    new Promise<unknown>((resolve, reject) => {
      last += 1;
      const id = `${document}-${last}`;
      waiting.set(id, file ? { resolve, reject, file } : { resolve, reject });
      tell(message(id));
    });

  const settle = (id: string, how: (call: Waiting) => void) => {
    const call = waiting.get(id);
    waiting.delete(id);
    if (call) how(call);
  };
  const hear = (listener: (payload: unknown) => void, payload: unknown) => {
    try {
      listener(payload);
    } catch (error) {
      page.queueMicrotask(() => {
        throw error;
      });
    }
  };

  // A window that the page opened itself would be the browser's, not the app's.
  page.open = (address: unknown) => {
    tell(['open', new URL(String(address ?? ''), page.location.href).href]);
    return null;
  };

  return {
    host: {
      request: (channel, args) => {
        const missing = args.flatMap((argument, place) => (argument === undefined ? [place] : []));
        return ask((id) => ['request', id, channel, args, missing]);
      },
      listen: (channel, listener) => {
        const heard = listeners.get(channel) ?? new Set();
        listeners.set(channel, heard.add(listener));
        return () => heard.delete(listener);
      },
      pathOf: async (file) => {
        const path = await ask((id) => ['file', id], file);
        return typeof path === 'string' ? path : null;
      },
    },
    link: {
      take: (text) => {
        const messages: readonly ProgramMessage[] = JSON.parse(text);
        for (const message of messages) {
          if (message[0] === 'push') {
            for (const listener of [...(listeners.get(message[1]) ?? [])]) hear(listener, message[2]);
          } else if (message[0] === 'answer') {
            settle(message[1], (call) => call.resolve(message[2]));
          } else {
            const error = new Error(message[3]);
            error.name = message[2];
            settle(message[1], (call) => call.reject(error));
          }
        }
      },
      file: (id) => waiting.get(id)?.file,
    },
  };
}
