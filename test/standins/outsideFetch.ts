/** Where requests to a host outside go instead, by the host's name. */
const standIns = new Map<string, string>();
const realFetch = globalThis.fetch;

/** From now on no request of this process leaves the computer: a host without a stand-in can't be reached. */
export function keepRequestsHere(): void {
  globalThis.fetch = async (input, init) => {
    const url = new URL(input instanceof Request ? input.url : input);
    if (/^(?:127\.0\.0\.1|localhost|\[::1\])$/.test(url.hostname)) return realFetch(input, init);
    const standIn = standIns.get(url.host);
    if (standIn === undefined) throw new TypeError('fetch failed');
    return realFetch(new URL(url.pathname + url.search, standIn), init);
  };
}

/** Has requests to the host answered at an address of this computer, until it is given back. */
export function answerFor(host: string, address: string): () => void {
  keepRequestsHere();
  standIns.set(host, address);
  return () => void standIns.delete(host);
}
