import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import { z } from 'zod';
import { isAlphaVersion } from '../../shared/common/semver.ts';
import { type UpdateChannel, updateChannelSchema } from '../../shared/records/updateChannel.ts';
import { dataPath } from '../common/dataFolder.ts';

/** In the data folder; installers write it as well, from outside the app. */
export const UPDATE_CHANNEL_MARKER = 'update-channel.json';

export const updateChannelMarkerSchema = z.object({
  schemaVersion: z.literal(1),
  channel: updateChannelSchema,
  /** The version that it was written for. It changes nothing. */
  version: z.string().optional(),
  /** The installation came over from the earlier edition's cask. */
  cameThroughOldCask: z.literal(true).optional(),
});

/** The channel that a data folder remembers. What can't be read is no marker, and is left as it is. */
export function readUpdateChannelMarker(userData: string): UpdateChannel | undefined {
  try {
    const text = readFileSync(dataPath(userData, UPDATE_CHANNEL_MARKER), 'utf8');
    return updateChannelMarkerSchema.parse(JSON.parse(text)).channel;
  } catch {
    return undefined;
  }
}

/** The channel that an installation follows: what it remembers, or else what its version implies. */
export function resolveUpdateChannel(userData: string, version: string): UpdateChannel {
  return readUpdateChannelMarker(userData) ?? (isAlphaVersion(version) ? 'alpha' : 'stable');
}

/** Has the installation follow a channel. A reader finds the old marker or the new one; throws when it stays the old. */
export function saveUpdateChannel(userData: string, channel: UpdateChannel): void {
  const path = dataPath(userData, UPDATE_CHANNEL_MARKER);
  const text = `${JSON.stringify({ schemaVersion: 1, channel })}\n`;
  writeFileSync(`${path}.tmp`, text, { mode: 0o600, flush: true });
  renameSync(`${path}.tmp`, path);
}
