import { homedir } from 'node:os';
import { isAbsolute } from 'node:path';

/** A path as it was written, from its root; refuses one that depends on where somebody stands. */
export function wholePath(path: string): string {
  const whole = path.trim().replace(/^~(?=$|[/\\])/, homedir());
  if (!isAbsolute(whole)) throw new Error(`"${path}" is no whole path. Give it from its root, or from ~.`);
  return whole;
}
