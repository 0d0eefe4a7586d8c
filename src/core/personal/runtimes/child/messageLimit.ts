/** The longest message that the app reads from a process with code that isn't its own. */
export const MESSAGE_MAX_CHARS = 16 * 1024 * 1024;

/** Sends a message to the app. One that the app would drop throws, so that whoever waits for its answer hears why. */
export function sayToApp(message: object): void {
  const { length } = JSON.stringify(message);
  if (length > MESSAGE_MAX_CHARS) {
    throw new RangeError(`A message has ${length} characters, and takes at most ${MESSAGE_MAX_CHARS}`);
  }
  process.send?.(message);
}
