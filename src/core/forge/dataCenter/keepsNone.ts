import { ForgeError } from '../failures.ts';

/** For whoever looks for what runs left on a Data Center server. */
export function keepsNone(place: string): never {
  const words =
    `${place} keeps no runs, logs or release files of its own. It has build statuses, which the change's checks ` +
    "show: each one's link names where to read it.";
  throw new ForgeError('refused', words, { beforeSend: true });
}
