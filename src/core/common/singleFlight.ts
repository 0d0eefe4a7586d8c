/**
 * The work run at most once at a time for each key: whoever asks while it runs shares its outcome, and whoever
 * asks afterwards starts it again.
 */
export function singleFlight<Key, Result>(
  work: (key: Key) => Promise<Result>,
): (key: Key) => Promise<Result> {
  const running = new Map<Key, Promise<Result>>();
  return (key) => {
    const shared = running.get(key);
    if (shared !== undefined) return shared;
    const started = work(key).finally(() => running.delete(key));
    running.set(key, started);
    return started;
  };
}
