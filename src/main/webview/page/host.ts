/** What a window's page script gets from the program, before any code of the page runs. */
export interface PageHost {
  /** Rejects with the handler's own message, under the name of the error it threw. */
  request(channel: string, args: readonly unknown[]): Promise<unknown>;
  /** Hears each push of one channel, and gives back the end of the listening. */
  listen(channel: string, listener: (payload: unknown) => void): () => void;
  /** Where a dropped, pasted or picked `File` lies on disk; null for one that was made in memory. */
  pathOf(file: object): Promise<string | null>;
}

declare global {
  var ambrovexHost: PageHost | undefined;
}

/** The program's way in, for the page script alone: it is gone once that script has run. */
export function takePageHost(): PageHost {
  const host = globalThis.ambrovexHost;
  if (!host) throw new Error('Only the page script of a window has a way to the program.');
  return host;
}
