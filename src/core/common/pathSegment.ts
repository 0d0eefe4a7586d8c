import { createHash } from 'node:crypto';

/** Names that Windows gives to devices, whatever ending follows. */
const DEVICE_NAME = /^(?:con|prn|aux|nul|com\d|lpt\d)(?:\.|$)/i;
const PLAIN_NAME = /^[a-z0-9](?:[a-z0-9._-]{0,98}[a-z0-9_-])?$/;

/**
 * A name or id as one file or folder name that is safe on every system. A plain name stays as it is; any other
 * becomes its readable part with a digest, so that two names never share a folder, not even on a disk that
 * takes "A" and "a" for one.
 */
export function pathSegment(name: string): string {
  if (PLAIN_NAME.test(name) && !DEVICE_NAME.test(name)) return name;
  const readable = name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, 40);
  const digest = createHash('sha256').update(name).digest('hex').slice(0, 20);
  return readable === '' ? digest : `${readable}-${digest}`;
}
